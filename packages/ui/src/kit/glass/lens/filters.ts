import { bezelDisplacementMap } from './maps.ts';
import {
  blendFilter,
  blur,
  channelMask,
  displace,
  image,
  inside,
  lensPrimitives,
  matrix,
  merge,
  SOURCE,
  sizedFilter,
  svg,
} from './primitives.ts';
import { blurOf, isDarkScheme, type LensKind, lensToneParams, liteToneMatrix, tintMatrix } from './tone.ts';

interface Entry {
  element: SVGElement;
  /** Its primitives under the present clarity and level. */
  build(): Element[];
}

const MOST_LENSES = 200;

/** The least recently used first. */
const cache = new Map<string, Entry>();
let definitions: SVGElement | undefined;
let isLite = false;

const urlOf = ({ id }: Element) => `url(#${id})`;

function define(filter: SVGElement): SVGElement {
  definitions ??= document.body.appendChild(svg('svg', { class: 'lg-defs', 'aria-hidden': 'true' }, svg('defs')));
  return definitions.firstChild!.appendChild(filter);
}

/** Drops the older half, but none that something on the page still names. */
function evict(): void {
  const styles = [...document.querySelectorAll('[style*="#lg-"]')]
    .map((element) => element.getAttribute('style'))
    .join();
  for (const [key, { element }] of [...cache].slice(0, MOST_LENSES / 2)) {
    if (styles.includes(`#${element.id}`)) continue;
    element.remove();
    cache.delete(key);
  }
}

/** `prepare` does the costly part once, and gives the way to build the filter again. */
export function cachedFilter(
  key: string,
  id: string,
  width: number,
  height: number,
  prepare: () => Entry['build'],
): string {
  let entry = cache.get(key);
  if (!entry) {
    if (cache.size > MOST_LENSES) evict();
    const build = prepare();
    entry = { element: define(sizedFilter(id, width, height, ...build())), build };
  }
  cache.delete(key);
  cache.set(key, entry);
  return urlOf(entry.element);
}

/** One blur and one matrix, which a slow compositor can afford. */
function liteStage(kind: LensKind, dark: boolean, tint?: string): Element[] {
  const params = lensToneParams(kind, dark);
  const stage = [blur(SOURCE, blurOf(params), 'lite'), matrix('lite', tint ?? liteToneMatrix(params.tone), 'glass')];
  for (const primitive of stage) primitive.toggleAttribute('data-lite');
  return stage;
}

/** Equal surfaces share one filter. It bends inwards only, and so needs nothing from around the surface. */
export function lensFilterUrl(
  kind: LensKind,
  width: number,
  height: number,
  radius: number,
  bend = 1,
  spec = '',
  dark = isDarkScheme(),
): string {
  const key = `${kind}${dark ? 'd' : 'l'}${width}x${height}r${radius}g${bend}${spec.replaceAll(' ', '_')}`;
  return cachedFilter(key, `lg-${cache.size}-${key}`, width, height, () => {
    const tint = spec ? tintMatrix(spec, dark) : undefined;
    let map: ReturnType<typeof bezelDisplacementMap>;
    return () => {
      if (isLite) return liteStage(kind, dark, tint);
      map ??= bezelDisplacementMap(width, height, radius);
      return lensPrimitives(lensToneParams(kind, dark), map, width, height, bend, tint);
    };
  });
}

/** A clear capsule, which magnifies what lies under its rim. */
export function knobLensFilter(kind: string, width: number, height: number): string {
  const key = `${kind}${width}x${height}`;
  return cachedFilter(key, `lg-knob-${key}`, width, height, () => {
    const { url, scale } = bezelDisplacementMap(width, height, Math.min(width, height) / 2);
    return () => [
      image(url, width, height, 'map'),
      displace(SOURCE, scale),
      matrix('bent', '.9 0 0 0 .1  0 .9 0 0 .1  0 0 .9 0 .1  0 0 0 1 0', 'face'),
      matrix(
        'face',
        '1.1202 -.1894 -.019 0 .1471  -.0563 .9871 -.0191 0 .1471  -.0563 -.1893 1.1574 0 .1471  0 0 0 1 0',
        'lit',
      ),
      channelMask('map', 2, 'mask'),
      inside('lit', 'mask', 'rim'),
      merge('glass', 'face', 'rim'),
    ];
  });
}

/** Builds every filter again in its place, so that no surface has to be told. */
export function retoneLenses(): void {
  for (const { element, build } of cache.values()) element.replaceChildren(...build());
}

export function setLiteState(on: boolean): void {
  isLite = on;
  retoneLenses();
}

/** Those that the stylesheet names. */
export function installNamedFilters(): void {
  define(blendFilter('lg-edge-l', 0.7, 0.3, 0.92));
  define(blendFilter('lg-edge-d', 0.3, 0.7, 0.92));
  // The strip is 96 px wide. Its right half lies over the content, whose colours it carries to the left.
  const carried = [svg('feOffset', { in: SOURCE, dx: -48, result: 'near' }), blur('near', 18, 'soft')];
  const faint = matrix('soft', '1.8 -.7 -.1 0 0  -.2 1.3 -.1 0 0  -.2 -.7 1.9 0 0  0 0 0 .22 0', 'faint');
  define(svg(
    'filter',
    { id: 'lg-bleed', x: 0, y: 0, width: 1, height: 1, 'color-interpolation-filters': 'sRGB' },
    ...carried,
    faint,
  ));
}

export function dropFilters(): void {
  definitions?.remove();
  definitions = undefined;
  isLite = false;
  cache.clear();
}

let copies = 0;

/** A copy of a lens that can be weakened smoothly to nothing. */
export function scalableFilterCopy(value: string) {
  const original = document.getElementById(/#([^"')]+)/.exec(value)?.[1] ?? '');
  if (!original) return undefined;
  const copy = Object.assign(original.cloneNode(true) as Element, { id: `${original.id}-t${++copies}` });
  original.after(copy);
  const scaled = [...copy.children].flatMap((primitive) =>
    ['stdDeviation', 'scale'].flatMap((name) =>
      primitive.hasAttribute(name) ? { primitive, name, full: Number(primitive.getAttribute(name)) } : [],
    ),
  );
  return {
    value: urlOf(copy),
    set(strength: number): void {
      for (const { primitive, name, full } of scaled) primitive.setAttribute(name, (full * strength).toFixed(2));
    },
    drop: (): void => copy.remove(),
  };
}
