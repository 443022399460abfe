import type { Card, MapNode } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { type EditOverlay, topmostNodes, VaultError } from '@lumivane/core/library';

/** A copied node. A paste gives it a new id. */
export interface ClipNode {
  card: string;
  collapsed?: true;
  w?: number;
  h?: number;
  children: ClipNode[];
}

/** What copying or cutting nodes of a map takes along. */
export interface MapClip {
  v: 1;
  from: { map: string; set: string };
  /** Ids of the copied subtrees' tops in their map, in the order of `trees`. */
  nodes: string[];
  trees: ClipNode[];
  /** The cards as they were when copied, by key. */
  cards: Record<string, Card>;
}

/** What reading maps and cards takes: the library engine or an edit's overlay. */
export type MapSource = Pick<EditOverlay, 'map' | 'card'>;

export function needMap(library: Pick<EditOverlay, 'map'>, key: string) {
  const map = library.map(key);
  if (!map) throw new VaultError(tx('脑图不存在：{mKey}', { mKey: key }));
  return map;
}

/** Takes the nodes with all that hangs under them, folded away or not. The root stays out. */
export function copyMapNodes(library: MapSource, mapKey: string, nodeIds: readonly string[]): MapClip {
  const map = needMap(library, mapKey);
  const cards: Record<string, Card> = {};
  const copy = ({ card: key, collapsed, w, h, children }: MapNode): ClipNode => {
    const card = library.card(key);
    if (card) cards[key] = card;
    return {
      card: key,
      ...(collapsed && { collapsed }),
      ...(w && { w }),
      ...(h && { h }),
      children: children.map(copy),
    };
  };
  const tops = topmostNodes(map, new Set(nodeIds));
  return {
    v: 1,
    from: { map: mapKey, set: map.set },
    nodes: tops.map(({ node }) => node),
    trees: tops.map(copy),
    cards,
  };
}

function headline({ title, excerpt, image }: Card): string {
  return title || excerpt?.split('\n')[0] || (image ? tx('（图片）') : '');
}

/** The clip as an indented list, for the system clipboard. */
export function clipOutlineText(library: Pick<EditOverlay, 'card'>, clip: MapClip): string {
  const lines: string[] = [];
  const add = (node: ClipNode, depth: number) => {
    const card = library.card(node.card) ?? clip.cards[node.card];
    if (card) {
      const indent = '  '.repeat(depth);
      lines.push(`${indent}- ${headline(card)}`);
      for (const text of [card.title && card.excerpt, card.note]) {
        if (text?.trim()) lines.push(...text.split('\n').map((line) => `${indent}  ${line}`));
      }
    }
    for (const child of node.children) add(child, depth + 1);
  };
  for (const tree of clip.trees) add(tree, 0);
  return lines.join('\n');
}
