/*
 * Turns points, lines and short words into strokes and typed texts for one page or canvas. Lines,
 * dots and written signs all end in draw, which adds the pressure, scales, rounds and appends one
 * stroke; typed texts go to a list of their own. Callers give places before scaling and read both
 * lists at the end. The colour stays until it is set again, so the order of calls matters.
 */
import type { InkText, Stroke } from '@lumivane/core/ink';

export type Point = readonly [x: number, y: number];

const round = (value: number): number => Math.round(value * 1e4) / 1e4;

/** Points along a Catmull-Rom spline. */
export function curve(points: readonly Point[], steps = 6): Point[] {
  // Past either end the outermost point counts again, so the first and last stretch also have the
  // four points that the formula needs.
  const at = (index: number) => points[Math.min(points.length - 1, Math.max(0, index))]!;
  return points.flatMap((from, index): Point[] => {
    // Each stretch stops short of its end, so the last point is added here: 4 points with 6 steps
    // give 3 × 6 + 1 = 19.
    if (index === points.length - 1) return [from];
    const [before, to, after] = [at(index - 1), at(index + 1), at(index + 2)];
    return Array.from({ length: steps }, (_, step): Point => {
      const t = step / steps;
      const along = (axis: 0 | 1) =>
        0.5 *
        (2 * from[axis] +
          (to[axis] - before[axis]) * t +
          (2 * before[axis] - 5 * from[axis] + 4 * to[axis] - after[axis]) * t * t +
          (3 * from[axis] - before[axis] - 3 * to[axis] + after[axis]) * t ** 3);
      return [along(0), along(1)];
    });
  });
}

/** Letters and digits as a hand draws them, a stroke each, in a box that is as high as 1. */
const SIGNS: Record<string, Point[][]> = {
  1: [
    [
      [0.1, 0.25],
      [0.3, 0],
      [0.3, 1],
    ],
  ],
  2: [
    [
      [0.05, 0.25],
      [0.15, 0.03],
      [0.42, 0.02],
      [0.5, 0.28],
      [0.3, 0.62],
      [0.03, 0.98],
      [0.3, 0.95],
      [0.58, 0.97],
    ],
  ],
  3: [
    [
      [0.05, 0.1],
      [0.3, 0],
      [0.5, 0.15],
      [0.42, 0.4],
      [0.2, 0.47],
      [0.5, 0.58],
      [0.52, 0.85],
      [0.28, 1],
      [0.02, 0.88],
    ],
  ],
  4: [
    [
      [0.4, 0],
      [0.2, 0.35],
      [0.02, 0.66],
      [0.3, 0.66],
      [0.6, 0.64],
    ],
    [
      [0.43, 0.4],
      [0.42, 1],
    ],
  ],
  5: [
    [
      [0.1, 0.02],
      [0.07, 0.42],
      [0.3, 0.36],
      [0.52, 0.55],
      [0.47, 0.87],
      [0.25, 1],
      [0.02, 0.9],
    ],
    [
      [0.1, 0.02],
      [0.5, 0],
    ],
  ],
  A: [
    [
      [0, 1],
      [0.15, 0.55],
      [0.3, 0],
      [0.45, 0.5],
      [0.6, 1],
    ],
    [
      [0.12, 0.65],
      [0.5, 0.63],
    ],
  ],
  B: [
    [
      [0.08, 0],
      [0.06, 0.5],
      [0.07, 1],
    ],
    [
      [0.06, 0.03],
      [0.35, 0.02],
      [0.46, 0.22],
      [0.32, 0.44],
      [0.08, 0.48],
      [0.4, 0.52],
      [0.55, 0.74],
      [0.4, 0.96],
      [0.06, 1],
    ],
  ],
  C: [
    [
      [0.55, 0.18],
      [0.35, 0],
      [0.1, 0.18],
      [0.02, 0.52],
      [0.12, 0.87],
      [0.35, 1],
      [0.57, 0.84],
    ],
  ],
  D: [
    [
      [0.08, 0],
      [0.06, 0.5],
      [0.07, 1],
    ],
    [
      [0.05, 0.02],
      [0.35, 0.08],
      [0.56, 0.45],
      [0.42, 0.88],
      [0.06, 1],
    ],
  ],
  E: [
    [
      [0.5, 0.02],
      [0.08, 0.03],
      [0.06, 0.5],
      [0.07, 0.98],
      [0.52, 0.96],
    ],
    [
      [0.07, 0.49],
      [0.42, 0.47],
    ],
  ],
  F: [
    [
      [0.5, 0.02],
      [0.08, 0.03],
      [0.06, 0.5],
      [0.07, 1],
    ],
    [
      [0.07, 0.49],
      [0.42, 0.47],
    ],
  ],
  G: [
    [
      [0.54, 0.16],
      [0.34, 0],
      [0.1, 0.18],
      [0.02, 0.52],
      [0.12, 0.87],
      [0.35, 1],
      [0.56, 0.86],
      [0.57, 0.58],
      [0.36, 0.58],
    ],
  ],
  H: [
    [
      [0.08, 0],
      [0.06, 0.5],
      [0.07, 1],
    ],
    [
      [0.52, 0.01],
      [0.53, 0.5],
      [0.51, 1],
    ],
    [
      [0.07, 0.5],
      [0.52, 0.47],
    ],
  ],
};

/** Whether a hand knows this sign. */
export const canWrite = (sign: string): boolean => sign in SIGNS;

/** Collects what a hand writes on one page or canvas. */
export class Pen {
  /**
   * Only appended to: ids come from its length, and so does the side to which a line bends.
   */
  readonly ink: Stroke[] = [];
  readonly texts: InkText[] = [];
  /** Of the dots and lines, in units. */
  size = 0.004;
  color = 'c:black';
  readonly #scale: number;

  /** Typed texts have one size, so a drawing with many of them is made smaller. */
  constructor(scale = 1) {
    this.#scale = scale;
  }

  /** A hand presses less where a stroke begins and ends. */
  draw(points: readonly Point[], size = this.size): void {
    const last = points.length - 1;
    const pts = points.flatMap(([x, y], at) => {
      // Runs from 0 at the ends to at most 0.5 in the middle; pressure reaches 1 a fifth of the
      // way in. The second of 11 points has 0.1 and gets 0.65 + 0.35 × 0.5 = 0.825. Math.max
      // avoids 0 / 0 for a lone point.
      const fromEnd = Math.min(at, last - at) / Math.max(1, last);
      return [
        round(x * this.#scale),
        round(y * this.#scale),
        last === 0 ? 1 : round(0.65 + 0.35 * Math.min(1, 5 * fromEnd)),
      ];
    });
    this.ink.push({
      id: `s${this.ink.length + 1}`,
      tool: 'pen',
      color: this.color,
      size: round(size * this.#scale),
      pts,
    });
  }

  /** A line that is not drawn with a ruler. */
  line([x0, y0]: Point, [x1, y1]: Point, size = this.size): void {
    // Sides alternate with the strokes so far. As bent multiplies by the length again, the bend
    // grows with its square: 0.006 for a line of length 1, 0.0015 for half of that.
    const sway = 0.006 * Math.hypot(x1 - x0, y1 - y0) * (this.ink.length % 2 === 0 ? 1 : -1);
    const bent = (t: number): Point => [x0 + t * (x1 - x0) - sway * (y1 - y0), y0 + t * (y1 - y0) + sway * (x1 - x0)];
    this.draw(curve([[x0, y0], bent(0.3), bent(0.7), [x1, y1]]), size);
  }

  dot(at: Point, size: number): void {
    this.draw([at], size);
  }

  write(text: string, [x, y]: Point, height: number): void {
    // Signs stand 0.85 of the height apart. One that SIGNS lacks draws nothing but keeps its room.
    for (const [at, sign] of [...text].entries())
      for (const stroke of SIGNS[sign] ?? [])
        this.draw(curve(stroke.map(([dx, dy]): Point => [x + (dx + 0.85 * at) * height, y + dy * height])));
  }

  /** Types a text in markdown. */
  type(text: string, [x, y]: Point, width: number): void {
    // Place and width follow the scale but the font size doesn't, so at 0.5 a line of text holds
    // about half as much.
    const place = { x: round(x * this.#scale), y: round(y * this.#scale), w: round(width * this.#scale) };
    this.texts.push({ id: `t${this.texts.length + 1}`, ...place, fs: 0.015, text });
  }
}
