import { rounded } from '../xml/xml.ts';
import { arc, type Geometry, onEllipse, path, polygon, radians } from './paths.ts';

/** A shape's width, height and shorter side, in points. */
export interface Size {
  w: number;
  h: number;
  ss: number;
  /** The value of the handle with this number, counted from 1, as a fraction; `usual` when it was not moved. */
  adj(number: number, usual: number): number;
}

/** Turns or mirrors a point. */
type Place = (x: number, y: number) => number[];

export const open = (d: string): Geometry => ({ paths: [{ d, noFill: true }] });
export const withText = (d: string, ...textInsets: number[]): Geometry => ({ paths: [{ d }], textInsets });
/** A filled shape with lines drawn on it. */
export const detailed = (d: string, lines: string): Geometry => ({ paths: [{ d }, { d: lines, noFill: true }] });

export const oval = (cx: number, cy: number, rx: number, ry: number, turn = 360): string =>
  `${path`M${cx + rx} ${cy}`}${arc(cx, cy, rx, ry, 0, turn)}Z`;

/** A rectangle with the radii of its corners, clockwise from the upper left one; `cut` makes them straight. */
export function cornered(w: number, h: number, [a = 0, b = a, c = a, d = a]: number[], cut = false): string {
  const to = (r: number, x: number, y: number) => (cut ? path`L${x} ${y}` : path`A${r} ${r} 0 0 1 ${x} ${y}`);
  return `${path`M0 ${a}`}${to(a, a, 0)}${path`H${w - b}`}${to(b, w, b)}${path`V${h - c}`}${to(c, w - c, h)}${path`H${d}`}${to(d, 0, h - d)}Z`;
}

/** A polygon with a corner at the top that fills the box; with `inner`, a star. */
export function regular(w: number, h: number, corners: number, inner?: number): string {
  const count = inner === undefined ? corners : 2 * corners;
  const points = Array.from({ length: count }, (_, index) => {
    const [radius, angle] = [index % 2 === 1 ? (inner ?? 1) : 1, radians((360 * index) / count)];
    return [radius * Math.sin(angle), -radius * Math.cos(angle)] as const;
  });
  const [right, bottom] = [Math.max(...points.map(([x]) => x)), Math.max(...points.map(([, y]) => y))];
  return polygon(...points.flatMap(([x, y]) => [(w * (x + right)) / (2 * right), (h * (y + 1)) / (bottom + 1)]));
}

/** A block arrow with a head at the right, and with `both` at the left as well; `place` turns it. */
export function arrow(length: number, width: number, size: Size, place: Place, both = false): string {
  const side = (width * (1 - Math.min(1, size.adj(1, 0.5)))) / 2;
  const head = Math.min(both ? length / 2 : length, size.ss * size.adj(2, 0.5));
  const half = (x: number, tip: number): [number, number][] => [
    [x, side],
    [x, 0],
    [tip, width / 2],
    [x, width],
    [x, width - side],
  ];
  const tail: [number, number][] = both
    ? half(head, 0)
    : [
        [0, side],
        [0, width - side],
      ];
  return polygon(...[...half(length - head, length), ...tail.reverse()].flatMap(([x, y]) => place(x, y)));
}

/** A box with an arrow at its right; `place` turns it. */
export function arrowBox(length: number, width: number, { ss, adj }: Size, place: Place): Geometry {
  const [box, neck, shaft, head] = [
    length * adj(4, 0.65),
    length - ss * adj(3, 0.25),
    (ss * adj(1, 0.25)) / 2,
    ss * adj(2, 0.25),
  ];
  const half = [
    [0, width / 2],
    [box, width / 2],
    [box, shaft],
    [neck, shaft],
    [neck, head],
    [length, 0],
  ] as const;
  const side = (sign: number) => half.map(([x, y]) => place(x, width / 2 + sign * y));
  const [[x1 = 0, y1 = 0], [x2 = 0, y2 = 0]] = [place(0, 0), place(box, width)];
  const [w = 0, h = 0] = place(length, width).map((end, axis) => Math.max(end, place(0, 0)[axis]!));
  return withText(
    polygon(...[...side(-1), ...side(1).reverse()].flat()),
    Math.min(y1, y2),
    w - Math.max(x1, x2),
    h - Math.max(y1, y2),
    Math.min(x1, x2),
  );
}

/** An arrow, `t` thick, that rises at the left and comes down at the right; `place` turns it. */
export function bow(length: number, height: number, t: number, place: Place): string {
  const to = (...points: [number, number][]) => points.flatMap(([x, y]) => place(x, y).map(rounded)).join(' ');
  const [neck, outer, inner] = [height - t, length - t / 2, length - 1.5 * t];
  const there = `M${to([0, height])}C${to([0, -height / 3], [outer - t, -height / 3], [outer, neck])}`;
  const head = `L${to([length, neck], [length - t, height], [length - 2 * t, neck], [inner, neck])}`;
  return `${there}${head}C${to([inner - t, t - height / 3], [t, t - height / 3], [t, height])}Z`;
}

/** A left brace, or with `flip` a right one. */
export function brace({ w, h, ss, adj }: Size, flip: boolean): Geometry {
  const [r, y, back, tip, mid] = [
    Math.min(h / 4, ss * adj(1, 0.083)),
    h * adj(2, 0.5),
    flip ? 0 : w,
    flip ? w : 0,
    w / 2,
  ];
  return open(
    path`M${back} 0Q${mid} 0 ${mid} ${r}V${y - r}Q${mid} ${y} ${tip} ${y}Q${mid} ${y} ${mid} ${y + r}V${h - r}Q${mid} ${h} ${back} ${h}`,
  );
}

export const bracket = (ends: number, back: number, h: number, r: number): string =>
  path`M${ends} 0Q${back} 0 ${back} ${r}V${h - r}Q${back} ${h} ${ends} ${h}`;

/** A speech bubble, whose tail leaves by the side that faces its tip. */
export function bubble({ w, h, adj }: Size, r: number): string {
  const [dx, dy] = [adj(1, -0.208), adj(2, 0.625)];
  const [x, y] = [w / 2 + w * dx, h / 2 + h * dy];
  const [x1, x2] = dx > 0 ? [(7 * w) / 12, (5 * w) / 6] : [w / 6, (5 * w) / 12];
  const [y1, y2] = dy > 0 ? [(7 * h) / 12, (5 * h) / 6] : [h / 6, (5 * h) / 12];
  const isUpright = Math.abs(dy) > Math.abs(dx);
  const top = isUpright && dy < 0 ? path`H${x1}L${x} ${y} ${x2} 0` : '';
  const right = !isUpright && dx > 0 ? path`V${y1}L${x} ${y} ${w} ${y2}` : '';
  const bottom = isUpright && dy > 0 ? path`H${x2}L${x} ${y} ${x1} ${h}` : '';
  const left = !isUpright && dx < 0 ? path`V${y2}L${x} ${y} 0 ${y1}` : '';
  return [
    path`M0 ${r}Q0 0 ${r} 0`,
    top,
    path`H${w - r}Q${w} 0 ${w} ${r}`,
    right,
    path`V${h - r}Q${w} ${h} ${w - r} ${h}`,
    bottom,
    path`H${r}Q0 ${h} 0 ${h - r}`,
    left,
    'Z',
  ].join('');
}

/** The arc between the angles of two handles, which count 60000ths of a degree, with its start and sweep. */
export function slice({ w, h, adj }: Size, from: number, to: number) {
  const [start, end] = [adj(1, from * 0.6) / 0.6, adj(2, to * 0.6) / 0.6];
  const sweep = end > start ? end - start : end - start + 360;
  const [x, y] = onEllipse(w / 2, h / 2, start);
  return { start, sweep, d: path`M${w / 2 + x} ${h / 2 + y}` + arc(w / 2, h / 2, w / 2, h / 2, start, sweep) };
}

export const cylinder = (w: number, h: number, r: number): Geometry =>
  detailed(
    path`M0 ${r}A${w / 2} ${r} 0 0 1 ${w} ${r}V${h - r}A${w / 2} ${r} 0 0 1 0 ${h - r}Z`,
    path`M0 ${r}A${w / 2} ${r} 0 0 0 ${w} ${r}`,
  );

/** A plus sign from `x` and `y` to as far from the opposite edges, whose bars are twice `t` thick. */
export function cross(w: number, h: number, x: number, y: number, tx: number, ty = tx): string {
  const [l, r, t, b] = [w / 2 - tx, w / 2 + tx, h / 2 - ty, h / 2 + ty];
  return path`M${x} ${t}H${l}V${y}H${r}V${t}H${w - x}V${b}H${r}V${h - y}H${l}V${b}H${x}Z`;
}

export const bar = (w: number, y: number, thickness: number): string =>
  path`M${w * 0.13} ${y - thickness / 2}H${w * 0.87}v${thickness}H${w * 0.13}Z`;
