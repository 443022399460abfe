import { useEffect, useRef } from 'react';
import { useAppStore } from '../../app/index.ts';
import { unfoldTo } from '../edits.ts';
import { bringIntoView } from './places.ts';
import type { Surface } from './surface.ts';

const CLOSE = 0.95;

/** Brings the node that the store asks for into view, unfolding what hides it, and the one whose title is edited. */
export function useReveal(map: string, surface: Surface | null): void {
  const reveal = useAppStore((app) => app.reveal);
  const editing = useAppStore((app) => app.editing);
  const rev = useAppStore((app) => app.rev);
  const answered = useRef(0);
  const unfolded = useRef(0);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the node may come with a later change of the library
  useEffect(() => {
    if (!surface || !reveal || reveal.nonce === answered.current) return;
    const node = surface.scene.arrangement?.byId.get(reveal.node);
    if (node) {
      answered.current = reveal.nonce;
      bringIntoView(surface.camera, node, reveal.zoom ? CLOSE : undefined);
    } else if (unfolded.current !== reveal.nonce) {
      unfolded.current = reveal.nonce;
      void unfoldTo(map, reveal.node);
    }
  }, [map, surface, reveal, rev]);

  useEffect(() => {
    const node = editing === null ? undefined : surface?.scene.arrangement?.byId.get(editing);
    if (surface && node) bringIntoView(surface.camera, node);
  }, [surface, editing]);
}
