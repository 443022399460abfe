import { codeRanges } from './code-ranges.ts';

export interface Formula {
  from: number;
  to: number;
  /** As written, with its delimiters. */
  source: string;
  /** What stands between the delimiters. */
  tex: string;
  display: boolean;
}

const pairs: Record<string, { close: string; display: boolean }> = {
  $$: { close: '$$', display: true },
  '\\[': { close: '\\]', display: true },
  '\\(': { close: '\\)', display: false },
};

const command = /\\[a-z]{2}/i;
const markup = /\*\*|\]\(|https?:/;
/** Emphasis around a word, and signs that are escaped so as not to be one. */
const emphasis = /(?:^|[\s(])[*_]\p{L}{3}|\\[*_]/u;
const prose = /\p{L}{3,}(?:[,;:]\s|[,.;:]?\s+\p{L}{2,})/u;
const word = /\p{L}{3,}|\p{Script=Han}/u;
const operation = /\p{L}|\d\s*[-+*/<>]\s*\d/u;

/**
 * Whether a formula stands between escaped brackets. Converters escape those of plain text too, as in "[p. 95]" or "[12]",
 * but put no blanks within them as models do.
 */
export function isFormula(tex: string, display: boolean): boolean {
  if (markup.test(tex)) return false;
  if (command.test(tex)) return true;
  if (prose.test(tex) || emphasis.test(tex)) return false;
  if (!display) return true;
  if (tex.trim() === tex && !/\s=\s/.test(tex))
    return /[\^_=+]/.test(tex) && !word.test(tex.replace(/\{[^{}]*\}/g, ''));
  return /[\^_=]/.test(tex) || (!word.test(tex) && operation.test(tex));
}

/** Some converters escape every full stop, and with it all brackets of the text. */
const allEscaped = /\p{L}\\\.(?:\s|$)/u;

/** An inline formula after its opening dollar sign: prices and lone signs don't match. */
const inlineRest = /(?![\s$])([^$\n]*?[^\s$\\])\$(?!\d)/y;
const opener = /\\[\s\S]|\$\$?/g;
const quotePrefix = /^(?: {0,3}> ?)+/;

/** Inner lines of a formula inside a quote repeat the quote's signs, which are no part of the TeX. */
function unquote(tex: string, text: string, from: number): string {
  if (!tex.includes('\n')) return tex;
  const depth = quotePrefix.exec(text.slice(text.lastIndexOf('\n', from - 1) + 1, from))?.[0].split('>').length ?? 1;
  return depth === 1 ? tex : tex.replace(new RegExp(`\\n(?: {0,3}> ?){1,${depth - 1}}`, 'g'), '\n');
}

/** Adds the formulas of a part without code; gives the place of the first sign that opens one which never ends. */
function findBetween(
  text: string,
  start: number,
  end: number,
  found: Formula[],
  isEscaped: boolean,
): number | undefined {
  const missing = new Set<string>();
  let open: number | undefined;
  const add = (from: number, inner: number, close: number, to: number, display: boolean): void => {
    const tex = unquote(text.slice(inner, close), text, from);
    found.push({ from, to, source: text.slice(from, to), tex, display });
  };
  opener.lastIndex = start;
  for (let match = opener.exec(text); match && match.index < end; match = opener.exec(text)) {
    const [sign] = match;
    const inner = opener.lastIndex;
    const pair = sign === '$$' || !isEscaped ? pairs[sign] : undefined;
    if (pair && !missing.has(sign)) {
      const close = text.indexOf(pair.close, inner);
      if (close < 0 || close + 2 > end) {
        missing.add(sign);
        open ??= match.index;
      } else {
        const tex = text.slice(inner, close);
        const isText = sign !== '$$' && !isFormula(tex, pair.display);
        if (tex.trim() && !isText) add(match.index, inner, close, close + 2, pair.display);
        opener.lastIndex = isText ? inner : close + 2;
      }
    } else if (sign === '$') {
      inlineRest.lastIndex = inner;
      const rest = inlineRest.exec(text);
      if (rest && inlineRest.lastIndex <= end) {
        add(match.index, inner, inner + (rest[1] as string).length, inlineRest.lastIndex, false);
        opener.lastIndex = inlineRest.lastIndex;
      }
    }
  }
  return open;
}

export interface FoundFormulas {
  formulas: Formula[];
  /** Where a formula begins that is still open at the end of the text. */
  open?: number;
}

/** Every formula of a markdown text in order, and the one that is not finished; code is left alone. */
export function scanFormulas(text: string): FoundFormulas {
  const formulas: Formula[] = [];
  if (!/\$|\\[([]/.test(text)) return { formulas };
  const isEscaped = allEscaped.test(text);
  let from = 0;
  for (const code of codeRanges(text)) {
    findBetween(text, from, code.from, formulas, isEscaped);
    from = code.to;
  }
  return { formulas, open: findBetween(text, from, text.length, formulas, isEscaped) };
}

export const findFormulas = (text: string): Formula[] => scanFormulas(text).formulas;

/** The text with a placeholder in the place of each formula, counted from 0. */
export function cutFormulas(text: string, formulas: readonly Formula[]): string {
  let cut = '';
  let from = 0;
  formulas.forEach((formula, index) => {
    cut += `${text.slice(from, formula.from)}MATHPH${index}X`;
    from = formula.to;
  });
  return cut + text.slice(from);
}

/** The text with each placeholder replaced by what `piece` gives for its index. */
export const fillPlaceholders = (text: string, piece: (index: number) => string | undefined): string =>
  text.replace(/MATHPH(\d+)X/g, (_, index) => piece(Number(index)) ?? '');
