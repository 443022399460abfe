export interface Point {
  x: number;
  y: number;
}

export interface Box extends Point {
  w: number;
  h: number;
}

export interface Curve {
  start: Point;
  control: Point;
  end: Point;
  /** Distance between its ends. */
  chord: number;
}

const centre = ({ x, y, w, h }: Box): Point => ({ x: x + w / 2, y: y + h / 2 });

/** Where the line from a box's middle towards a point leaves the box. */
function borderTowards(box: Box, to: Point): Point {
  const from = centre(box);
  const [dx, dy] = [to.x - from.x, to.y - from.y];
  const out = Math.min(box.w / 2 / Math.abs(dx || Number.EPSILON), box.h / 2 / Math.abs(dy || Number.EPSILON), 1);
  return { x: from.x + dx * out, y: from.y + dy * out };
}

/** The curve between two boxes, whose middle is pushed aside by `bend`. */
export function curveBetween(source: Box, target: Box, bend: number): Curve {
  const start = borderTowards(source, centre(target));
  const end = borderTowards(target, centre(source));
  const [dx, dy] = [end.x - start.x, end.y - start.y];
  const chord = Math.hypot(dx, dy);
  const [nx, ny] = [-dy / (chord || 1), dx / (chord || 1)];
  const control = { x: (start.x + end.x) / 2 + nx * bend, y: (start.y + end.y) / 2 + ny * bend };
  return { start, control, end, chord };
}

export function pointOn({ start, control, end }: Curve, t: number): Point {
  const [a, b, c] = [(1 - t) ** 2, 2 * t * (1 - t), t ** 2];
  return { x: a * start.x + b * control.x + c * end.x, y: a * start.y + b * control.y + c * end.y };
}

export interface EdgePath {
  path: string;
  at: (t: number) => Point;
  chord: number;
}

/** How an edge is drawn; null while one of its nodes is missing. */
export function curvedEdgePath(source: Box | undefined, target: Box | undefined, bend: number): EdgePath | null {
  if (!source || !target) return null;
  const curve = curveBetween(source, target, bend);
  const { start, control, end, chord } = curve;
  return {
    path: `M${start.x} ${start.y}Q${control.x} ${control.y} ${end.x} ${end.y}`,
    at: (t) => pointOn(curve, t),
    chord,
  };
}
