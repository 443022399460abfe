/**
 * Finds the code blocks of a markdown text in one pass over its lines, as offsets in which `to` is
 * exclusive. An open fence takes every line until a matching run, the end of its quote or the end
 * of the text. Outside fences, a blank line and the list state decide whether indentation means
 * code.
 */
export interface TextRange {
  from: number;
  to: number;
}

/** What may stand before a block: quote signs, list markers and blanks. */
const opening = /^((?:[ \t]*(?:>|[-*+][ \t]|\d{1,9}[.)][ \t]))*[ \t]*)(`{3,}(?=[^`]*$)|~{3,})/;
const closing = /^[ \t>]*(`{3,}|~{3,})[ \t]*$/;
const listItem = /^[ \t]*(?:[-*+]|\d{1,9}[.)])(?:[ \t]|$)/;

/**
 * Counts the quote signs before the text: `> > a` gives 2.
 */
const quoteDepth = (line: string): number => (/^[ \t>]*/.exec(line)?.[0].split('>').length ?? 1) - 1;

interface Fence {
  run: string;
  from: number;
  depth: number;
}

/** The fenced and indented code blocks of a markdown text, in order. */
export function blockCode(text: string): TextRange[] {
  const found: TextRange[] = [];
  if (!/```|~~~|(?:^|\n)(?: {4}|\t)/.test(text)) return found;
  let fence: Fence | undefined;
  let inList = false;
  let afterBlank = true;
  let start = 0;
  while (start < text.length) {
    const feed = text.indexOf('\n', start);
    const next = feed < 0 ? text.length : feed + 1;
    const line = text.slice(start, feed < 0 ? text.length : feed);
    // A fence ends with its quote; this line is then read as an ordinary one.
    if (fence && quoteDepth(line) < fence.depth) {
      found.push({ from: fence.from, to: start });
      fence = undefined;
    }
    if (fence) {
      const run = closing.exec(line)?.[1];
      // A closing run has the same sign and at least the same length, so three backticks don't
      // close four.
      if (run && run[0] === fence.run[0] && run.length >= fence.run.length) {
        found.push({ from: fence.from, to: next });
        fence = undefined;
        afterBlank = false;
      }
    } else if (line.trim() === '') {
      afterBlank = true;
    } else if (afterBlank && !inList && /^(?: {4}|\t)/.test(line)) {
      // `afterBlank` stays true here, so the next indented line is code too, as a range of its
      // own.
      found.push({ from: start, to: next });
    } else {
      afterBlank = false;
      if (/^\S/.test(line) || listItem.test(line)) inList = listItem.test(line);
      const match = /[`~]{3}/.test(line) ? opening.exec(line) : null;
      if (match) fence = { run: match[2] as string, from: start, depth: quoteDepth(match[1] as string) };
    }
    start = next;
  }
  if (fence) found.push({ from: fence.from, to: text.length });
  return found;
}
