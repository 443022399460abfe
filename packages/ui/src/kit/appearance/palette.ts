import { COLOR_NAMES } from './card-colors.ts';
import { paletteChoice } from './choices.ts';
import { PALETTES, type Palette } from './palettes.ts';

/** Sent when a palette was applied; canvases then read their colours again. */
export const PALETTE_EVENT = 'kq-palette';

/** Gives the named card colours a palette, remembers it and tells the page. An unknown id gives the first one. */
export function applyPalette(id: string = paletteChoice.get()): void {
  const palette = PALETTES.find((each) => each.id === id) ?? (PALETTES[0] as Palette);
  const { style } = document.documentElement;
  const set = (name: string, value: string | undefined) =>
    value === undefined ? style.removeProperty(name) : style.setProperty(name, value);
  for (const name of COLOR_NAMES) set(`--c-${name}`, palette.colors?.[name]);
  set('--hl-mix', palette.hlMix === undefined ? undefined : `${palette.hlMix}%`);
  paletteChoice.set(palette.id);
  window.dispatchEvent(new Event(PALETTE_EVENT));
}
