/*
 * Holds the user's stored choices of look, each as a preference with a default and a check that
 * turns down stored values which no longer fit.
 */
import { preference } from '../preferences/index.ts';
import { PALETTES } from './palettes.ts';
import { APPEARANCES, type Appearance, PARTY_REGIONS, type PartyRegion, THEMES } from './themes.ts';

/**
 * Makes a check that returns the matching id, or undefined for anything not in the list, such as
 * the id of a removed theme.
 */
const oneOf =
  <T extends string>(ids: readonly T[]) =>
  (stored: unknown): T | undefined =>
    ids.find((id) => id === stored);

export const themeChoice = preference('theme', 'standard', oneOf(THEMES.map(({ id }) => id)));
/** The chosen variant of each theme. */
export const variantChoices = preference<Record<string, string>>('theme-variants', {}, (stored) =>
  typeof stored === 'object' && stored !== null
    ? Object.fromEntries(Object.entries(stored).filter(([, id]) => typeof id === 'string'))
    : undefined,
);
export const regionChoice = preference<PartyRegion>('party-region', 'north', oneOf(PARTY_REGIONS));
/** The look of the standard theme. */
export const appearanceChoice = preference<Appearance['id']>(
  'appearance',
  'auto',
  oneOf(APPEARANCES.map(({ id }) => id)),
);
/**
 * The first palette is the default, so reordering `PALETTES` changes it.
 */
export const paletteChoice = preference('palette', PALETTES[0]?.id ?? '', oneOf(PALETTES.map(({ id }) => id)));
