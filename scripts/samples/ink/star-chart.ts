import { curve, Pen, type Point } from './pen.ts';

type Star = readonly [hours: number, degrees: number, size: number];

/** Right ascension, declination and the size of the dot. */
const DIPPER: Star[] = [
  [11.06, 61.75, 0.017],
  [11.03, 56.38, 0.014],
  [11.9, 53.69, 0.014],
  [12.26, 57.03, 0.011],
  [12.9, 55.96, 0.017],
  [13.4, 54.93, 0.015],
  [13.79, 49.31, 0.016],
];
const CASSIOPEIA: Star[] = [
  [0.15, 59.15, 0.014],
  [0.68, 56.54, 0.015],
  [0.95, 60.72, 0.015],
  [1.43, 60.24, 0.013],
  [1.91, 63.67, 0.011],
];
const POLARIS: Star = [2.53, 89.26, 0.018];
const LITTLE_DIPPER: Star[] = [
  POLARIS,
  [17.54, 86.59, 0.008],
  [16.77, 82.04, 0.008],
  [15.73, 77.79, 0.008],
  [14.85, 74.16, 0.014],
  [15.35, 71.83, 0.011],
  [16.29, 75.75, 0.008],
];

/** The hour that stands above the pole, as on a winter evening. */
const ABOVE = 6.5;
const CENTRE: Point = [0.56, 0.4];
const DEGREE = 0.0125;

/** As it is seen by somebody who faces north: the hours run clockwise. */
function placeOf([hours, degrees]: Star): Point {
  const angle = ((hours - ABOVE) * Math.PI) / 12;
  const distance = (90 - degrees) * DEGREE;
  return [CENTRE[0] + distance * Math.sin(angle), CENTRE[1] - distance * Math.cos(angle)];
}

const between = ([x0, y0]: Point, [x1, y1]: Point, t: number): Point => [x0 + t * (x1 - x0), y0 + t * (y1 - y0)];

export interface StarChartWords {
  title: string;
  dipper: string;
  polaris: string;
  cassiopeia: string;
  little: string;
  turning: string;
  task: string;
}

/** The sky around the pole, and by hand the way from the Big Dipper to Polaris. */
export function starChart(words: StarChartWords): string {
  const pen = new Pen(0.5);
  const join = (stars: readonly Star[], color: string, closing?: number) => {
    const places = stars.map(placeOf);
    pen.color = 'c:blue';
    for (const [at, place] of places.entries()) if (at > 0) pen.line(places[at - 1]!, place, 0.0022);
    if (closing !== undefined) pen.line(places.at(-1)!, places[closing]!, 0.0022);
    pen.color = color;
    for (const [at, star] of stars.entries()) pen.dot(places[at]!, star[2]);
  };
  join(DIPPER, 'c:yellow');
  pen.color = 'c:blue';
  pen.line(placeOf(DIPPER[3]!), placeOf(DIPPER[0]!), 0.0022);
  join(CASSIOPEIA, 'c:yellow');
  join(LITTLE_DIPPER, 'c:yellow', 3);

  const [far, near] = [placeOf(DIPPER[1]!), placeOf(DIPPER[0]!)];
  const pole = placeOf(POLARIS);
  pen.color = 'c:red';
  pen.line(between(near, pole, 0.04), between(near, pole, 0.94), 0.003);
  const [dx, dy] = [pole[0] - near[0], pole[1] - near[1]];
  const length = Math.hypot(dx, dy);
  const across: Point = [-dy / length, dx / length];
  const tip = between(near, pole, 0.94);
  for (const side of [-1, 1])
    pen.line(
      [
        tip[0] - (0.024 * dx) / length + side * 0.012 * across[0],
        tip[1] - (0.024 * dy) / length + side * 0.012 * across[1],
      ],
      tip,
      0.003,
    );
  for (let step = 1; step <= 5; step++) {
    const mark = between(near, pole, (step - 0.5) / 5);
    pen.write(String(step), [mark[0] + 0.022 * across[0] - 0.008, mark[1] + 0.022 * across[1] - 0.016], 0.026);
  }
  pen.line(far, between(far, near, 0.92), 0.003);

  const arc = (degrees: number): Point => {
    const angle = (degrees * Math.PI) / 180;
    return [CENTRE[0] + 0.29 * Math.sin(angle), CENTRE[1] - 0.29 * Math.cos(angle)];
  };
  pen.color = 'c:green';
  pen.draw(curve([40, 20, 0, -20, -40].map(arc)), 0.003);
  const [end, x, y] = [arc(-40), 0.026, 0.012];
  pen.line([end[0] + x, end[1] - y - 0.008], end, 0.003);
  pen.line([end[0] + x * 0.6, end[1] + y], end, 0.003);

  pen.type(`## ${words.title}`, [0.06, -0.02], 1);
  pen.type(words.turning, [0.42, 0.14], 0.3);
  pen.type(words.polaris, [pole[0] - 0.16, pole[1] - 0.05], 0.16);
  pen.type(words.little, [0.6, 0.63], 0.25);
  pen.type(words.dipper, [0.86, 0.62], 0.22);
  pen.type(words.cassiopeia, [0.06, 0.52], 0.25);
  pen.type(words.task, [0.06, 0.76], 1);
  return `${JSON.stringify({ ink: pen.ink, texts: pen.texts, bg: 'blank', paper: '#24262b' })}\n`;
}
