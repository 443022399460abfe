import { useEffect, useRef } from 'react';
import { useAppStore } from '../../../frame/app/index.ts';
import { sightIn } from '../../pan-zoom/index.ts';
import { unfoldTo } from '../edits.ts';
import { touches } from '../scene/arrangement.ts';
import { inTheMiddle } from './anchor.ts';
import { bringIntoView } from './places.ts';
import type { Surface } from './surface.ts';

const CLOSE = 0.95;

/** The last request that each place for a map has answered, also after it was closed and opened again. */
const answered = new Map<string, number>();

/**
 * After the map's room has changed from that size: keeps the selected card in view when a panel that opens took room, else
 * what was in the middle in sight.
 */
export function keepInView({ camera, scene }: Surface, former: { w: number; h: number }): void {
  const { w, h } = camera.size;
  const { arrangement } = scene;
  if ((w >= former.w && h >= former.h) || !arrangement) return;
  const before = sightIn(camera.view, former);
  const selected = arrangement.byId.get(useAppStore.getState().node ?? '');
  const middle = inTheMiddle(arrangement, before);
  if (selected && touches(selected.box, before)) bringIntoView(camera, selected);
  else if (middle && !touches(middle.box, camera.sight)) bringIntoView(camera, middle, 0);
}

/**
 * Brings the node that the store asks for into view, unfolding what hides it, and the one whose title is edited. `shown`
 * is what is drawn, which is nothing at first.
 */
export function useReveal(map: string, surface: Surface | null, shown: unknown, slot = ''): void {
  const reveal = useAppStore((app) => app.reveal);
  const editing = useAppStore((app) => app.editing);
  const rev = useAppStore((app) => app.rev);
  const unfolded = useRef(0);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the node may come with a later change of the library
  useEffect(() => {
    const arrangement = surface?.scene.arrangement;
    if (!arrangement || !reveal || reveal.nonce === answered.get(slot)) return;
    const node = arrangement.byId.get(reveal.node);
    if (node) {
      answered.set(slot, reveal.nonce);
      bringIntoView(surface.camera, node, reveal.zoom ? CLOSE : undefined);
    } else if (unfolded.current !== reveal.nonce) {
      unfolded.current = reveal.nonce;
      void unfoldTo(map, reveal.node);
    }
  }, [map, surface, shown, slot, reveal, rev]);

  useEffect(() => {
    const node = editing === null ? undefined : surface?.scene.arrangement?.byId.get(editing);
    if (surface && node) bringIntoView(surface.camera, node);
  }, [surface, editing]);
}
