import { escapeHtml } from '../../../kit/typeset/index.ts';
import type { TexContext } from './context.ts';
import { readGroup, replaceCommand } from './groups.ts';
import { anchor, attribute, inline, setLabel } from './markers.ts';

const OPENERS =
  /\\begin\s*\{((?:equation|align|eqnarray|flalign|alignat|gather|multline)\*?|displaymath|math)\}|\\ensuremath(?![a-zA-Z])|\\.|\$\$?/g;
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
  let tex = written.replace(/\\([a-zA-Z]+)|\\./g, (whole, name) =>
    Object.hasOwn(SYNONYMS, name) ? `${SYNONYMS[name]} ` : whole,
  );
  tex = replaceCommand(tex, /label|vspace/, 'm', () => '');
  tex = replaceCommand(tex, /(?:short)?intertext/, 'm', (text) => `&\\text{${text}}\\\\`);
  tex = replaceCommand(tex, /(?:eq)?ref/, 'm', (label = '') => context.labels.get(attribute(label)) ?? '??');
  tex = tex.replace(/\p{Cc}\d+\p{Cc}/gu, (found) => (/\s/.test(found) ? found : '')).trim();
  if (tex.length > LONGEST || tex.search(DEFINERS) >= 0) return `<code>${escapeHtml(tex)}</code>`;
  return inline(context, () => context.typeset(tex, display));
}

function arranged(name: string, tex: string): string {
  const within = (environment: string, rows: string) => `\\begin{${environment}}${rows}\\end{${environment}}`;
  if (name === 'gather' || name === 'multline') return within('gathered', tex);
  if (name === 'alignat') return within('aligned', tex.replace(/^\{\d+\}/, ''));
  // Its relation stands in a column of its own.
  if (name === 'eqnarray') return within('aligned', tex.replace(/&((?:(?!\\\\)[^&\n]){0,30}?)&/g, '&$1 '));
  return name === 'align' || name === 'flalign' ? within('aligned', tex) : tex;
}

function displayed(environment: string, content: string, context: TexContext): string {
  const labels: string[] = [];
  let tag: string | undefined;
  const unlabelled = replaceCommand(content, /label/, 'm', (label = '') => {
    labels.push(label);
    return '';
  });
  const tex = replaceCommand(unlabelled, /tag/, 'm', (text = '') => {
    tag ??= attribute(text.replace(/[$\\{}]/g, ''));
    return '';
  });
  const isNumbered = !environment.endsWith('*') && environment !== 'displaymath';
  const number = tag ?? (isNumbered ? String(++context.counters.eq) : undefined);
  if (number !== undefined) for (const label of labels) setLabel(context, label, number);
  const [first, ...others] = labels;
  const formula = typeset(arranged(environment.replace('*', ''), tex.trim()), true, context);
  const id = first === undefined ? '' : ` id="tex-${attribute(first)}"`;
  const after = number === undefined ? '' : `<span class="tex-eqno">(${number})</span>`;
  return `<span class="tex-display"${id}>${others.map(anchor).join('')}${formula}${after}</span>`;
}

/** The dollar sign that closes an inline formula; one inside a group belongs to a text in the formula. */
function closingDollar(text: string, at: number): number {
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
  const openers = new RegExp(OPENERS);
  const missing = new Set<string>();

  function formulaAt(opener: string, environment: string | undefined, at: number) {
    if (opener === '\\ensuremath') return readGroup(text, at);
    const closer = environment ? `\\end{${environment}}` : (CLOSERS[opener] ?? (opener === '$' ? '$' : ''));
    if (!closer || missing.has(closer)) return null;
    const close = closer === '$' ? closingDollar(text, at) : text.indexOf(closer, at);
    if (close < 0 && closer !== '$') missing.add(closer);
    return close < 0 ? null : { text: text.slice(at, close), end: close + closer.length };
  }

  let [result, at] = ['', 0];
  for (let found = openers.exec(text); found; found = openers.exec(text)) {
    const [opener, environment] = found;
    const formula = formulaAt(opener, environment, openers.lastIndex);
    if (!formula) continue;
    const display = opener === '\\[' || opener === '$$' ? 'displaymath' : environment;
    const isInline = display === undefined || display === 'math';
    const html = isInline ? typeset(formula.text, false, context) : displayed(display, formula.text, context);
    result += text.slice(at, found.index) + inline(context, html);
    at = openers.lastIndex = formula.end;
  }
  return result + text.slice(at);
}
