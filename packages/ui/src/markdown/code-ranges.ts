export interface TextRange {
  from: number;
  to: number;
}

/** Quote signs, list markers and blanks that may stand before a fence. */
const fenceLine = /^((?:[ \t]*(?:>|[-*+][ \t]|\d{1,9}[.)][ \t]))*[ \t]*)(`{3,}(?=[^`\n]*$)|~{3,})/;
const closingFence = /^[ \t>]*(`{3,}|~{3,})[ \t]*$/;
/** Markup whose content is no markdown. */
const rawElement = /<(svg|pre|code|script|style|textarea|math)\b|<!--/iy;
const mark = /\\[\s\S]|`+|</g;

const quoteDepth = (prefix: string): number => prefix.split('>').length - 1;

/** Where the fence that opens in `line` ends: behind its closing line, or with the quote it stands in. */
function fenceEnd(text: string, lineEnd: number, prefix: string, run: string): number {
  const depth = quoteDepth(prefix);
  let start = lineEnd + 1;
  while (start <= text.length && lineEnd >= 0) {
    const next = text.indexOf('\n', start);
    const line = text.slice(start, next < 0 ? text.length : next);
    if (depth > 0 && quoteDepth(/^[ \t>]*/.exec(line)?.[0] ?? '') < depth) return start;
    const close = closingFence.exec(line)?.[1];
    if (close && close[0] === run[0] && close.length >= run.length) return next < 0 ? text.length : next + 1;
    if (next < 0) break;
    start = next + 1;
  }
  return text.length;
}

/** Code spans and raw markup of the paragraphs between two fences. */
function rangesBetween(text: string, start: number, end: number, ranges: TextRange[]): void {
  mark.lastIndex = start;
  let paragraphEnd = start;
  const unclosed = new Set<number>();
  const unclosedTags = new Set<string>();
  for (let match = mark.exec(text); match && match.index < end; match = mark.exec(text)) {
    const [sign] = match;
    const from = match.index;
    if (sign === '<') {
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
        const blank = /\n[ \t>]*\n/g;
        blank.lastIndex = from;
        paragraphEnd = Math.min(blank.exec(text)?.index ?? end, end);
        unclosed.clear();
      }
      if (unclosed.has(sign.length)) continue;
      const closing = /`+/g;
      closing.lastIndex = mark.lastIndex;
      let close = closing.exec(text);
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

/** The parts of a markdown text that are code: fenced blocks, code spans, raw markup and comments. In order. */
export function codeRanges(text: string): TextRange[] {
  const ranges: TextRange[] = [];
  if (!/[`<]|~~~/.test(text)) return ranges;
  let open = 0;
  const fences = /^.*?(?:```|~~~).*$/gm;
  for (let match = fences.exec(text); match; match = fences.exec(text)) {
    const fence = fenceLine.exec(match[0]);
    if (!fence) continue;
    const from = match.index;
    const to = fenceEnd(text, text.indexOf('\n', from), fence[1] as string, fence[2] as string);
    rangesBetween(text, open, from, ranges);
    ranges.push({ from, to });
    open = to;
    fences.lastIndex = to;
  }
  rangesBetween(text, open, text.length, ranges);
  return ranges;
}
