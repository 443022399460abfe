import { curve, Pen, type Point } from './pen.ts';

/** Right ascension, declination and the size of the dot. */
export type Star = readonly [hours: number, degrees: number, size: number];

const DEGREE = 0.0125;

export const between = ([x0, y0]: Point, [x1, y1]: Point, t: number): Point => [x0 + t * (x1 - x0), y0 + t * (y1 - y0)];

/** The sky around a pole, as it is seen by somebody who faces that way. */
export class Sky {
  /** Typed texts keep their size, so that the drawing is made smaller. */
  readonly pen = new Pen(0.5);
  readonly #side: 1 | -1;
  readonly #centre: Point;
  readonly #above: number;

  /** `above` is the hour that stands above the pole. */
  constructor(facing: 'north' | 'south', centre: Point, above: number) {
    this.#side = facing === 'north' ? 1 : -1;
    this.#centre = centre;
    this.#above = above;
  }

  /** A place by its angle from straight up, clockwise, and its distance from the pole. */
  at(degrees: number, distance: number): Point {
    const angle = (degrees * Math.PI) / 180;
    return [this.#centre[0] + distance * Math.sin(angle), this.#centre[1] - distance * Math.cos(angle)];
  }

  /** To the north, the hours run clockwise. */
  placeOf([hours, degrees]: Star): Point {
    return this.at(this.#side * (hours - this.#above) * 15, (90 - this.#side * degrees) * DEGREE);
  }

  /** Stars with lines from each to the next, and between those that `more` names by their places in the list. */
  join(stars: readonly Star[], more: readonly (readonly [number, number])[] = []): void {
    const { pen } = this;
    const places = stars.map((star) => this.placeOf(star));
    pen.color = 'c:blue';
    for (const [at, place] of places.entries()) if (at > 0) pen.line(places[at - 1]!, place, 0.0022);
    for (const [from, to] of more) pen.line(places[from]!, places[to]!, 0.0022);
    this.dots(stars);
  }

  dots(stars: readonly Star[]): void {
    this.pen.color = 'c:yellow';
    for (const star of stars) this.pen.dot(this.placeOf(star), star[2]);
  }

  /** From two stars, as many times their distance, with the steps counted. */
  way(far: Point, near: Point, end: Point, steps: number): void {
    const { pen } = this;
    const tip = between(near, end, 0.94);
    pen.color = 'c:red';
    pen.line(between(near, end, 0.04), tip, 0.003);
    const [dx, dy] = [end[0] - near[0], end[1] - near[1]];
    const length = Math.hypot(dx, dy);
    const across: Point = [-dy / length, dx / length];
    for (const side of [-1, 1])
      pen.line(
        [
          tip[0] - (0.024 * dx) / length + side * 0.012 * across[0],
          tip[1] - (0.024 * dy) / length + side * 0.012 * across[1],
        ],
        tip,
        0.003,
      );
    for (let step = 1; step <= Math.floor(steps); step++) {
      const mark = between(near, end, (step - 0.5) / steps);
      pen.write(String(step), [mark[0] + 0.022 * across[0] - 0.008, mark[1] + 0.022 * across[1] - 0.016], 0.026);
    }
    pen.line(far, between(far, near, 0.92), 0.003);
  }

  file(): string {
    return `${JSON.stringify({ ink: this.pen.ink, texts: this.pen.texts, bg: 'blank', paper: '#24262b' })}\n`;
  }

  /** An arrow along a circle around the pole. */
  turn(from: number, to: number, distance: number): void {
    const { pen } = this;
    const step = (to - from) / 4;
    pen.color = 'c:green';
    pen.draw(curve([0, 1, 2, 3, 4].map((at) => this.at(from + at * step, distance))), 0.003);
    const tip = this.at(to, distance);
    const back = this.at(to - Math.sign(step) * 6, distance);
    const [dx, dy] = [back[0] - tip[0], back[1] - tip[1]];
    for (const side of [-0.45, 0.45]) pen.line([tip[0] + dx - side * dy, tip[1] + dy + side * dx], tip, 0.003);
  }
}
