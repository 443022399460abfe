/*
 * Finds the stretches of a markdown text that are code. Blocks come from blockCode, and the gaps
 * before, between and behind them are scanned for code spans and raw markup, which go into the
 * same list as the scan moves forward.
 */
import { blockCode, type TextRange } from './block-code.ts';

/** Markup whose content is no markdown. */
const rawElement = /<(svg|pre|code|script|style|textarea|math)\b|<!--/iy;
/**
 * An escaped character is taken as a pair, so an escaped backtick or angle bracket opens nothing.
 */
const mark = /\\[\s\S]|`+|</g;

/** Code spans and raw markup of the paragraphs between two code blocks. */
function rangesBetween(text: string, start: number, end: number, ranges: TextRange[]): void {
  mark.lastIndex = start;
  let paragraphEnd = start;
  // Run lengths found to have no partner in this paragraph, so that further runs of that length
  // skip the search.
  const unclosed = new Set<number>();
  // Kept for the whole gap: if no end follows here, none follows a later opening either.
  const unclosedTags = new Set<string>();
  for (let match = mark.exec(text); match && match.index < end; match = mark.exec(text)) {
    const [sign] = match;
    const from = match.index;
    if (sign === '<') {
      // The sticky pattern matches at this very position or not at all.
      rawElement.lastIndex = from;
      const raw = rawElement.exec(text);
      const tag = raw?.[0].toLowerCase();
      if (!tag || unclosedTags.has(tag)) continue;
      const closing = raw?.[1] ? new RegExp(`</${raw[1]}\\s*>`, 'gi') : /-->/g;
      closing.lastIndex = from;
      if (!closing.test(text) || closing.lastIndex > end) {
        unclosedTags.add(tag);
        continue;
      }
      ranges.push({ from, to: closing.lastIndex });
      mark.lastIndex = closing.lastIndex;
    } else if (sign[0] === '`') {
      if (from >= paragraphEnd) {
        // A line with nothing but blanks and quote signs also ends a paragraph, and no code span
        // reaches across it.
        const blank = /\n[ \t>]*\n/g;
        blank.lastIndex = from;
        paragraphEnd = Math.min(blank.exec(text)?.index ?? end, end);
        unclosed.clear();
      }
      if (unclosed.has(sign.length)) continue;
      const closing = /`+/g;
      closing.lastIndex = mark.lastIndex;
      let close = closing.exec(text);
      // Runs of another length belong to the content: in "`` a ` b ``" the single backtick at 5 is
      // passed over, and the range goes from 0 to 11.
      while (close && close.index < paragraphEnd && close[0].length !== sign.length) close = closing.exec(text);
      if (!close || close.index >= paragraphEnd) {
        unclosed.add(sign.length);
        continue;
      }
      ranges.push({ from, to: closing.lastIndex });
      mark.lastIndex = closing.lastIndex;
    }
  }
}

/** The parts of a markdown text that are code: blocks, spans, raw markup and comments. In order. */
export function codeRanges(text: string): TextRange[] {
  const ranges: TextRange[] = [];
  let from = 0;
  for (const block of blockCode(text)) {
    rangesBetween(text, from, block.from, ranges);
    ranges.push(block);
    from = block.to;
  }
  if (/[`<]/.test(text)) rangesBetween(text, from, text.length, ranges);
  return ranges;
}
