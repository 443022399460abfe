/**
 * Chooses the shape of a theme's badge and, separately, draws outlines with rounded corners as SVG
 * path data. The choice is a table lookup that goes from variant to theme to a general default.
 * The outline is computed corner by corner: each gives a line to the start of its arc and the arc
 * itself, and `Z` closes the last edge.
 */
export type BadgeShape =
  'badge' | 'star' | 'dot' | 'taegeuk' | 'heart' | 'note' | 'block' | 'diamond' | 'tri' | 'stamp' | 'crown';

/** Per theme: the shape of its badge, and the variants that have another one. */
const SHAPES: Record<string, { usual: BadgeShape; variants?: Record<string, BadgeShape> }> = {
  party: { usual: 'star', variants: { jp: 'dot', kr: 'taegeuk' } },
  anime: { usual: 'heart', variants: { miku: 'note' } },
  hacker: { usual: 'block', variants: { wallfacer: 'dot', severance: 'diamond' } },
  fashion: { usual: 'diamond', variants: { queen: 'tri' } },
  tokyo: { usual: 'dot', variants: { ueno: 'stamp', kabuki: 'heart', shibuya: 'star' } },
  y2k: { usual: 'star' },
  art: { usual: 'dot', variants: { iris: 'crown', pop: 'star' } },
};

export function themeBadgeShape(theme: string, variant: string): BadgeShape {
  // `Object.hasOwn` keeps names such as `constructor`, which every object inherits, from passing
  // as themes; the same goes for variants below.
  const shapes = Object.hasOwn(SHAPES, theme) ? SHAPES[theme] : undefined;
  const variants = shapes?.variants ?? {};
  return (Object.hasOwn(variants, variant) ? variants[variant] : shapes?.usual) ?? 'badge';
}

type Point = readonly [x: number, y: number];

/**
 * At most two decimals, without trailing zeros: 2.00 becomes `2`.
 */
const text = (value: number): string => String(Number(value.toFixed(2)));

/** The outline of a closed polygon whose corners are rounded; `radius` is asked with each corner's index. */
export function roundedPolygonPath(points: readonly Point[], radius: (corner: number) => number): string {
  // Wraps around at both ends, so the first corner's predecessor is the last point.
  const at = (index: number): Point => points[(index + points.length) % points.length] as Point;
  const pieces = points.map((point, index) => {
    const before = at(index - 1);
    const after = at(index + 1);
    const towards = ([x, y]: Point) => {
      const length = Math.hypot(x - point[0], y - point[1]);
      // Neighbouring points must differ, as a length of zero would put NaN into the path.
      return { length, x: (x - point[0]) / length, y: (y - point[1]) / length };
    };
    const [u, v] = [towards(before), towards(after)];
    // The tangent of half the corner's angle, which is 1 for a right angle. Rounding can push the
    // dot product just past ±1, where `acos` gives NaN, hence the clamp.
    const half = Math.tan(Math.acos(Math.min(1, Math.max(-1, u.x * v.x + u.y * v.y))) / 2);
    // How far from the corner the arc begins and ends. Half the shorter edge is the limit, so that
    // arcs of neighbouring corners never overlap.
    const reach = Math.min(radius(index) / half, Math.min(u.length, v.length) / 2);
    // Worked back from the limited reach, so the arc still touches both edges: radius 5 on a
    // square of side 2 becomes 1.
    const r = text(reach * half);
    // The cross product of the two edges. Positive means clockwise on screen, where y points down,
    // and sets the arc's sweep flag; an inward corner bends the other way.
    const turn = (point[0] - before[0]) * (after[1] - point[1]) - (point[1] - before[1]) * (after[0] - point[0]);
    const start = `${text(point[0] + u.x * reach)} ${text(point[1] + u.y * reach)}`;
    const end = `${text(point[0] + v.x * reach)} ${text(point[1] + v.y * reach)}`;
    return `${index === 0 ? 'M' : 'L'}${start}A${r} ${r} 0 0 ${turn > 0 ? 1 : 0} ${end}`;
  });
  return `${pieces.join('')}Z`;
}
