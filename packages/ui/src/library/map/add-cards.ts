import { addTopicCard, placeAfter } from '../cards/index.ts';
import type { Point } from '../pan-zoom/index.ts';
import { newNodeTitle, newTopicTitle } from './card/placeholder-titles.ts';

/** A card on empty canvas has its middle where it was asked for. */
export const HALF_ROW = 20;

export const addFreeCard = (map: string, { x, y }: Point) =>
  addTopicCard(map, () => ({ x, y: y - HALF_ROW }), newTopicTitle());

export const addChild = (map: string, parent: string) => addTopicCard(map, () => ({ parent }), newNodeTitle());

/** Adds a card after another one, or under it when it has no siblings: the top of a tree. */
export const addSibling = (map: string, node: string) =>
  addTopicCard(map, (library) => placeAfter(library, map, node), newNodeTitle());
