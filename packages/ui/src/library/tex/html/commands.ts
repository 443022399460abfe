/*
 * Holds the commands that need code of their own, each with the arguments it takes and a function
 * that makes its HTML. `command` in `body.ts` looks a name up in `COMMANDS`, reads the arguments
 * by the signature and passes `convert` in, so nothing has to be imported back from there. Several
 * handlers also change the context, which makes their results depend on what was converted before.
 */
import type { TexContext } from './context.ts';
import { anchor, attribute, block, oneLine, PARAGRAPH_END, reference, setLabel, wrap } from './markers.ts';
import { beginAppendix, nextNumber } from './numbering.ts';

/** Converts a piece of TeX; paragraphs are only marked in what it gives. */
export type Convert = (text: string | undefined, context: TexContext) => string;

interface Command {
  /** As `readArguments` takes it. */
  signature: string;
  /**
   * An argument that was left out arrives as undefined.
   */
  html(args: (string | undefined)[], context: TexContext, convert: Convert): string;
}

const listed = (kind: 'ref' | 'cite', labels = ''): string =>
  labels
    .split(',')
    .map((label) => reference(kind, label))
    .join(', ');

/**
 * The backslashes go before the escaping: `a\_b` becomes `a_b`, and `attribute` has the last word
 * on what stands in the quotes.
 */
const unescaped = (address = ''): string => attribute(address.replace(/\\(.)/g, '$1'));
const link = (address: string | undefined, html: string) => wrap(html, `<a href="${unescaped(address)}">`, '</a>');

/** Stands for what is in another file or only a TeX engine can draw. */
export const leftOut = (text: string): string => `<span class="tex-left-out">${text}</span>`;

function footnote([, text]: (string | undefined)[], context: TexContext, convert: Convert): string {
  // `push` gives the new length, which is the number. The empty entry holds the place, so a
  // footnote inside this one gets the next number and does not take the same.
  const number = context.footnotes.push('');
  context.footnotes[number - 1] = oneLine(convert(text, context));
  return `<sup class="tex-fn"><a data-goto="0#tex-fn-${number}">${number}</a></sup>`;
}

const COUNTERS = { fig: 'figure', tab: 'table', alg: 'algorithm' };

function caption([, text]: (string | undefined)[], context: TexContext, convert: Convert): string {
  const { float } = context;
  let name = '';
  if (float) {
    // Set before the text is converted, so a label inside the caption already stands for this
    // number. Outside a float a caption has no number and `current` stays.
    context.current = nextNumber(COUNTERS[float], context);
    name = `<strong>${context.names[float]} ${context.current}</strong> `;
  }
  return block(context, `<figcaption>${name}${oneLine(convert(text, context))}</figcaption>`);
}

/**
 * A key can hold several names with spaces between them; `COMMANDS` splits them into an entry
 * each.
 */
const commands: Record<string, Command> = {
  'ref autoref cref Cref vref pageref nameref': { signature: 'm', html: ([labels]) => listed('ref', labels) },
  eqref: { signature: 'm', html: ([label = '']) => reference('eq', label) },
  label: {
    signature: 'm',
    html([label = ''], context) {
      setLabel(context, label);
      return anchor(label);
    },
  },
  'cite citep citet citealp citeauthor citeyear parencite textcite autocite upcite': {
    signature: 'oom',
    html([first, second, keys], context, convert) {
      // With a single option that one is the note, with two it is the second: `\cite[p. 3]{k}`
      // gives `[1, p. 3]` where `k` is number 1.
      const note = oneLine(convert(second ?? first, context));
      return `[${listed('cite', keys)}${note && `, ${note}`}]`;
    },
  },
  'footnote footnotetext thanks': { signature: 'om', html: footnote },
  caption: { signature: 'om', html: caption },
  'subfloat subfigure': {
    signature: 'om',
    // The content comes first and its title behind, as a caption below a picture would.
    html: ([title, text], context, convert) => [text, title].map((part) => oneLine(convert(part, context))).join(' '),
  },
  url: { signature: 'm', html: ([address]) => link(address, unescaped(address)) },
  href: { signature: 'mm', html: ([address, text], context, convert) => link(address, convert(text, context)) },
  texorpdfstring: { signature: 'mm', html: ([text], context, convert) => convert(text, context) },
  includegraphics: {
    signature: 'om',
    html: ([, file]) => `<span class="tex-left-out tex-picture">${unescaped(file)}</span>`,
  },
  'input include bibliography lstinputlisting': {
    signature: 'om',
    html: ([, file]) => leftOut(unescaped(file)),
  },
  'newline linebreak': { signature: '', html: () => '<br>' },
  'par newpage clearpage bigskip medskip smallskip maketitle item': { signature: '', html: () => PARAGRAPH_END },
  appendix: {
    signature: '',
    html(_, context) {
      // Shows nothing itself, but sections that follow are numbered with letters, the first as A.
      beginAppendix(context);
      return '';
    },
  },
};

/** Commands that do more than stand for a text or style one, by name. */
export const COMMANDS = new Map(
  Object.entries(commands).flatMap(([names, command]) => names.split(' ').map((name) => [name, command] as const)),
);
