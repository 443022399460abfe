import type { KeyboardEvent } from 'react';
import { useAppStore } from '../../../frame/app/index.ts';
import { isComposing } from '../../../kit/controls/index.ts';
import { addChild, addSibling } from '../add-cards.ts';
import { useEditedText } from '../card/edited-text.ts';
import { deleteNodes, setFolded } from '../edits.ts';
import { touches } from '../scene/arrangement.ts';
import { type Direction, neighbour } from './neighbour.ts';
import type { Surface } from './surface.ts';

const ZOOM = 1.25;

export interface MapKeys {
  map: string;
  surface: Surface;
  /** Brings a card into view. */
  show: (node: string) => void;
  showAll: () => void;
}

/** The keyboard's commands on a map; true when the key was one. */
function run(event: KeyboardEvent, { map, surface, show, showAll }: MapKeys): boolean {
  const { camera, scene } = surface;
  const { node: selected, multi, patch, selectNode } = useAppStore.getState();
  const on = scene.arrangement;
  const from = selected === null ? undefined : on?.byId.get(selected);
  const choose = (id: string | undefined) => {
    if (id === undefined) return;
    patch({ multi: [] });
    selectNode(id);
    show(id);
  };
  switch (event.key) {
    case '+':
    case '=':
      camera.glideZoom(camera.view.zoom * ZOOM);
      return true;
    case '-':
      camera.glideZoom(camera.view.zoom / ZOOM);
      return true;
    case '0':
      showAll();
      return true;
    case 'Home':
      choose(on?.nodes[0]?.id);
      return true;
  }
  if (event.key.startsWith('Arrow')) {
    if (!from || !on) choose(on?.nodes[0]?.id);
    else if (event.key === 'ArrowRight' && from.collapsed) void setFolded(map, from.id, false);
    else choose(neighbour(on, from, event.key as Direction)?.id);
    return true;
  }
  if (event.key === 'Escape') {
    if (surface.cancelDrag()) return true;
    if (selected === null && multi.length === 0) return false;
    patch({ multi: [] });
    selectNode(null);
    return true;
  }
  if (event.key === 'Delete' || event.key === 'Backspace') {
    const chosen = multi.length > 0 ? multi : from ? [from.id] : [];
    const placed = chosen.flatMap((id) => on?.byId.get(id) ?? []);
    if (!placed[0]) return false;
    // Nobody should lose a card without seeing which.
    if (placed.some(({ box }) => touches(box, camera.sight))) void deleteNodes(map, chosen);
    else show(placed[0].id);
    return true;
  }
  if (!from) return false;
  switch (event.key) {
    case 'Tab':
      if (event.shiftKey) return false;
      addChild(map, from.id);
      return true;
    case 'Enter':
      addSibling(map, from.id);
      return true;
    case 'F2':
      patch({ editing: from.id });
      return true;
    case ' ':
      if (from.children > 0) void setFolded(map, from.id, !from.collapsed);
      return true;
    default:
      return false;
  }
}

export function onMapKey(event: KeyboardEvent, keys: MapKeys): void {
  // An editor that is still on its way must not lose its first letters to the map's commands.
  if (useEditedText.getState().node !== null) return;
  if (event.defaultPrevented || isComposing(event) || event.ctrlKey || event.metaKey || event.altKey) return;
  if ((event.target as Element).closest('button, a, input, textarea, select, [contenteditable="true"]')) return;
  // Who holds it walks through the window, and not only up to here.
  if (event.repeat && event.key === 'Tab') return;
  // A key that is held a moment too long must not go on to the next cards.
  const acts = !event.repeat || event.key.startsWith('Arrow') || '+=-'.includes(event.key);
  if (acts && !run(event, keys)) return;
  event.preventDefault();
  event.stopPropagation();
}
