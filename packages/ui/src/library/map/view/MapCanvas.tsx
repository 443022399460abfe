/*
 * Draws one map with its bars, menus and zoom control, and turns clicks, keys and context menus
 * into selections, edits and new cards. useMapSurface supplies the camera, the scene, the heights
 * and the list of cards to draw; the handlers ask the surface which card lies under the pointer
 * and let the camera translate between screen and canvas. Selection and editing live in the app
 * store, where the cards read them too, while the open menu is kept here.
 */
import type { MindMap } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { type MouseEvent, useCallback, useEffect, useRef, useState } from 'react';
import { useAppStore } from '../../../frame/app/index.ts';
import { isWholePage } from '../../../kit/controls/index.ts';
import { CardNodeMenu, freePlace } from '../../cards/index.ts';
import { type Point, ZoomBar } from '../../pan-zoom/index.ts';
import { cardToPdf } from '../../reading/index.ts';
import { addFreeCard, HALF_ROW } from '../add-cards.ts';
import { useEditedText } from '../card/edited-text.ts';
import { CardBar } from '../controls/CardBar.tsx';
import { MapBar } from '../controls/MapBar.tsx';
import { PaneMenu } from '../controls/PaneMenu.tsx';
import { clickCounter } from '../presses/click-count.ts';
import { CONTROLS } from '../presses/presses.ts';
import { EmptyHint } from './EmptyHint.tsx';
import { MapCard } from './MapCard.tsx';
import { onMapKey } from './map-keys.ts';
import { bringIntoView, wholeView } from './places.ts';
import { useClipboardKeys } from './use-clipboard-keys.ts';
import { useMapSurface } from './use-map-surface.ts';
import { useReveal } from './use-reveal.ts';

export interface MapCanvasProps {
  mapKey: string;
  map: MindMap;
  floating?: boolean;
  slot?: string;
}

/**
 * `at` is a point on the screen, `flow` one on the canvas. Which of `node` and `flow` is present
 * decides between the card's menu and that of the bare canvas.
 */
type Menu = { at: Point } & ({ node: string } | { flow: Point });

/**
 * Reads the state at the moment of an event, without drawing the canvas again when it changes.
 */
const app = useAppStore.getState;

/** Selects a card, and shows its place in the source beside the map when cards lead there. */
function clickNode(id: string, event?: MouseEvent): void {
  const { node, multi, patch, selectNode } = app();
  if (event && (event.shiftKey || event.metaKey || event.ctrlKey)) {
    // The first click with a key held takes the single selected card along: with a selected, such
    // a click on b gives [a, b], and another on b leaves [a].
    const chosen = multi.length > 0 ? multi : node === null ? [] : [node];
    patch({ multi: chosen.includes(id) ? chosen.filter((each) => each !== id) : [...chosen, id] });
    return;
  }
  if (multi.length > 0) patch({ multi: [] });
  selectNode(id);
  // Read anew, because `card` has to be that of the node just selected. `node` above is still the
  // one selected before, so a repeated click on the same card does not bring the message again.
  const { card: key, vault, set, mode, view, jumpTo, showToast } = app();
  const card = key === null ? undefined : vault?.card(key);
  const besideSource = mode === 'reading' && view === 'split';
  if (key === null || !card?.source || !besideSource || event?.altKey || !cardToPdf()) return;
  if (card.set === set) jumpTo(key);
  // To go there would close this map, which nobody expects of a click that also selects.
  else if (id !== node)
    showToast(
      tx('原文在集合「{set}」里，点卡片上的小箭头去那里。', { set: vault?.sets.get(card.set)?.meta.name ?? card.set }),
    );
}

export function MapCanvas({ mapKey, map, floating, slot }: MapCanvasProps) {
  const [menu, setMenu] = useState<Menu | null>(null);
  const selected = useAppStore((state) => state.node);
  // A card whose title or text is being edited gets no height below, so MapCard draws it whole
  // even when the others show only their names.
  const editing = useAppStore((state) => state.editing);
  const edited = useEditedText((text) => text.node);
  const view = useRef<HTMLDivElement>(null);
  // With a card selected, keys are meant for that.
  useEffect(() => {
    if (app().node === null || !isWholePage(document.activeElement)) return;
    view.current?.querySelector<HTMLElement>('.map-stage')?.focus({ preventScroll: true });
  }, []);
  const closeMenu = useCallback(() => setMenu(null), []);
  // Passed as an initializer, so the counter outlasts renders; a new one each time would forget
  // the first click of a pair.
  const [clicks] = useState(clickCounter);

  const openMenu = (node: string | undefined, at: Point, flow: Point) => {
    if (node === undefined) {
      freePlace.set(mapKey, flow.x, flow.y);
      setMenu({ at, flow });
    } else {
      // A card within the multiple selection leaves that selection standing; a card outside ends
      // it.
      if (!app().multi.includes(node)) app().patch({ multi: [] });
      app().selectNode(node);
      setMenu({ at, node });
    }
  };
  // The surface may be missing. Until it is there, no cards and no zoom bar are drawn, and the
  // handlers do nothing.
  const { surface, refs, shown, detail } = useMapSurface({ mapKey, map, floating, slot, clickNode, openMenu });
  const show = (id: string) => {
    // Looked up when called, so the card is found where the latest arrangement has it; an id that
    // is not laid out is passed over.
    const node = surface?.scene.arrangement?.byId.get(id);
    if (surface && node) bringIntoView(surface.camera, node);
  };
  useReveal(mapKey, surface, shown, floating ? `pane ${slot}` : undefined);
  useClipboardKeys(mapKey, view);

  const at = (event: MouseEvent) => ({ x: event.clientX, y: event.clientY });
  const onClick = (event: MouseEvent) => {
    // Buttons and other controls within the stage handle their own clicks.
    if (!surface || (event.target as Element).closest(CONTROLS)) return;
    const node = surface.nodeOf(event.target, at(event));
    if (node !== undefined) {
      // Two clicks on the bare canvas with one on a card between them must not count as a pair.
      clicks.reset();
      return clickNode(node, event);
    }
    const flow = surface.camera.toCanvas(at(event));
    app().patch({ multi: [] });
    app().selectNode(null);
    freePlace.set(mapKey, flow.x, flow.y - HALF_ROW);
    // The counter, not the browser's double click, decides whether a new card is made;
    // onDoubleClick therefore does nothing on the bare canvas.
    if (clicks.click(at(event), event.timeStamp)) void addFreeCard(mapKey, flow);
  };
  const onDoubleClick = (event: MouseEvent) => {
    if (!surface || (event.target as Element).closest(CONTROLS)) return;
    const node = surface.nodeOf(event.target, at(event));
    // Permission is not asked here: MapCard shows the title editor only to those who may operate.
    if (node !== undefined) app().patch({ editing: node });
  };
  const onContextMenu = (event: MouseEvent) => {
    // Pictures keep the browser's own menu.
    if (!surface || event.target instanceof HTMLImageElement) return;
    event.preventDefault();
    // By keyboard it means the chosen card, wherever the pointer is.
    const chosen = event.button < 0 && selected !== null && surface.scene.arrangement?.byId.get(selected);
    if (chosen) {
      // The menu opens at the card's lower left corner: a box at x 100, y 40 with height 60 gives
      // 100, 100 on the canvas, which the camera turns into a point on the screen.
      const below = { x: chosen.box.x, y: chosen.box.y + chosen.box.h };
      openMenu(chosen.id, surface.camera.toScreen(below), below);
    } else openMenu(surface.nodeOf(event.target, at(event)), at(event), surface.camera.toCanvas(at(event)));
  };
  const showAll = () => {
    const bounds = surface?.scene.arrangement?.bounds;
    if (surface && bounds) surface.camera.glideTo(wholeView(surface.camera, bounds));
  };

  // Bars, menus and the hint lie beside the stage, not in it, so their clicks and keys don't reach
  // its handlers. The focus stays on the stage, which names the selected card by the id that
  // MapCard gives its element.
  return (
    <div ref={view} className="mindmap">
      <div
        ref={refs.stage}
        className="map-stage"
        role="tree"
        tabIndex={0}
        aria-activedescendant={selected === null ? undefined : `map-node-${selected}`}
        aria-label={map.title || tx('脑图')}
        onKeyDown={(event) => surface && onMapKey(event, { map: mapKey, surface, show, showAll })}
        onClick={onClick}
        onDoubleClick={onDoubleClick}
        onContextMenu={onContextMenu}
      >
        <div ref={refs.world} className="map-world" data-detail={detail}>
          <svg className="map-lines" aria-hidden="true">
            <g ref={refs.lines} />
          </svg>
          <svg className="map-lines" aria-hidden="true">
            <g ref={refs.moving} />
            <path ref={refs.dropPath} className="drop-path" />
          </svg>
          {surface &&
            shown.map((node) => (
              <MapCard
                key={node.id}
                map={mapKey}
                id={node.id}
                card={node.card}
                width={node.box.w}
                height={detail === 'cards' || node.id === editing || node.id === edited ? undefined : node.box.h}
                fixed={node.h}
                depth={node.depth}
                root={node.id === map.root.node}
                below={node.children}
                collapsed={node.collapsed}
                hidden={node.hidden}
                scene={surface.scene}
                heights={surface.heights}
              />
            ))}
          <div ref={refs.dropLine} className="drop-line" />
          <div ref={refs.frame} className="map-frame" />
        </div>
      </div>
      <div ref={refs.ahead} className="map-ahead" aria-hidden="true" inert />
      {map.root.children.length === 0 && !map.floats?.length && editing === null && <EmptyHint />}
      <div className="map-top">
        <MapBar mapKey={mapKey} map={map} chosenElsewhere={floating} />
        <CardBar mapKey={mapKey} map={map} />
      </div>
      {surface && <ZoomBar camera={surface.camera} onShowAll={showAll} />}
      {menu && 'flow' in menu && <PaneMenu mk={mapKey} at={{ ...menu.at, flow: menu.flow }} onClose={closeMenu} />}
      {menu && 'node' in menu && (
        <CardNodeMenu
          map={mapKey}
          node={menu.node}
          root={menu.node === map.root.node}
          {...menu.at}
          onClose={closeMenu}
        />
      )}
    </div>
  );
}
