import { startTransition, useEffect, useReducer, useRef } from 'react';
import type { Box } from '../../pan-zoom/index.ts';
import { type PlacedNode, touches } from '../scene/arrangement.ts';

/**
 * The cards to draw now: those that are drawn already and a few new ones, first what is in view. The others follow
 * frame by frame, so that no single frame takes long.
 */
export function useGradually(wanted: readonly PlacedNode[], view: Box | null, atOnce: number): PlacedNode[] {
  const drawn = useRef<ReadonlySet<string>>(new Set());
  const [, goOn] = useReducer((times: number) => times + 1, 0);
  const fresh = wanted.filter(({ id }) => !drawn.current.has(id));
  let now = [...wanted];
  if (fresh.length > atOnce) {
    const inView = ({ box }: PlacedNode) => Number(view !== null && touches(box, view));
    const later = new Set(fresh.sort((a, b) => inView(b) - inView(a)).slice(atOnce));
    now = now.filter((node) => !later.has(node));
  }
  useEffect(() => {
    drawn.current = new Set(now.map(({ id }) => id));
    if (now.length === wanted.length) return;
    const frame = requestAnimationFrame(() => startTransition(goOn));
    return () => cancelAnimationFrame(frame);
  });
  return now;
}
