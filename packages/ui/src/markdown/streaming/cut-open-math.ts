/**
 * Walks a growing text line by line and remembers at most one open formula with its offset. Fenced
 * and indented code is passed over, because formula signs in it mean nothing. What is still open
 * after the last line marks where the text is cut.
 */
const listItem = /^[ \t]*(?:[-*+]|\d{1,9}[.)])(?:[ \t]|$)/;
const fence = /^[\s>]*(`{3,}(?=[^`]*$)|~{3,})(.*)$/;
/**
 * Order matters: a code span is taken whole before the signs inside it are seen, and the last
 * choice swallows escapes such as `\$`, whose dollar then can't begin a `$$`.
 */
const delimiters = /`[^`\n]+`|\$\$|\\[[\]()]|\\[\s\S]/g;
const closers: Record<string, string> = { $$: '$$', '\\[': '\\]', '\\(': '\\)' };

/** Whether this line closes a fence that was opened with `run`. */
export const closesFence = (line: string, run: string): boolean => {
  const match = fence.exec(line);
  return match !== null && match[1]?.[0] === run[0] && (match[1]?.length ?? 0) >= run.length && !match[2]?.trim();
};

export const openedFence = (line: string): string | undefined => fence.exec(line)?.[1];

/** The text up to a formula that is still open at its end, which would swallow all that follows. */
export function cutOpenMath(text: string): string {
  if (!/\$\$|\\[[(]/.test(text)) return text;
  let open: { sign: string; at: number } | undefined;
  let fenced: string | undefined;
  let inList = false;
  let afterBlank = true;
  let start = 0;
  for (const line of text.split('\n')) {
    const at = start;
    start += line.length + 1;
    if (!open && fenced) {
      if (closesFence(line, fenced)) fenced = undefined;
      continue;
    }
    if (!open) fenced = openedFence(line);
    const blank = line.trim() === '';
    if (!blank && (/^\S/.test(line) || listItem.test(line))) inList = listItem.test(line);
    // Indented code. `afterBlank` stays true here, so the indented lines that follow are skipped
    // too.
    if (!blank && !open && afterBlank && !inList && /^(?: {4}|\t)/.test(line)) continue;
    afterBlank = blank;
    if (blank || fenced) continue;
    for (const { 0: sign, index } of line.matchAll(delimiters)) {
      if (open) {
        if (sign === closers[open.sign]) open = undefined;
      } else if (Object.hasOwn(closers, sign)) open = { sign, at: at + index };
    }
  }
  // `Sum $$x+1` opens at 4 and gives `Sum`, without the blank before the formula.
  return open ? text.slice(0, open.at).replace(/[ \t]+$/, '') : text;
}
