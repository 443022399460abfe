import { getLang } from '@lumivane/core/i18n';
import type { ReactNode } from 'react';

/**
 * Control and format characters (direction marks among them), what draws nothing, and what only looks like a blank. Emoji
 * are matched whole, since some are held together by such characters.
 */
const HIDDEN = /\p{RGI_Emoji}|(?<hidden>(?![\t\n ])[\p{Cc}\p{Cf}\p{Z}\p{Default_Ignorable_Code_Point}\u2800])/gv;
/** Past this many marks in one text they stand as plain text, which costs no element each. */
const MOST_MARKED = 200;

const codeOf = (character: string): string =>
  `⟨U+${character.codePointAt(0)!.toString(16).toUpperCase().padStart(4, '0')}⟩`;

/** French prose has no-break blanks before its signs and within numbers, where they hide nothing. */
const isOrdinary = (character: string, prose: boolean): boolean =>
  prose && getLang() === 'fr' && /[\u00a0\u202f]/.test(character);

/** A text with its invisible characters written out by their codes. Prose is what is only read, never run. */
export const spellOutHidden = (text: string, prose = false): string =>
  text.replace(HIDDEN, (found, hidden) => (hidden && !isOrdinary(hidden, prose) ? codeOf(hidden) : found));

/** Shows a text so that what is read is what is there: nothing in it can hide or turn round another part. */
export function ExactText({ text, prose = false }: { text: string; prose?: boolean }) {
  const pieces: ReactNode[] = [];
  let from = 0;
  for (const { groups, index } of text.matchAll(HIDDEN)) {
    const character = groups?.hidden;
    if (!character || isOrdinary(character, prose)) continue;
    if (pieces.length >= 2 * MOST_MARKED) break;
    pieces.push(
      text.slice(from, index),
      <span key={index} className="hidden-char">
        {codeOf(character)}
      </span>,
    );
    from = index + character.length;
  }
  return [...pieces, spellOutHidden(text.slice(from), prose)];
}
