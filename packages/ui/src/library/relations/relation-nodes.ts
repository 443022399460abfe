import type { Box, Point } from './curve.ts';

export interface RelationNode {
  id: string;
  w: number;
  h: number;
  /** Its top left corner, where the user put it. */
  stored?: Point;
}

const GAP = 16;
const SHIFT = 30;
const TRIES = 40;

const boxAt = ({ x, y }: Point, { w, h }: RelationNode): Box => ({ x: x - w / 2, y: y - h / 2, w, h });

const overlap = (a: Box, b: Box): boolean => a.x < b.x + b.w && b.x < a.x + a.w && a.y < b.y + b.h && b.y < a.y + a.h;

/**
 * Places the nodes of the relation cards that join two cards side by side across the line between the two. `offsets`
 * gives other distances from that line. The boxes are added to `occupied`; the result has the nodes' middles.
 */
export function placeRelationNodes(
  nodes: readonly RelationNode[],
  a: Point,
  b: Point,
  occupied: Box[],
  offsets?: readonly number[],
): Map<string, Point> {
  const [dx, dy] = [b.x - a.x, b.y - a.y];
  const length = Math.hypot(dx, dy) || 1;
  const normal = { x: -dy / length, y: dx / length };
  const along = (distance: number): Point => ({
    x: (a.x + b.x) / 2 + normal.x * distance,
    y: (a.y + b.y) / 2 + normal.y * distance,
  });
  const places = new Map<string, Point>();
  nodes.forEach((node, index) => {
    if (places.has(node.id)) return;
    const step = Math.abs(normal.x) * (node.w + GAP) + Math.abs(normal.y) * (node.h + GAP);
    const wanted = offsets?.[index] ?? (index - (nodes.length - 1) / 2) * step;
    const isFree = (place: Point) => !occupied.some((box) => overlap(box, boxAt(place, node)));
    let place = along(wanted);
    if (node.stored) place = { x: node.stored.x + node.w / 2, y: node.stored.y + node.h / 2 };
    else {
      for (let tries = 0; tries <= TRIES; tries++) {
        const shift = Math.ceil(tries / 2) * SHIFT * (tries % 2 === 1 ? 1 : -1);
        const tried = along(wanted + shift);
        if (!isFree(tried)) continue;
        place = tried;
        break;
      }
    }
    occupied.push(boxAt(place, node));
    places.set(node.id, place);
  });
  return places;
}
