// A drop that swells out of an edge, hangs on a neck and comes loose, in a fixed number of steps.
import { clamp, mix } from '../motion/index.ts';
import { cachedFilter } from './filters.ts';
import { displacementMap, type Outline, picture } from './maps.ts';
import { channelMask, image, inside, lensPrimitives, matrix, merge } from './primitives.ts';
import { lensToneParams, mixLists, mixTones, type ToneParams } from './tone.ts';

/** `edge` is the height at which it leaves the composer. */
export const DROP = { width: 132, height: 126, edge: 100, radius: 18 };
export const DROP_STEPS = 20;
/** The share of the steps that keep the composer's look. */
const DOCK_SHARE = 0.35;
const NECK = 16;
/** So far from the edge nothing is left of the neck. */
const LOOSE = NECK + 2;

/** Where its centre is. */
export const dropletY = (step: number): number =>
  mix(DROP.edge + DROP.radius, DROP.edge - DROP.radius - LOOSE, step / (DROP_STEPS - 1));

function outlineAt(step: number): Outline {
  const centre = dropletY(step);
  return (x, y) => {
    const [drop, dock] = [Math.hypot(x - DROP.width / 2, y - centre) - DROP.radius, DROP.edge - y];
    return Math.min(drop, dock) - (Math.max(0, NECK - Math.abs(drop - dock)) ** 2 / NECK) * 0.25;
  };
}

function paramsAt(step: number, dark: boolean): ToneParams {
  const [dock, pill] = [lensToneParams('dock', dark), lensToneParams('pill', dark)];
  const share = clamp((step / (DROP_STEPS - 1) - DOCK_SHARE) / (1 - DOCK_SHARE));
  const eased = share * share * (3 - 2 * share);
  const [N, sharp, fill] = mixLists([dock.N, dock.sharp, dock.fill], [pill.N, pill.sharp, pill.fill], eased) as [
    number,
    number,
    number,
  ];
  return { ...pill, N, sharp, fill, tone: mixTones(dock.tone, pill.tone, eased) };
}

export function dropletFilter(step: number, dark: boolean): string {
  const { width, height, edge, radius } = DROP;
  const key = `drop-${step}${dark ? 'd' : 'l'}`;
  return cachedFilter(key, `lg-${key}`, width, height, () => {
    const dist = outlineAt(step);
    const map = displacementMap(width, height, dist, radius * 0.68, radius * 0.7, 1);
    // Red is the glass and green its outline, as far as they stand out from the edge.
    const shade = picture(width, height, 2, '#000', (x, y) => {
      const away = dist(x, y);
      if (away > 2 || y > edge) return Math.max(0, away - 2);
      const standsOut = clamp((edge - y - away) * 4);
      return [clamp(0.5 - away), 0.14 * clamp(1.5 - Math.abs(away - 0.4))].map((part) => 255 * part * standsOut);
    });
    return () => [
      ...lensPrimitives(paramsAt(step, dark), map, width, height, 1),
      image(shade, width, height, 'shade'),
      channelMask('shade', 0, 'cover'),
      inside('glass', 'cover', 'cut'),
      matrix('shade', `${'0 '.repeat(16)}${dark ? 2 : 1} 0 0 0`, 'line'),
      merge('drop', 'line', 'cut'),
    ];
  });
}
