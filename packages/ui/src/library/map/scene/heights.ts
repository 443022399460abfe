import type { Card } from '@lumivane/core/formats';
import { useCardLook } from '../../card-fonts/index.ts';

/** Measured heights of cards by their width; a changed card is another object and starts anew. */
let heights = new WeakMap<Card, Map<string, number>>();
useCardLook.subscribe(() => {
  heights = new WeakMap();
});

const lookOf = (width: number, root: boolean): string => `${Math.round(width)}${root ? ' root' : ''}`;

export const knownHeight = (card: Card, width: number, root: boolean): number | undefined =>
  heights.get(card)?.get(lookOf(width, root));

export function noteHeight(card: Card, width: number, root: boolean, height: number): void {
  const known = heights.get(card);
  if (known) known.set(lookOf(width, root), height);
  else heights.set(card, new Map([[lookOf(width, root), height]]));
}
