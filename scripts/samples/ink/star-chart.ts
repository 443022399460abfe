/*
 * Draws two charts of the stars around a pole, north and south, and returns each as the JSON text
 * of a canvas. Star lists go through a Sky, which turns hours and degrees into places, and the
 * given words are typed around them at fixed spots. Moving a centre therefore means moving most
 * labels too.
 */
import type { Point } from './pen.ts';
import { between, Sky, type Star } from './sky.ts';

/**
 * The order makes the lines, and starChart picks places 0, 1 and 3 by number.
 */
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

export interface StarChartWords {
  title: string;
  dipper: string;
  polaris: string;
  cassiopeia: string;
  little: string;
  turning: string;
  task: string;
}

/** The sky around the north pole on a winter evening, and by hand the way from the Big Dipper to Polaris. */
export function starChart(words: StarChartWords): string {
  // Hour 6.5 points straight up. The first star of DIPPER, at 11.06, stands (11.06 − 6.5) × 15 =
  // 68.4 degrees clockwise from there.
  const sky = new Sky('north', [0.56, 0.4], 6.5);
  sky.join(DIPPER, [[3, 0]]);
  sky.join(CASSIOPEIA);
  sky.join(LITTLE_DIPPER, [[6, 3]]);

  const pole = sky.placeOf(POLARIS);
  sky.way(sky.placeOf(DIPPER[1]!), sky.placeOf(DIPPER[0]!), pole, 5);
  // From right to left over the pole, against the clock, as the northern sky turns.
  sky.turn(40, -40, 0.29);

  const { pen } = sky;
  pen.type(`## ${words.title}`, [0.06, -0.02], 1);
  pen.type(words.turning, [0.42, 0.14], 0.3);
  pen.type(words.polaris, [pole[0] - 0.16, pole[1] - 0.05], 0.16);
  pen.type(words.little, [0.6, 0.63], 0.25);
  pen.type(words.dipper, [0.86, 0.62], 0.22);
  pen.type(words.cassiopeia, [0.06, 0.52], 0.25);
  pen.type(words.task, [0.06, 0.76], 1);
  return sky.file();
}

const CROSS: Star[] = [
  [12.52, -57.11, 0.016],
  [12.44, -63.1, 0.019],
];
const ARMS: Star[] = [
  [12.8, -59.69, 0.017],
  [12.25, -58.75, 0.012],
];
const FIFTH: Star = [12.36, -60.4, 0.008];
const POINTERS: Star[] = [
  [14.66, -60.83, 0.02],
  [14.06, -60.37, 0.018],
];
const FALSE_CROSS: Star[][] = [
  [
    [8.38, -59.51, 0.014],
    [9.37, -55.01, 0.012],
  ],
  [
    [9.28, -59.28, 0.012],
    [8.75, -54.71, 0.014],
  ],
];
const TRIANGLE: Star[] = [
  [16.81, -69.03, 0.014],
  [15.92, -63.43, 0.011],
  [15.32, -68.68, 0.011],
];

export interface SouthernChartWords {
  title: string;
  cross: string;
  pointers: string;
  false: string;
  triangle: string;
  pole: string;
  south: string;
  turning: string;
  task: string;
}

/** The sky around the south pole on a June evening in the south of Brazil, and the way from the Southern Cross to due south. */
export function southernChart(words: SouthernChartWords): string {
  const centre: Point = [0.56, 0.5];
  const sky = new Sky('south', centre, 13.2);
  sky.join(ARMS);
  sky.dots([...CROSS, FIFTH, ...POINTERS]);
  for (const line of FALSE_CROSS) sky.join(line);
  sky.join(TRIANGLE, [[2, 0]]);

  const head = sky.placeOf(CROSS[0]!);
  // The way from head to pole counts 5.5 steps. The first ends near the second star of CROSS, and
  // 4.5 remain, of which four get a number.
  sky.way(head, between(head, centre, 1 / 5.5), centre, 4.5);
  const { pen } = sky;
  const horizon = centre[1] + 0.3;
  // These dashes take the red that way leaves behind; the horizon, drawn after turn, takes its
  // green.
  for (let y = centre[1] + 0.03; y < horizon - 0.02; y += 0.045)
    pen.line([centre[0], y], [centre[0], y + 0.025], 0.003);
  sky.turn(50, 110, 0.24);
  pen.line([0.06, horizon], [1.06, horizon], 0.003);

  pen.type(`## ${words.title}`, [0.06, -0.08], 1);
  pen.type(words.cross, [0.68, 0.08], 0.25);
  pen.type(words.pointers, [0.1, 0.1], 0.3);
  pen.type(words.false, [0.86, 0.4], 0.2);
  pen.type(words.triangle, [0.1, 0.36], 0.25);
  pen.type(words.pole, [centre[0] - 0.25, centre[1]], 0.24);
  pen.type(words.turning, [0.82, 0.54], 0.28);
  pen.type(words.south, [centre[0] - 0.02, horizon + 0.01], 0.1);
  pen.type(words.task, [0.06, horizon + 0.07], 1);
  return sky.file();
}
