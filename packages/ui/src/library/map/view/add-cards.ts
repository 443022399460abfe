import { findNode } from '@lumivane/core/library';
import { useAppStore } from '../../../frame/app/index.ts';
import { addTopicCard } from '../../cards/index.ts';
import type { Point } from '../../pan-zoom/index.ts';
import { newNodeTitle, newTopicTitle } from '../card/placeholder-titles.ts';

/** A card on empty canvas has its middle where it was asked for. */
export const HALF_ROW = 20;

const app = useAppStore.getState;

export const addFreeCard = (map: string, { x, y }: Point) =>
  addTopicCard(map, () => ({ x, y: y - HALF_ROW }), newTopicTitle());

export const addChild = (map: string, parent: string) => addTopicCard(map, () => ({ parent }), newNodeTitle());

/** Adds a card after another one, or under it when it has no siblings: the top of a tree. */
export function addSibling(map: string, node: string) {
  const found = app().vault?.map(map) && findNode(app().vault!.map(map)!, node);
  if (!found?.parent) return addChild(map, node);
  const { parent, index } = found;
  return addTopicCard(map, () => ({ parent: parent.node, index: index + 1 }), newNodeTitle());
}
