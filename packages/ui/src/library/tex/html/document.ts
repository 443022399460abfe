import { waitingTex } from '../../../kit/typeset/index.ts';
import { convert, texBodyToHtml } from './body.ts';
import { createContext, NAMES, type TexContext, type TexHeading } from './context.ts';
import { readTexPreamble, type TexTitle, takeDefinitions, takeTitle } from './definitions.ts';
import { expandMacros } from './macros.ts';
import { finish, oneLine, withoutMarkers } from './markers.ts';
import { texMathToHtml } from './math.ts';
import { withUnits } from './units.ts';
import { takeLiterals } from './verbatim.ts';

export interface TexHtml {
  /** The HTML paragraph by paragraph, still to be cleaned. Each one's formulas are written when it is taken. */
  blocks: IteratorObject<string>;
  headings: TexHeading[];
}

const withFormulas = (text: string, context: TexContext): string =>
  texMathToHtml(withUnits(expandMacros(text, context.macros)), context);

function titleBlock({ title, author, date }: TexTitle, context: TexContext): string[] {
  if (!title && !author) return [];
  const line = (tag: string, name: string, text = '') => {
    const html = oneLine(convert(withFormulas(text, context), context));
    return html && `<${tag} class="tex-${name}">${html}</${tag}>`;
  };
  const lines = [line('h1', 'title', title), line('div', 'author', author), line('div', 'date', date)];
  return [`<header class="tex-titleblock">${lines.join('')}</header>`];
}

function footnoteList({ footnotes }: TexContext): string[] {
  const items = footnotes.map((html, index) => `<li id="tex-fn-${index + 1}">${html}</li>`);
  return items.length > 0 ? [`<ol class="tex-footnotes">${items.join('')}</ol>`] : [];
}

const OVERLAY =
  /(\\(?:begin\s*\{[a-zA-Z]+\*?\}|[a-zA-Z]+\*?))<(?:[\d+.,| -]|(?:alert|only|uncover|visible)@|(?:handout|beamer):)+>/g;

/** Slides say behind a command at which step it shows; an article has all of them. */
const withoutOverlays = (text: string): string =>
  /\\begin\s*\{frame\}|\{beamer\}/.test(text) ? text.replace(OVERLAY, '$1') : text;

/** A LaTeX source as an article, without a TeX engine. What is malformed stays as text. */
export function texToHtml(source: string, typeset: TexContext['typeset'] = waitingTex): TexHtml {
  const context = createContext(typeset);
  const text = withoutOverlays(takeLiterals(withoutMarkers(source).replace(/\r\n?/g, '\n'), context));
  const begin = /(?<!\\)\\begin\s*\{document\}/.exec(text);
  const title = readTexPreamble(text.slice(0, begin?.index ?? 0), context);
  const [written = ''] = text.slice(begin ? begin.index + begin[0].length : 0).split(/(?<!\\)\\end\s*\{document\}/, 1);
  const defined = takeDefinitions(written, context);
  const body = begin ? takeTitle(defined, title) : defined;
  context.hasChapters = /\\chapter\*?\s*[[{]/.test(body);
  if (/ctex|CJK/.test(text.slice(0, begin?.index ?? 0))) context.names = NAMES.zh;

  const head = titleBlock(title, context);
  const article = withFormulas(body, context);
  // The formulas' numbers follow the sections too, which are now gone through again.
  Object.assign(context, { inAppendix: false, counters: { ...context.counters, sec: [] } });
  const parts = [...head, ...texBodyToHtml(article, context), ...footnoteList(context)];
  const blocks = parts.values().map((part) => finish(part, context));
  return { blocks, headings: context.headings };
}
