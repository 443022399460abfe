/*
 * Makes cover pictures from a drawing style, a palette and a seed. The picker gets one for each
 * allowed pair, while `defaultCover` lets the hash of a name decide both pair and seed, and keeps
 * the address so that a name is drawn once.
 */
import { tx } from '@lumivane/core/i18n';
import { DRAWINGS, type StyleId } from './drawings.ts';
import { coverSvg, svgUrl } from './frame.ts';
import { PALETTES, type PaletteId } from './palettes.ts';
import { hashText, seeded } from './seeded.ts';

/** A cover that can be chosen for a set. */
export interface CoverDesign {
  id: string;
  /** Names for people. */
  style: string;
  palette: string;
  svg: string;
  url: string;
}

/**
 * The names are functions so that `tx` runs when the picker asks, not when the module loads.
 */
const styles: Record<StyleId, { name: () => string; palettes: PaletteId[] }> = {
  hills: { name: () => tx('远山'), palettes: ['dawn', 'mist', 'moss'] },
  water: { name: () => tx('水面'), palettes: ['sea', 'plum', 'clay'] },
  dunes: { name: () => tx('沙丘'), palettes: ['clay', 'dawn'] },
  night: { name: () => tx('夜空'), palettes: ['ink', 'plum'] },
  forest: { name: () => tx('林间'), palettes: ['moss', 'mist', 'ink'] },
  stems: { name: () => tx('草木'), palettes: ['mist', 'clay', 'sea'] },
};

/**
 * Sixteen pairs in the order above. Adding or moving one changes which cover a name gets: a hash
 * of 35 picks index 3, water in `sea`.
 */
const pairs = Object.entries(styles).flatMap(([style, { palettes }]) =>
  palettes.map((palette) => ({ style: style as StyleId, palette })),
);

const draw = (style: StyleId, palette: PaletteId, seed: number): string =>
  coverSvg(PALETTES[palette], DRAWINGS[style](PALETTES[palette], seeded(seed)));

/** The covers on offer in the picker. */
export const coverDesigns = (): CoverDesign[] =>
  pairs.map(({ style, palette }, at) => {
    // Seeds follow the position: 1000, 1017, 1034 and so on.
    const svg = draw(style, palette, 1000 + at * 17);
    const names = { style: styles[style].name(), palette: PALETTES[palette].name() };
    return { id: `${style}-${palette}`, ...names, svg, url: svgUrl(svg) };
  });

const known = new Map<string, string>();

/** The address of the cover that a set has by its name. */
export function defaultCover(name: string): string {
  let url = known.get(name);
  if (!url) {
    const seed = hashText(name);
    const { style, palette } = pairs[seed % pairs.length] as (typeof pairs)[number];
    url = svgUrl(draw(style, palette, seed));
    known.set(name, url);
  }
  return url;
}
