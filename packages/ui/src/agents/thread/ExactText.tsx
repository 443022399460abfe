import { getLang } from '@lumivane/core/i18n';
import { Fragment, type ReactNode } from 'react';

/**
 * Control and format characters (direction marks among them), what draws nothing, and what only looks like a blank. Emoji
 * are matched whole, since some are held together by such characters.
 */
const HIDDEN = /\p{RGI_Emoji}|(?<hidden>(?![\t\n ])[\p{Cc}\p{Cf}\p{Z}\p{Default_Ignorable_Code_Point}\u2800])/gv;
/** Past this many marks in one text they stand as plain text, which costs no element each. */
const MOST_MARKED = 200;

const codeOf = (character: string): string =>
  `⟨U+${character.codePointAt(0)!.toString(16).toUpperCase().padStart(4, '0')}⟩`;

/**
 * French prose has no-break blanks before its signs and within numbers, and Persian parts letters of its words by a
 * sign. They hide nothing there.
 */
const isOrdinary = (character: string, prose: boolean, before = ''): boolean =>
  prose &&
  ((getLang() === 'fr' && /[\u00a0\u202f]/.test(character)) ||
    (character === '\u200c' && /\p{Script=Arabic}$/u.test(before)));

/** A text with its invisible characters written out by their codes. Prose is what is only read, never run. */
export const spellOutHidden = (text: string, prose = false): string =>
  text.replace(HIDDEN, (found, hidden, at: number) =>
    hidden && !isOrdinary(hidden, prose, text[at - 1]) ? codeOf(hidden) : found,
  );

/** Shows a text so that what is read is what is there: nothing in it can hide or turn round another part. */
export function ExactText({ text, prose = false }: { text: string; prose?: boolean }) {
  const pieces: ReactNode[] = [];
  let from = 0;
  for (const { groups, index } of text.matchAll(HIDDEN)) {
    const character = groups?.hidden;
    if (!character || isOrdinary(character, prose, text[index - 1])) continue;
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

const LETTER = '[\\p{Script=Arabic}\\p{Script=Hebrew}\\p{Script=Syriac}\\p{Script=Thaana}]';
const WORD = `${LETTER}(?:${LETTER}|\\p{M}|["'](?=${LETTER}))*`;
const SIGN = '[\\p{Nd},.:;!?()"\'–،؛؟-]';
/** Words that are read from the right, with what stands between them in a sentence, but in no path and no program. */
const PHRASE = new RegExp(`(${WORD}(?:${SIGN}{0,9} (?:${SIGN}| ){0,9}${WORD})*)`, 'u');

/**
 * The same for what is run or written as it is. All of it stands in its order from left to right, and only the words of
 * a phrase in Arabic or Hebrew run to the left: they can be read, and change places with nothing around them.
 */
export function ExactCode({ text }: { text: string }) {
  return text.split(PHRASE).map((part, index) =>
    index % 2 ? (
      <bdi key={index} dir="rtl">
        <ExactText text={part} />
      </bdi>
    ) : (
      <Fragment key={index}>{part && <ExactText text={part} />}</Fragment>
    ),
  );
}
