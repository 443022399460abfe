/**
 * Breaks labels into lines and writes the path data for nodes and edges. All of it is plain
 * calculation on sizes and points: node outlines are centred on 0,0 and have to be moved into
 * place by the caller, while edge paths use the points as they come.
 */
export interface Point {
  x: number;
  y: number;
}

/** A label as one or two lines that are no wider than `most`. */
export function wrapNodeLabel(label: string, most: number, widthOf: (text: string) => number): string[] {
  if (widthOf(label) <= most) return [label];
  const characters = [...label];
  // One character is taken even if it is too wide, so the first line is never empty.
  let fitting = 1;
  while (widthOf(characters.slice(0, fitting + 1).join('')) <= most) fitting++;
  const space = characters.lastIndexOf(' ', fitting - 1);
  // A space in the first half of the line is ignored, since breaking there would waste most of the
  // room.
  const end = space >= fitting / 2 ? space + 1 : fitting;
  const first = characters.slice(0, end).join('').trimEnd();
  const rest = characters.slice(end).join('').trimStart();
  if (widthOf(rest) <= most) return rest ? [first, rest] : [first];
  // An estimate from the average width, less one character for the ellipsis: 15 characters that
  // are 105 wide, with room for 70, keep 9.
  const kept = Math.max(1, Math.floor(([...rest].length * most) / widthOf(rest)) - 1);
  return [first, `${[...rest].slice(0, kept).join('')}…`];
}

const at = (x: number, y: number) => `${x.toFixed(1)},${y.toFixed(1)}`;

/** A curve through the points that leaves and reaches each of them along the diagram's direction. */
export function edgeCurvePath(points: Point[], dir: 'LR' | 'TB'): string {
  return points
    .map(({ x, y }, index) => {
      const last = points[index - 1];
      if (!last) return `M${at(x, y)}`;
      const middle = { x: (last.x + x) / 2, y: (last.y + y) / 2 };
      const controls = dir === 'LR' ? [at(middle.x, last.y), at(middle.x, y)] : [at(last.x, middle.y), at(x, middle.y)];
      return `C${controls.join(' ')} ${at(x, y)}`;
    })
    .join(' ');
}

/**
 * Only the first two points get a letter, as the one `C` takes the three points that follow it.
 */
export const loopPath = (points: Point[]): string =>
  points.map(({ x, y }, index) => ('MC'[index] ?? '') + at(x, y)).join(' ');

/** The outline of a node around the origin, as path data. */
export function diagramNodeShape(shape: string | undefined, w: number, h: number): string {
  const [x, y] = [w / 2, h / 2];
  if (shape === 'diamond') return `M0,${-y} L${x},0 L0,${y} L${-x},0 Z`;
  if (shape === 'doc') return `M${-x},${-y} H${x} V${y - 5} Q${w / 4},${y - 12} 0,${y - 5} T${-x},${y - 5} Z`;
  if (shape === 'cylinder') {
    const arc = `A${x},6 0 0 1`;
    return `M${-x},${6 - y} ${arc} ${x},${6 - y} V${y - 6} ${arc} ${-x},${y - 6} Z M${x},${6 - y} ${arc} ${-x},${6 - y}`;
  }
  // A radius above half the height would make the corners overlap.
  const r = Math.min(y, shape === 'pill' ? y : shape === 'round' ? 14 : 7);
  const arc = `A${r},${r} 0 0 1`;
  const right = `H${x - r} ${arc} ${x},${r - y} V${y - r} ${arc} ${x - r},${y}`;
  return `M${r - x},${-y} ${right} H${r - x} ${arc} ${-x},${y - r} V${r - y} ${arc} ${r - x},${-y} Z`;
}
