/*
 * Replaces the formulas of a TeX text by placeholders in one scan from left to right. Section
 * commands, appendices and `subequations` are followed in the same scan, because equation numbers
 * depend on them. A displayed formula is read row by row for its labels and numbers, rearranged
 * into an environment for the typesetter, and only then handed to `typeset`. That stores a
 * function in `context.ph`, so the typesetter runs when `finish` restores the paragraph.
 */
import { escapeHtml } from '../../../kit/typeset/index.ts';
import type { TexContext } from './context.ts';
import { type Group, readGroup, replaceCommand, splitOutside } from './groups.ts';
import { anchor, attribute, inline, setLabel } from './markers.ts';
import { beginAppendix, nextNumber, sectionNumber } from './numbering.ts';

/**
 * The order of the alternatives matters. `\\.` comes after the named commands and takes any other
 * escaped character, so `\$` opens nothing, and in `\\[2pt]` the row end is taken whole before its
 * bracket could look like `\[`. The real `\[` and `\(` are matched by it too, and `CLOSERS` tells
 * them from the rest.
 */
const OPENERS =
  /\\((?:part|chapter|(?:sub){0,2}section)\*?)(?=\s*[[{])|\\(appendix(?![a-zA-Z])|(?:begin|end)\s*\{(?:subequations|appendices)\})|\\begin\s*\{((?:equation|align|eqnarray|flalign|alignat|gather|multline)\*?|displaymath|math)\}|\\ensuremath(?![a-zA-Z])|\\.|\$\$?/g;
const CLOSERS: Record<string, string> = { '\\[': '\\]', '\\(': '\\)', $$: '$$' };
const LONGEST_INLINE = 3000;
const LONGEST = 20_000;

/** Commands of LaTeX and its usual packages that the typesetter knows by another name, or can do without. */
const SYNONYMS: Record<string, string> = {
  mbox: '\\text',
  textsc: '\\text',
  textsl: '\\textit',
  mathds: '\\mathbb',
  mathbbm: '\\mathbb',
  nicefrac: '\\tfrac',
  lefteqn: '',
  ensuremath: '',
  nonumber: '',
  notag: '',
  qedhere: '',
  protect: '',
  xspace: '',
  displaybreak: '',
  hfill: '',
  begingroup: '',
  endgroup: '',
};
/** The typesetter would run these itself, beyond our bounds. */
const DEFINERS = /\\(?:[gex]?def|(?:future)?let|(?:re)?newcommand|providecommand)(?![a-zA-Z])/g;

function typeset(written: string, display: boolean, context: TexContext): string {
  // Matching `\\.` as well keeps a row end followed by letters, as in `\\hfill`, from being read
  // as a command. The space added keeps a replacement apart from letters after it.
  let tex = written.replace(/\\([a-zA-Z]+)|\\./g, (whole, name) =>
    Object.hasOwn(SYNONYMS, name) ? `${SYNONYMS[name]} ` : whole,
  );
  tex = replaceCommand(tex, /label|vspace/, 'm', () => '');
  tex = replaceCommand(tex, /(?:short)?intertext/, 'm', (text) => `&\\text{${text}}\\\\`);
  tex = replaceCommand(tex, /(?:eq)?ref/, 'm', (label = '') => context.labels.get(attribute(label)) ?? '??');
  // Takes out placeholders left in the formula. Line ends are control characters too, so a number
  // alone on its line matches as well and is kept.
  tex = tex.replace(/\p{Cc}\d+\p{Cc}/gu, (found) => (/\s/.test(found) ? found : '')).trim();
  // `search` starts at the beginning each time, where `test` would carry on from the last match,
  // as `DEFINERS` is global.
  if (tex.length > LONGEST || tex.search(DEFINERS) >= 0) return `<code>${escapeHtml(tex)}</code>`;
  return inline(context, () => context.typeset(tex, display));
}

function arranged(name: string, tex: string): string {
  const within = (environment: string, rows: string) => `\\begin{${environment}}${rows}\\end{${environment}}`;
  if (name === 'gather' || name === 'multline') return within('gathered', tex);
  // The typesetter's `aligned` takes no column count, so the leading `{2}` goes.
  if (name === 'alignat') return within('aligned', tex.replace(/^\{\d+\}/, ''));
  // Its relation stands in a column of its own.
  if (name === 'eqnarray') return within('aligned', tex.replace(/&((?:(?!\\\\)[^&\n]){0,30}?)&/g, '&$1 '));
  return name === 'align' || name === 'flalign' ? within('aligned', tex) : tex;
}

interface Row {
  tex: string;
  labels: string[];
  number?: string;
  /** The number as the formula itself would show it. */
  tag: string;
}

const LETTERS = 'abcdefghijklmnopqrstuvwxyz';

function equationNumber(context: TexContext): string {
  const { subequations } = context;
  // Within `subequations` numbered 3 the rows become 3a, 3b and so on; after z the count itself is
  // appended.
  return subequations
    ? subequations.number + (LETTERS[subequations.count++] ?? subequations.count)
    : nextNumber('equation', context);
}

function readRow(written: string, isNumbered: boolean, context: TexContext): Row {
  const labels: string[] = [];
  let tag: string | undefined;
  const unlabelled = replaceCommand(written, /label/, 'm', (label = '') => {
    labels.push(label);
    return '';
  });
  const tex = replaceCommand(unlabelled, /tag/, 'm', (text = '') => {
    tag ??= text;
    return '';
  });
  // A row with its own tag, or with `\notag`, does not advance the counter.
  const counts = isNumbered && tag === undefined && !/\\(?:nonumber|notag)(?![a-zA-Z])/.test(tex);
  const number = counts ? equationNumber(context) : tag && attribute(tag.replace(/[$\\{}]/g, ''));
  // Labels had to wait until the number was known. Those of a row without one are not registered,
  // and a reference to them shows `??`.
  if (number !== undefined) for (const label of labels) setLabel(context, label, number);
  return { tex: tex.trim(), labels, number, tag: `\\tag{${tag ?? number}}` };
}

/** These have a number for each row. */
const BY_ROW = /^(?:align|alignat|flalign|eqnarray|gather)\*?$/;
const ROW_END = /\\\\\*?(?:\[[^\]\n]*\])?/;

/** A row that begins with a bracket would give the end of the one before its height. */
const joinRows = (rows: string[]): string => rows.join('\\\\').replaceAll('\\\\[', '\\\\{}[');

function displayed(environment: string, content: string, context: TexContext): string {
  const isNumbered = !environment.endsWith('*') && environment !== 'displaymath';
  const name = environment.replace('*', '');
  const written = BY_ROW.test(environment) ? splitOutside(content, ROW_END) : [content];
  const rows = written.map((row) => readRow(row, isNumbered, context));
  // The first label becomes the id of the whole formula, the others get anchors inside it.
  const [first, ...others] = rows.flatMap(({ labels }) => labels);
  const id = first === undefined ? '' : ` id="tex-${attribute(first)}"`;
  const numbers = rows.flatMap(({ number }) => number ?? []);
  let [tex, after] = ['', ''];
  // Several numbers must each stand at their row, so they go into the formula as tags, and the
  // outer `aligned` becomes `align*`, which shows tags but adds no numbers. A single number is set
  // beside the formula instead.
  if (numbers.length > 1) {
    const tagged = joinRows(rows.map((row) => (row.number === undefined ? row.tex : `${row.tex} ${row.tag}`)));
    tex = arranged(name, tagged).replaceAll(
      /^(\\begin\{(?:align|gather))ed\}|(\\end\{(?:align|gather))ed\}$/g,
      '$1$2*}',
    );
  } else {
    tex = arranged(name, joinRows(rows.map((row) => row.tex)));
    after = numbers.map((number) => `<span class="tex-eqno">(${number})</span>`).join('');
  }
  // The rows have been read by now, so a reference to one of the formula's own labels finds its
  // number.
  return `<span class="tex-display"${id}>${others.map(anchor).join('')}${typeset(tex, true, context)}${after}</span>`;
}

/** Follows what equations are numbered by. Gives how much of the text after it belongs to it, and what stands there then. */
function followNumbering(section: string | undefined, other: string, text: string, context: TexContext): Group | null {
  if (section) sectionNumber(section.replace('*', ''), section.endsWith('*'), context);
  else if (other === 'appendix' || /^begin.*appendices/.test(other)) beginAppendix(context);
  else if (other.startsWith('end')) context.subequations = undefined;
  else {
    // The group uses up one equation number. A label right behind its `\begin` takes that number
    // without a letter, and an anchor replaces it in the text.
    context.subequations = { number: nextNumber('equation', context), count: 0 };
    const [whole, label] = /^\s*\\label\s*\{([^{}]*)\}/.exec(text.slice(0, 200)) ?? [];
    if (!whole || label === undefined) return null;
    setLabel(context, label, context.subequations.number);
    return { text: inline(context, anchor(label)), end: whole.length };
  }
  return null;
}

/** The dollar sign that closes an inline formula; one inside a group belongs to a text in the formula. */
function closingDollar(text: string, at: number): number {
  // Gives up at a blank line, or at a brace that closes a group from outside: in `{cost $5} and
  // $x$` the first dollar sign stays text and x is still found.
  let depth = 0;
  for (const { 0: token, index } of text.slice(at, at + LONGEST_INLINE).matchAll(/\\.|[{}$]|\n\s*\n/g)) {
    if (token === '$' && depth === 0) return at + index;
    if (token === '{') depth++;
    else if ((token === '}' && --depth < 0) || token.startsWith('\n')) break;
  }
  return -1;
}

/** The text with a placeholder for each formula. */
export function texMathToHtml(text: string, context: TexContext): string {
  // A copy, because the loop moves `lastIndex` by hand.
  const openers = new RegExp(OPENERS);
  const missing = new Set<string>();

  function formulaAt(opener: string, environment: string | undefined, at: number) {
    if (opener === '\\ensuremath') return readGroup(text, at);
    const closer = environment ? `\\end{${environment}}` : (CLOSERS[opener] ?? (opener === '$' ? '$' : ''));
    if (!closer || missing.has(closer)) return null;
    const close = closer === '$' ? closingDollar(text, at) : text.indexOf(closer, at);
    // The scan only moves forward, so a closer not found once will not be found later, and the
    // rest is not searched again for it. A dollar sign fails only locally and is left out.
    if (close < 0 && closer !== '$') missing.add(closer);
    return close < 0 ? null : { text: text.slice(at, close), end: close + closer.length };
  }

  let [result, at] = ['', 0];
  for (let found = openers.exec(text); found; found = openers.exec(text)) {
    const [opener, section, other, environment] = found;
    if (section || other) {
      const label = followNumbering(
        section,
        other ?? '',
        text.slice(openers.lastIndex, openers.lastIndex + 200),
        context,
      );
      if (!label) continue;
      result += text.slice(at, openers.lastIndex) + label.text;
      // `label.end` counts from the end of the command, so adding it gives the place in the whole
      // text.
      at = openers.lastIndex += label.end;
      continue;
    }
    const formula = formulaAt(opener, environment, openers.lastIndex);
    // Without an end the opener stays as text, and the scan goes on right behind it.
    if (!formula) continue;
    const display = opener === '\\[' || opener === '$$' ? 'displaymath' : environment;
    const isInline = display === undefined || display === 'math';
    const html = isInline ? typeset(formula.text, false, context) : displayed(display, formula.text, context);
    result += text.slice(at, found.index) + inline(context, html);
    at = openers.lastIndex = formula.end;
  }
  return result + text.slice(at);
}
