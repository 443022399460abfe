/*
 * Keeps the chosen font of each script and the text size together in one preference, with a setter
 * for either half that carries the other over unchanged.
 */
import { isRecord } from '@lumivane/core/formats';
import { preference } from '../../kit/preferences/index.ts';
import { choiceOf, SCRIPTS, type Script } from './catalogue.ts';

/** The id of the chosen font for each script. */
export type FontSelection = Record<Script, string>;

/** Of the text on cards, in pixels. */
export const CARD_SIZE = { min: 10, usual: 13, max: 26 };

/**
 * Accepts anything, even null, and gives complete settings: a size of 40 becomes 26, and one that
 * isn't a number becomes 13.
 */
function settingsFrom(stored: unknown): { selection: FontSelection; size: number } {
  const { selection, size } = isRecord(stored) ? stored : { selection: undefined, size: undefined };
  // Going through SCRIPTS drops unknown scripts and fills in absent ones. An id that no choice
  // has, or `false` for want of a selection, gives the script's first choice.
  const chosen = SCRIPTS.map((script) => [script, choiceOf(script, isRecord(selection) && selection[script]).id]);
  return {
    selection: Object.fromEntries(chosen),
    size: typeof size === 'number' ? Math.min(CARD_SIZE.max, Math.max(CARD_SIZE.min, size)) : CARD_SIZE.usual,
  };
}

export const cardFonts = preference('card-fonts', settingsFrom(null), settingsFrom);

export const setCardSize = (size: number): void => cardFonts.set({ ...cardFonts.get(), size });

export function chooseFont(script: Script, id: string): void {
  const { selection, size } = cardFonts.get();
  cardFonts.set({ selection: { ...selection, [script]: id }, size });
}
