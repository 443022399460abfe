import { escapeHtml, renderTex } from '../../kit/typeset/index.ts';
import { decorateChatHtml } from './chat/decorate.ts';
import { linkChatFiles } from './chat/files.ts';
import { cleanHtml } from './clean.ts';
import { unfinishedDiagram } from './diagram-html.ts';
import { cutFormulas, type Formula, fillPlaceholders, findFormulas } from './formulas.ts';
import { iconHtml, isIconName } from './icons.ts';
import { withPlainLineEnds } from './line-ends.ts';
import { indentListMath } from './list-formulas.ts';
import { parseMarkdown } from './parser.ts';
import { propertiesLength } from './properties.ts';

export interface MarkdownOptions {
  /** Decorates tables, code, links and file names for conversations. */
  chat?: boolean;
  /** Every line end starts a new line, as in chats; otherwise only an empty line or two blanks do. */
  breaks?: boolean;
}

const codeOrPlaceholder = /<code[ >][\s\S]*?<\/code>|MATHPH(\d+)X/g;
/** For texts that write the placeholders themselves, perhaps where they would end up in a tag. */
const codeTagOrPlaceholder = /<code[ >][\s\S]*?<\/code>|<[^>"]*(?:"[^"]*"[^>"]*)*>|MATHPH(\d+)X/g;

/** Puts the formulas where their placeholders are; code gets their source back. */
const fillFormulas = (html: string, text: string, formulas: readonly Formula[]): string =>
  html.replace(text.includes('MATHPH') ? codeTagOrPlaceholder : codeOrPlaceholder, (found, index) => {
    if (found.startsWith('<code')) {
      return fillPlaceholders(found, (at) => formulas[at] && escapeHtml(formulas[at].source));
    }
    if (index === undefined) return found;
    const formula = formulas[index];
    return formula ? renderTex(formula.tex, formula.display) : '';
  });

const fillIcons = (html: string): string =>
  html.replace(/<i [^>]*data-icon="([a-z]+)"[^>]*><\/i>/g, (_, name) => (isIconName(name) ? iconHtml(name) : ''));

/** The HTML of a markdown text, safe to insert. Images wait with their address in `data-src`. */
export function mdToHtml(written: string, { chat = false, breaks = chat }: MarkdownOptions = {}): string {
  const lines = withPlainLineEnds(written);
  const text = chat ? lines : lines.slice(propertiesLength(lines));
  const formulas = findFormulas(text);
  const parsed = parseMarkdown(indentListMath(cutFormulas(text, formulas)), breaks);
  const clean = cleanHtml(parsed, (value, isAddress) =>
    fillPlaceholders(value, (index) => {
      const source = formulas[index]?.source;
      return isAddress ? source?.replace(/\\([!-/:-@[-`{-~])/g, '$1') : source;
    }),
  );
  let html = fillIcons(clean);
  if (html.includes('MATHPH')) html = fillFormulas(html, text, formulas);
  if (text.endsWith(unfinishedDiagram)) html = html.replace(/ mmd-busy(?![\s\S]* mmd-busy)/, '');
  html = html.replace(/<li>(?=(?:<p>)?\s*<input )/g, '<li class="md-task">');
  return chat ? linkChatFiles(decorateChatHtml(html)) : html;
}
