import { wrapMathRuns } from '@lumivane/core/math';
import { escapeMarkdown, fencedCode } from '../../../text/markdown/index.ts';
import { hyphenBetween } from '../analysis/line-end-hyphen.ts';
import type { SelectedLine, SelectedPiece } from './selected-lines.ts';

const cjk = '\\p{Script=Han}\\p{Script=Hiragana}\\p{Script=Katakana}\\u3000-\\u303f\\uff00-\\uffef';
/** Quotation marks, dashes and dots that Chinese shares with other scripts. */
const shared = '\\u2010-\\u203b';
const LINES_OF_CJK = new RegExp(`(?<=[${cjk}])\\s+(?=[${cjk}${shared}])|(?<=[${shared}])\\s+(?=[${cjk}])`, 'gu');

/** Web addresses are broken at hyphens of their own. */
const BROKEN_ADDRESS = /(?<=(?:\/\/|www\.|doi:)\S*[-\u2010])\s*\n\s*(?=[\p{L}\p{N}])/giu;

/**
 * The text of lines as one running text: hyphenated words and Chinese sentences are whole again. What stands `nearby` may
 * tell which hyphens are the words' own.
 */
export const cleanSelectedText = (text: string, nearby = text): string =>
  text
    .replace(/[\u0000-\u0008\u000e-\u001f\u00ad\ufffe\uffff]/g, '')
    .replace(BROKEN_ADDRESS, '')
    .replace(/(?<=\p{Ll})[-\u2010]\s*\n\s*(?=\p{Ll})/gu, (seam, at: number, whole: string) =>
      hyphenBetween(whole.slice(0, at), whole.slice(at + seam.length), nearby),
    )
    .replace(LINES_OF_CJK, '')
    .replace(/\s+/g, ' ')
    .trim();

type Words = Pick<SelectedPiece, 'text' | 'x' | 'advance' | 'script'>;
type Line = Pick<SelectedLine, 'isCut' | 'isCode'> & { pieces: Words[] };

/** The words of lines, each line on its own. */
export const plainText = (lines: readonly Line[]): string =>
  lines.map(({ pieces }) => pieces.map(({ text }) => text).join('')).join('\n');

/** These enclose what is set lower or higher, until it is known whether that is part of a formula. */
const SCRIPTS = { sub: '\ufde0', sup: '\ufde1' };
const SCRIPT_END = '\ufde2';
const MARKS = /[\ufde0-\ufde2]/g;
const BETWEEN_SAME = /(?<=([\ufde0\ufde1])[^\ufde0-\ufde2]*)\ufde2\s*\1/g;
/** TeX takes no third one on the same letter. */
const SCRIPT = '[\ufde0\ufde1][^\ufde0-\ufde2]+\ufde2';
const WHOLE = new RegExp(`^(?:[^\ufde0-\ufde2]|${SCRIPT}(?:\\s*${SCRIPT})?(?!\\s*[\ufde0\ufde1]))*$`);

const textWithScripts = (lines: readonly Line[]): string =>
  lines
    .map(({ pieces }) =>
      pieces
        .map(({ text, script }) => (script && text.trim() ? SCRIPTS[script] + text.trim() + SCRIPT_END : text))
        .join('')
        .replace(BETWEEN_SAME, ''),
    )
    .join('\n');

const texScripts = (formula: string): string =>
  WHOLE.test(formula)
    ? formula.replaceAll(SCRIPTS.sub, '_{').replaceAll(SCRIPTS.sup, '^{').replaceAll(SCRIPT_END, '}')
    : formula.replace(MARKS, '');

/** Typesetters print these in place of the quotation marks that programs know. */
const asTyped = (code: string): string => code.replace(/\u2019/g, "'").replace(/[\u201c\u201d]/g, '"');

const FARTHEST = 400;

/** Lines of code with their characters in the columns where they stand on the page. */
function codeOf(lines: readonly Line[]): string {
  const written = lines.map(({ pieces, isCut }) => ({ isCut, words: pieces.filter(({ text }) => text.trim()) }));
  const startOf = ({ words }: { words: Words[] }) => words[0]?.x ?? Infinity;
  const left = Math.min(...written.filter(({ isCut }) => !isCut).map(startOf));
  const rows = written.map((line) => {
    const from = line.isCut ? startOf(line) : left;
    return line.words.reduce((row, { text, x, advance }) => {
      const column = Math.min(FARTHEST, Math.round((x - from) / advance));
      return row.padEnd(column) + text;
    }, '');
  });
  return asTyped(rows.join('\n').replace(/[\u0000-\u0008\u000b-\u001f]/g, '')).trimEnd();
}

/** What means something else in a formula than on the page; it is hidden while the formulas are looked for. */
const TEX_SIGNS = '\\$`{}%#&~';
const HIDDEN_SIGNS = /[\ufdd0-\ufdef]/g;
const signOf = (hidden: string): string => TEX_SIGNS[hidden.charCodeAt(0) - 0xfdd0]!;
const TEX_OF: Record<string, string> = { '\\': '\\backslash ', '`': "'", '~': '\\sim ' };

/** Running text as markdown, with the formulas that the document writes in Unicode signs between dollar signs. */
export const runningMarkdown = (text: string): string =>
  wrapMathRuns(text.replace(/[\\$`{}%#&~]/g, (sign) => String.fromCharCode(0xfdd0 + TEX_SIGNS.indexOf(sign))))
    .split(/(\$[^$]*\$)/)
    .map((part, index) =>
      index % 2
        ? texScripts(part).replace(HIDDEN_SIGNS, (hidden) => TEX_OF[signOf(hidden)] ?? `\\${signOf(hidden)}`)
        : escapeMarkdown(part.replace(MARKS, '').replace(HIDDEN_SIGNS, signOf)),
    )
    .join('');

/** The markdown of selected lines: code keeps its lines, all else becomes running text. */
export function selectedMarkdown(lines: readonly Line[], nearby = plainText(lines)): string {
  if (lines.length < 2) return runningMarkdown(cleanSelectedText(textWithScripts(lines), nearby));
  const blocks: Line[][] = [];
  for (const line of lines) {
    const open = blocks.at(-1);
    if (open?.[0]?.isCode === line.isCode) open.push(line);
    else blocks.push([line]);
  }
  return blocks
    .map((block) =>
      block[0]!.isCode ? fencedCode(codeOf(block)) : runningMarkdown(cleanSelectedText(textWithScripts(block), nearby)),
    )
    .filter(Boolean)
    .join('\n\n');
}
