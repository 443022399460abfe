import type { MapNode } from '@lumivane/core/formats';
import { MAP_GAP_X, MAP_GAP_Y } from '../../reading/index.ts';
import { tidyTreeLayout } from './tidy-tree.ts';

export interface Size {
  w: number;
  h: number;
}

/** A visible node's box, in canvas pixels around its tree's top. */
export interface LaidNode {
  id: string;
  card: string;
  /** 0 for the top node. */
  depth: number;
  x: number;
  y: number;
  /** How many nodes a folded node hides. */
  hidden: number;
  /** The number of its children, folded away or not. */
  children: number;
  collapsed: boolean;
  /** The size that the user gave the card. */
  w?: number;
  h?: number;
  parent: string | null;
}

export type SizeOf = (node: MapNode, depth: number) => Size;

const countBelow = ({ children }: MapNode): number =>
  children.reduce((count, child) => count + 1 + countBelow(child), 0);

const shown = (node: MapNode): readonly MapNode[] => (node.collapsed ? [] : node.children);

function laid(node: MapNode, depth: number, parent: string | null, x: number, y: number): LaidNode {
  const { node: id, card, collapsed = false, w, h, children } = node;
  const hidden = collapsed ? countBelow(node) : 0;
  return { id, card, depth, x, y, hidden, children: children.length, collapsed, w, h, parent };
}

interface Level {
  node: MapNode;
  depth: number;
}

/**
 * Places the boxes of one tree, which grows to the right from its top at x = 0, centred on y = 0. Subtrees tuck into
 * free space beside each other, or with `banded` each has a band of its own.
 */
export function layoutMap(tree: MapNode, sizeOf: SizeOf, banded = false): LaidNode[] {
  if (banded) return layoutMapBanded(tree, sizeOf);
  const places = tidyTreeLayout<Level>(
    { node: tree, depth: 0 },
    ({ node, depth }) => shown(node).map((child) => ({ node: child, depth: depth + 1 })),
    ({ node, depth }) => {
      const { w, h } = sizeOf(node, depth);
      return [h + MAP_GAP_Y, w + MAP_GAP_X];
    },
  );
  return places.map(({ item: { node, depth }, parent, centre, start }) =>
    laid(node, depth, parent?.item.node.node ?? null, start, centre - sizeOf(node, depth).h / 2),
  );
}

interface Band {
  node: MapNode;
  size: Size;
  children: Band[];
  height: number;
  /** Below the band's top: the node's centre, and where its children's bands begin. */
  centre: number;
  inset: number;
}

/** The band holds the node's own box too, so that a tall card with uneven children stays clear of its neighbours. */
function bandOf(node: MapNode, depth: number, sizeOf: SizeOf): Band {
  const size = sizeOf(node, depth);
  const own = size.h + MAP_GAP_Y;
  const children = shown(node).map((child) => bandOf(child, depth + 1, sizeOf));
  const [first, last] = [children[0], children.at(-1)];
  if (!first || !last) return { node, size, children, height: own, centre: own / 2, inset: 0 };
  const height = children.reduce((sum, child) => sum + child.height, 0);
  const middle = (first.centre + height - last.height + last.centre) / 2;
  const inset = Math.max(0, own / 2 - middle);
  return { node, size, children, height: inset + Math.max(height, middle + own / 2), centre: inset + middle, inset };
}

export function layoutMapBanded(tree: MapNode, sizeOf: SizeOf): LaidNode[] {
  const nodes: LaidNode[] = [];
  const place = (band: Band, depth: number, x: number, top: number, parent: string | null): void => {
    const { node, size, children, centre, inset } = band;
    nodes.push(laid(node, depth, parent, x, top + centre - size.h / 2));
    let cursor = top + inset;
    for (const child of children) {
      place(child, depth + 1, x + size.w + MAP_GAP_X, cursor, node.node);
      cursor += child.height;
    }
  };
  const band = bandOf(tree, 0, sizeOf);
  place(band, 0, 0, -band.centre, null);
  return nodes;
}
