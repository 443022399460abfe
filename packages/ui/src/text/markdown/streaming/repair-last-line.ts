import { findFormulas } from '../formulas.ts';

const marks = /\*+|~~|==|__/g;
/** A line without these is whole at any time. */
const markSign = /[*_~=`$[<\\]/;
const wordJoiner = '\u2060';
/** More marks than this are no emphasis but a pattern of signs. */
const mostOpen = 8;

/** The line with code, formulas and escaped signs replaced by letters, so that only real marks are left. */
function withoutLiterals(line: string): string {
  let masked = line.replace(/`[^`]*`|\\[\s\S]/g, (part) => 'x'.repeat(part.length));
  for (const { from, to } of findFormulas(line)) {
    masked = masked.slice(0, from) + 'x'.repeat(to - from) + masked.slice(to);
  }
  return masked;
}

function finishCode(line: string): string {
  if ((line.split('`').length - 1) % 2 === 0) return line;
  return line.trimEnd().endsWith('`') ? line.trimEnd().slice(0, -1).trimEnd() : `${line}\``;
}

/** Where a formula has begun; a dollar sign before a digit or a blank is a price. */
function openFormula(plain: string): number | undefined {
  const signs = [...plain.matchAll(/(?<!\$)\$(?![$\s\d])/g)];
  return signs.length % 2 === 1 ? signs.at(-1)?.index : undefined;
}

/** Closes the marks that are open at the end of the line and cuts one that has only just begun. */
function finishMarks(line: string, plain: string): string {
  const open: string[] = [];
  let dangling = -1;
  for (const { 0: run, index } of plain.matchAll(marks)) {
    if (run[0] === '*' && run.length > 3) continue;
    const before = plain.charAt(index - 1);
    const after = plain.charAt(index + run.length);
    const word = (char: string): boolean => run === '__' && /[\p{L}\p{N}]/u.test(char);
    const opens = /\S/.test(after) && !word(before);
    const closes = /\S/.test(before) && !word(after);
    const signs = run === '***' ? ['**', '*'] : [run];
    if (closes && signs.every((sign) => open.includes(sign))) {
      for (const sign of signs) open.splice(open.lastIndexOf(sign), 1);
    } else if (opens) open.push(...signs);
    else if (!plain.slice(index + run.length).trim()) dangling = index;
  }
  // Half of a closing mark: `~~gone~`.
  const half = /([~=_])\s*$/.exec(plain);
  if (half && dangling < 0 && open.includes(`${half[1]}${half[1]}`)) dangling = half.index;
  const kept = dangling < 0 ? line : line.slice(0, dangling).trimEnd();
  if (open.length === 0 || open.length > mostOpen) return kept;
  const closing = open
    .reverse()
    .map((sign, at) => (at > 0 && sign === '**' && open[at - 1] === '*' ? wordJoiner : '') + sign);
  return kept.trimEnd() + closing.join('');
}

/** Shows the words of a link that is half written, and nothing of a picture, a tag or an escape. */
const finishLinks = (line: string): string =>
  line
    .replace(/!\[[^\]\n]*(?:\](?:\([^)\n]*)?)?$/, '')
    .replace(/\[([^\]\n]*)\]\([^)\s]*$/, '$1')
    .replace(/\[\[?([^[\]\n]*)$/, '$1')
    .replace(/<\/?[a-z]{0,10}$/i, '')
    .replace(/(?<!\\)((?:\\\\)*)\\$/, '$1');

/** The last line of a text that is still being written, without half-written marks. */
export function repairLastLine(line: string): string {
  if (!markSign.test(line)) return line;
  const coded = finishCode(/[[<\\]/.test(line) ? finishLinks(line) : line);
  const plain = withoutLiterals(coded);
  const open = openFormula(plain);
  if (open === undefined) return finishMarks(coded, plain);
  const before = coded.slice(0, open).trimEnd();
  return finishMarks(before, withoutLiterals(before));
}
