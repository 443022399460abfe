/**
 * Formatting within a line, in the order in which it wins, with the elements that it means. Signs beside a Latin letter or
 * a digit are the text's own, as in "C*-algebra", "x**2" or "a==b".
 */
export const inlineMarks: [signs: RegExp, elements: string[]][] = [
  [/(?<![a-z\d*])\*\*\*(?![\s*])([^\n]*?[^\s*])\*\*\*(?![a-z\d*])/gi, ['b', 'i']],
  [/(?<![a-z\d*])\*\*(?!\s)([^\n]*?\S)\*\*(?![a-z\d*])/gi, ['b']],
  [/(?<![a-z\d~])~~(?![\s~])([^\n]*?[^\s~])~~(?![a-z\d~])/gi, ['del']],
  [/(?<![a-z\d=])==(?![\s=])([^\n]*?[^\s=])==(?![a-z\d=])/gi, ['mark']],
  [/(?:<|&lt;)u(?:>|&gt;)([\s\S]+?)(?:<|&lt;)\/u(?:>|&gt;)/g, ['u']],
  [/(?<![a-z\d*])\*(?![\s*])([^*\n]*?[^\s*])\*(?![a-z\d*])/gi, ['i']],
  [/`([^`]+)`/g, ['code']],
];

const isInWord = (text: string, at: number) => at > 0 && /^[a-z\d]==[a-z\d]$/i.test(text.slice(at - 1, at + 3));

/** Whether the equals signs there compare, as in "a==b and c==d", and highlight nothing. */
export function comparesAt(text: string, at: number): boolean {
  if (!isInWord(text, at)) return false;
  const last = text.lastIndexOf('==', at - 2);
  const next = text.indexOf('==', at + 2);
  const between: string[] = [];
  if (isInWord(text, last)) between.push(text.slice(last + 2, at));
  if (isInWord(text, next)) between.push(text.slice(at + 2, next));
  return between.length > 0 && between.every((words) => /\s/.test(words));
}

const underscores = /(?<![\p{L}\d_])(_{1,3})(?![\s_])([^\n]*?[^\s_])\1(?![\p{L}\d_])/gu;
const formulas = /\$\$([\s\S]+?)\$\$|(?<!\$)\$(?![\s$])([^$\n]*?[^\s$])\$(?!\d)/g;
const blockStart = /^\s*(?:#{1,6}\s+|>\s*)+/;
const ESCAPED = 0xe000;

/** A text whose formatting within lines is gone. */
export function withoutInlineMarks(text: string): string {
  let bare = text.replace(underscores, '$2');
  for (const [signs] of inlineMarks) bare = bare.replace(signs, '$1');
  return bare;
}

/** A title, or how a text begins, in one line without the signs of its formatting. */
export function plainLine(markdown: string): string {
  const text = markdown
    .replace(blockStart, '')
    .replace(/\\([!-/:-@[-`{-~])/g, (_, sign: string) => String.fromCharCode(ESCAPED + sign.charCodeAt(0)))
    .replace(formulas, '$1$2');
  return withoutInlineMarks(text)
    .replace(/[\ue021-\ue07e]/g, (kept) => String.fromCharCode(kept.charCodeAt(0) - ESCAPED))
    .replace(/\s+/g, ' ')
    .trim();
}
