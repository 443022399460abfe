import { type Box, curveBetween, type Point, pointOn } from './curve.ts';

export interface RelationEdgeData {
  /** A link between two cards, or a piece between a relation card's node and one of its cards. */
  kind: 'rel' | 'seg';
  /** How far the curve's control point is from the middle of the straight line, in pixels. */
  bend?: number;
  color: string;
  dim?: boolean;
  /** Points at its target, where no labels tell the direction. */
  arrow?: boolean;
  /** Both directions read the same. */
  same?: boolean;
  /** What stands at the source's end and at the target's. */
  near: string;
  far: string;
  title: string;
  /** The card that holds the link, and the link's place in it. */
  owner: string;
  index: number;
  /** Folds the edge into its bundle. */
  collapse?: () => void;
}

export interface RelationEdge {
  id: string;
  source: string;
  target: string;
  data: RelationEdgeData;
}

/** The keys of relation cards' nodes begin with this. */
export const RELATION_NODE = 'rc:';

/** Dims every edge that has nothing to do with the focused nodes. */
export function dimUnfocused(edges: readonly RelationEdge[], focused: ReadonlySet<string>): readonly RelationEdge[] {
  const touches = ({ source, target }: RelationEdge, keys: ReadonlySet<string>) => keys.has(source) || keys.has(target);
  if (!edges.some((edge) => touches(edge, focused))) return edges;
  const bundles = new Set([...focused].filter((key) => key.startsWith(RELATION_NODE)));
  for (const edge of edges) {
    if (edge.data.kind !== 'seg') continue;
    if (focused.has(edge.source)) bundles.add(edge.target);
    if (focused.has(edge.target)) bundles.add(edge.source);
  }
  return edges.map((edge) => {
    const lit = touches(edge, focused) || (edge.data.kind === 'seg' && touches(edge, bundles));
    return lit ? edge : { ...edge, data: { ...edge.data, dim: true } };
  });
}

const SAMPLES = 24;
const ROOM = { x: 20, y: 14 };
const STEP = 50;
const MOST = 280;

const contains = ({ x, y, w, h }: Box, at: Point): boolean =>
  at.x >= x - ROOM.x && at.x <= x + w + ROOM.x && at.y >= y - ROOM.y && at.y <= y + h + ROOM.y;

/** Gives the edge the smallest bend that leads it around the other nodes. */
export function routeEdgeBend({ source, target, data }: RelationEdge, boxes: ReadonlyMap<string, Box>): void {
  const [from, to] = [boxes.get(source), boxes.get(target)];
  if (!from || !to) return;
  const others = [...boxes].filter(([key]) => key !== source && key !== target).map(([, box]) => box);
  const hits = (bend: number): number => {
    const curve = curveBetween(from, to, bend);
    const points = Array.from({ length: SAMPLES - 1 }, (_, index) => pointOn(curve, (index + 1) / SAMPLES));
    return others.filter((box) => points.some((point) => contains(box, point))).length;
  };
  const now = data.bend ?? 0;
  let best = { bend: now, hits: hits(now) };
  const most = Math.min(MOST, 0.4 * curveBetween(from, to, 0).chord);
  for (let bend = STEP; best.hits > 0 && bend <= most; bend += STEP) {
    for (const tried of [now + bend, now - bend]) {
      const cost = hits(tried);
      if (cost < best.hits) best = { bend: tried, hits: cost };
      if (cost === 0) break;
    }
  }
  data.bend = best.bend;
}
