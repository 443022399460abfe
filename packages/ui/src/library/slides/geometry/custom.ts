/*
 * Turns a shape's own drawing instructions into SVG path data in points. The named values are
 * worked out first, in document order, into a lookup that each coordinate then passes through,
 * whether written as a name or a number. Each path is walked step by step with the pen's place
 * kept unscaled, and the scale to points is applied only as a command is written.
 */
import { attribute, child, children, flagOf, type Maybe, numberOf } from '../xml/xml.ts';
import { arc, type Geometry, onEllipse, type Path, path, radians } from './paths.ts';

/** Angles are given in 60000ths of a degree. */
const DEGREE = 60_000;
const angle = (value: number): number => radians(value / DEGREE);

const OPERATIONS = new Map<string, (x: number, y: number, z: number) => number>(
  Object.entries({
    val: (x) => x,
    '*/': (x, y, z) => (x * y) / z,
    '+-': (x, y, z) => x + y - z,
    '+/': (x, y, z) => (x + y) / z,
    '?:': (x, y, z) => (x > 0 ? y : z),
    abs: (x) => Math.abs(x),
    sqrt: (x) => Math.sqrt(x),
    min: (x, y) => Math.min(x, y),
    max: (x, y) => Math.max(x, y),
    mod: (x, y, z) => Math.hypot(x, y, z),
    // The limits come first and last: `pin 0 70000 50000` gives 50000.
    pin: (x, y, z) => Math.min(z, Math.max(x, y)),
    at2: (x, y) => Math.atan2(y, x) / angle(1),
    sin: (x, y) => x * Math.sin(angle(y)),
    cos: (x, y) => x * Math.cos(angle(y)),
    tan: (x, y) => x * Math.tan(angle(y)),
    // Here y and z are the legs of a right triangle: `cat2 10 3 4` gives 6, and `sat2` 8.
    cat2: (x, y, z) => x * Math.cos(Math.atan2(z, y)),
    sat2: (x, y, z) => x * Math.sin(Math.atan2(z, y)),
  } satisfies Record<string, (x: number, y: number, z: number) => number>),
);

/** Works out the named values of a geometry, and gives the function that looks up a name or reads a number. */
function guidesOf(custGeom: Element, w: number, h: number): (name: string | undefined) => number {
  const [ss, ls] = [Math.min(w, h), Math.max(w, h)];
  const known = new Map(
    Object.entries({ w, h, ss, ls, l: 0, t: 0, r: w, b: h, hc: w / 2, vc: h / 2, c: 360 * DEGREE }),
  );
  const lookUp = (name = ''): number => {
    // Names such as wd2 and 3cd4 are fractions of the width and of a circle.
    const [, times, whole = '', parts] = /^(\d*)(w|h|ss|c)d(\d+)$/.exec(name) ?? [];
    // A known name wins over the pattern. `3cd4` is 3 * 21600000 / 4 = 16200000, or 270 degrees;
    // what is neither name nor number counts as 0.
    return known.get(name) ?? (parts ? (Number(times || 1) * lookUp(whole)) / Number(parts) : Number(name) || 0);
  };
  // The handles come before the guides that use them, and a formula sees only the values set
  // before it.
  for (const guide of [...children(child(custGeom, 'avLst')), ...children(child(custGeom, 'gdLst'))]) {
    const [operation = '', x, y, z] = (attribute(guide, 'fmla') ?? '').trim().split(/\s+/);
    const value = OPERATIONS.get(operation)?.(lookUp(x), lookUp(y), lookUp(z));
    // An unknown operation or a division by zero becomes 0, so that no NaN gets into the path
    // data.
    known.set(attribute(guide, 'name') ?? '', Number.isFinite(value) ? value! : 0);
  }
  return lookUp;
}

const COMMANDS = new Map(Object.entries({ moveTo: 'M', lnTo: 'L', quadBezTo: 'Q', cubicBezTo: 'C', close: 'Z' }));

function readPath(
  source: Element,
  value: (element: Maybe, name: string) => number,
  scaleX: number,
  scaleY: number,
): Path {
  let [x, y, d] = [0, 0, ''];
  for (const step of children(source)) {
    if (step.localName === 'arcTo') {
      const [rx, ry] = [value(step, 'wR'), value(step, 'hR')];
      const [start, sweep] = [value(step, 'stAng') / DEGREE, value(step, 'swAng') / DEGREE];
      // Both are counted from the centre, which the file doesn't give: it is the pen's place minus
      // `from`.
      const [from, to] = [onEllipse(rx, ry, start), onEllipse(rx, ry, start + sweep)];
      // The angles are those before the path is stretched to the shape.
      const stretched = ([dx, dy]: number[]) => Math.atan2(dy! * scaleY, dx! * scaleX) / radians(1);
      const turn = stretched(to) - stretched(from);
      // Angles from `atan2` lose whole turns, which are added back here: from 180 to -90 looks
      // like -270, but with a sweep of 90 it becomes 90.
      const swept = turn + 360 * Math.round((sweep - turn) / 360);
      d += arc((x - from[0]) * scaleX, (y - from[1]) * scaleY, rx * scaleX, ry * scaleY, stretched(from), swept);
      [x, y] = [x - from[0] + to[0], y - from[1] + to[1]];
      continue;
    }
    d += COMMANDS.get(step.localName) ?? '';
    for (const point of children(step, 'pt')) {
      [x, y] = [value(point, 'x'), value(point, 'y')];
      d += path`${x * scaleX} ${y * scaleY} `;
    }
  }
  return { d, noFill: attribute(source, 'fill') === 'none', noStroke: flagOf(source, 'stroke') === false };
}

/** A shape that was drawn by hand. `w` and `h` are in EMU, of which `unit` make a point. */
export function customGeometry(custGeom: Element, w: number, h: number, unit: number): Geometry {
  const guide = guidesOf(custGeom, w, h);
  const value = (element: Maybe, name: string) => guide(attribute(element, name));
  // A path may have a grid of its own: at 200 wide in a shape of 400000, each step is 2000 EMU.
  // Without one the ratio is 1, as it is when the division gives 0 or NaN.
  const paths = children(child(custGeom, 'pathLst'), 'path').map((one) =>
    readPath(one, value, (w / (numberOf(one, 'w') || w) || 1) / unit, (h / (numberOf(one, 'h') || h) || 1) / unit),
  );
  return { paths };
}
