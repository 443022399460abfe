/*
 * Builds the SVG filter elements behind the glass, from single primitives up to whole chains. The
 * steps of a chain find each other by their `result` names, so a step has to come after those it
 * reads. In a lens the picture `map` serves twice: red and green bend the toned backdrop, and blue
 * becomes the mask for the rim's light. The elements come back detached, and the caller puts them
 * into a filter.
 */
import type { LensMap } from './maps.ts';
import { blurOf, lineOf, saturationMatrix, type ToneParams } from './tone.ts';

export function svg(tag: string, attributes: Record<string, string | number> = {}, ...children: Element[]): SVGElement {
  const element = document.createElementNS('http://www.w3.org/2000/svg', tag);
  for (const [name, value] of Object.entries(attributes)) element.setAttribute(name, String(value));
  element.append(...children);
  return element;
}

export const SOURCE = 'SourceGraphic';

export const blur = (input: string, stdDeviation: number, result: string) =>
  svg('feGaussianBlur', { in: input, stdDeviation: stdDeviation.toFixed(2), result });
export const matrix = (input: string, values: string, result: string) =>
  svg('feColorMatrix', { in: input, values, result });
/**
 * Only the alpha of `in2` counts here, not its colour, which is why `channelMask` writes
 * brightness into alpha.
 */
export const inside = (input: string, in2: string, result: string) =>
  svg('feComposite', { in: input, in2, operator: 'in', result });
/**
 * Later inputs lie over earlier ones, so the rim has to be named after the body it lights.
 */
export const merge = (result: string, ...inputs: string[]) =>
  svg('feMerge', { result }, ...inputs.map((input) => svg('feMergeNode', { in: input })));
/**
 * Without `none` the picture would keep its proportions. Here it is stretched to the given box,
 * whatever its own pixel size.
 */
export const image = (href: string, width: number, height: number, result: string) =>
  svg('feImage', { href, x: 0, y: 0, width, height, preserveAspectRatio: 'none', result });
/**
 * Reads the fixed name `map` and leaves `bent`, so an image called `map` must stand earlier in the
 * same filter. A channel at half brightness shifts nothing.
 */
export const displace = (input: string, scale: number) =>
  svg('feDisplacementMap', {
    in: input,
    in2: 'map',
    scale: scale.toFixed(2),
    xChannelSelector: 'R',
    yChannelSelector: 'G',
    result: 'bent',
  });

/** White, as opaque as one channel of the picture is bright. */
export const channelMask = (input: string, channel: 0 | 1 | 2, result: string, strength = 1) =>
  matrix(input, `0 0 0 0 1 0 0 0 0 1 0 0 0 0 1 ${[0, 0, 0].with(channel, strength).join(' ')} 0 0`, result);

/** In the element's own pixels. */
export const sizedFilter = (id: string, width: number, height: number, ...primitives: Element[]) =>
  svg(
    'filter',
    {
      id,
      x: 0,
      y: 0,
      width,
      height,
      filterUnits: 'userSpaceOnUse',
      primitiveUnits: 'userSpaceOnUse',
      'color-interpolation-filters': 'sRGB',
    },
    ...primitives,
  );

/**
 * Expects `soft` and leaves `face`. With a `k` of 0.42 and a slope of about 0.21, colour is first
 * doubled, and the curve then brings it back to about 0.42.
 */
function toned({ tone }: ToneParams): Element[] {
  const tableValues = tone.y.map((level) => (level / 255).toFixed(3)).join(' ');
  const curves = [...'RGB'].map((channel) => svg(`feFunc${channel}`, { type: 'table', tableValues }));
  // The curve flattens colour along with brightness.
  const vivid = matrix('soft', saturationMatrix(tone.k / lineOf(tone).slope), 'vivid');
  return [vivid, svg('feComponentTransfer', { in: 'vivid', result: 'face' }, ...curves)];
}

/** Blurs, tones, bends at the rim and lights it. The result is `glass`. */
export function lensPrimitives(
  params: ToneParams,
  map: LensMap,
  width: number,
  height: number,
  bend: number,
  tint?: string,
): Element[] {
  const [gain = 1, lift = 0] = params.rim;
  // One row per colour channel: its own value times `gain`, plus `lift`. With 1.15 and 0.45, a
  // channel at 0.4 becomes 0.91.
  const lit = [0, 1, 2].map((channel) => [0, 0, 0, 0, lift].with(channel, gain).join(' '));
  return [
    image(map.url, width, height, 'map'),
    blur(SOURCE, blurOf(params), 'soft'),
    ...(tint ? [matrix('soft', tint, 'face')] : toned(params)),
    displace('face', map.scale * params.bend * bend),
    matrix('bent', `${lit.join(' ')} 0 0 0 1 0`, 'lit'),
    channelMask('map', 2, 'mask', params.L * params.gloss),
    inside('lit', 'mask', 'rim'),
    merge('glass', 'bent', 'rim'),
  ];
}

/** Content under a bar melts away: a near blur that tends to the lighter or the darker, mixed with a far one. */
export function blendFilter(id: string, k2: number, k3: number, far: number): SVGElement {
  // Gives `k2` of the first input plus `k3` of the second. With 0.7 and 0.3, a lighter 0.8 and a
  // darker 0.4 mix to 0.68.
  const sum = (input: string, in2: string, k2: number, k3: number, result: string) =>
    svg('feComposite', { in: input, in2, operator: 'arithmetic', k2, k3, result });
  // Keeps the colours but sets alpha to 1, since a blur thins out at the edges. The last composite
  // brings back the source's own alpha.
  const opaque = saturationMatrix(1);
  return svg(
    'filter',
    { id, x: 0, y: 0, width: '100%', height: '100%', 'color-interpolation-filters': 'sRGB' },
    ...[blur(SOURCE, 1.5, 'a'), matrix('a', opaque, 'near'), blur(SOURCE, 16, 'b'), matrix('b', opaque, 'far')],
    svg('feBlend', { in: 'near', in2: 'far', mode: 'lighten', result: 'max' }),
    svg('feBlend', { in: 'near', in2: 'far', mode: 'darken', result: 'min' }),
    ...[sum('max', 'min', k2, k3, 'mix'), sum('far', 'mix', far, 1 - far, 'out')],
    svg('feComposite', { in: 'out', in2: 'SourceAlpha', operator: 'in' }),
  );
}
