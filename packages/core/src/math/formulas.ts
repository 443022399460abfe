/** A closed formula of a markdown text. Positions are offsets into the text. */
export interface Formula {
  /** Where the formula with its delimiters begins and ends. */
  from: number;
  to: number;
  /** Where its TeX begins and ends. */
  innerFrom: number;
  innerTo: number;
  display: boolean;
  opener: '$' | '$$' | '\\(' | '\\[';
}

export interface FormulaScan {
  formulas: Formula[];
  /** Fenced blocks and code spans, in which a dollar sign is just a dollar sign. */
  code: { from: number; to: number }[];
  /** Single dollar signs that delimit nothing: prices, or a formula still being typed. */
  loose: number[];
  /** The start of a display formula whose closing "$$" is missing. */
  unclosedDisplay: number | null;
}

const fenceStart = /(?:^|(?<=\n))[ \t>]*(?:(?:[-*+]|\d{1,9}[.)])[ \t]+)*(`{3,}(?=[^`\n]*(?:\n|$))|~{3,})/y;
const inlineFormula = /\$(?![\s$])(?:\\[^\n]|[^\\$\n])*?(?<![\s\\])\$(?!\d)/y;
const marker = /[`~$\\]/g;

/**
 * Where formulas and code lie in a markdown text. Reading and editing both go by this, so that what is typeset,
 * what is highlighted and where math typing acts are the same places.
 */
export function scanFormulas(text: string): FormulaScan {
  const scan: FormulaScan = { formulas: [], code: [], loose: [], unclosedDisplay: null };
  const missing = new Set<string>();
  const find = (closer: string, from: number) => {
    if (missing.has(closer)) return -1;
    const at = text.indexOf(closer, from);
    if (at < 0) missing.add(closer);
    return at;
  };
  const add = (opener: Formula['opener'], from: number, innerTo: number) => {
    const innerFrom = from + opener.length;
    const to = innerTo + opener.length;
    scan.formulas.push({ from, to, innerFrom, innerTo, display: opener === '$$' || opener === '\\[', opener });
    return to;
  };

  let at = 0;
  while (at < text.length) {
    marker.lastIndex = at;
    const next = marker.exec(text);
    if (!next) break;
    at = next.index;
    const char = text[at]!;

    if (char === '`' || char === '~') {
      const run = runLength(text, at, char);
      const end = fenceEnd(text, at) ?? (char === '`' ? spanEnd(text, at, run) : null);
      if (end !== null) scan.code.push({ from: at, to: end });
      at = end ?? at + run;
    } else if (char === '\\') {
      const after = text[at + 1];
      const closer = after === '[' ? '\\]' : after === '(' ? '\\)' : null;
      const end = closer ? find(closer, at + 2) : -1;
      at = end < 0 ? at + 2 : add(after === '[' ? '\\[' : '\\(', at, end);
    } else if (text[at + 1] === '$') {
      const end = find('$$', at + 2);
      if (end < 0) scan.unclosedDisplay ??= at;
      at = end < 0 ? at + 2 : add('$$', at, end);
    } else {
      inlineFormula.lastIndex = at;
      const found = inlineFormula.exec(text);
      if (!found) scan.loose.push(at);
      at = found ? add('$', at, at + found[0].length - 1) : at + 1;
    }
  }
  return scan;
}

export const findFormulas = (text: string): Formula[] => scanFormulas(text).formulas;

function runLength(text: string, from: number, char: string): number {
  let to = from;
  while (text[to] === char) to++;
  return to - from;
}

/** The end of the fenced block that opens at this position, the text's end when nothing closes it. */
function fenceEnd(text: string, at: number): number | null {
  const lineStart = text.lastIndexOf('\n', at - 1) + 1;
  fenceStart.lastIndex = lineStart;
  const opening = fenceStart.exec(text);
  const run = opening?.[1];
  if (!run || lineStart + opening[0].length - run.length !== at) return null;
  const closing = new RegExp(`\\n[ \\t>]*${run[0]}{${run.length},}[ \\t]*(?=\\r?\\n|$)`, 'g');
  closing.lastIndex = at + run.length;
  const found = closing.exec(text);
  return found ? found.index + found[0].length : text.length;
}

/** The end of the code span that opens with this run of backticks; a span never crosses an empty line. */
function spanEnd(text: string, from: number, run: number): number | null {
  const ticks = /`+|\n[ \t]*\r?\n/g;
  ticks.lastIndex = from + run;
  for (let found = ticks.exec(text); found && found[0][0] === '`'; found = ticks.exec(text))
    if (found[0].length === run) return found.index + run;
  return null;
}
