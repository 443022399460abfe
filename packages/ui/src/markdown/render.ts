import { escapeHtml, renderTex } from '../typeset/index.ts';
import { decorateChatHtml } from './chat/decorate.ts';
import { linkChatFiles } from './chat/files.ts';
import { cleanHtml } from './clean.ts';
import { cutFormulas, fillPlaceholders, findFormulas } from './formulas.ts';
import { iconHtml, isIconName } from './icons.ts';
import { indentListMath } from './list-formulas.ts';
import { parseMarkdown } from './parser.ts';

export interface MarkdownOptions {
  /** Decorates tables, code, links and file names for conversations. */
  chat?: boolean;
  /** Every line end starts a new line, as in chats; otherwise only an empty line or two blanks do. */
  breaks?: boolean;
}

const codeTagPlaceholder = /<code[ >][\s\S]*?<\/code>|<[^>"]*(?:"[^"]*"[^>"]*)*>|MATHPH(\d+)X/g;

/** The HTML of a markdown text, safe to insert. Images wait with their address in `data-src`. */
export function mdToHtml(text: string, { chat = false, breaks = chat }: MarkdownOptions = {}): string {
  const formulas = findFormulas(text);
  const source = (part: string): string => fillPlaceholders(part, (index) => formulas[index]?.source);
  const parsed = parseMarkdown(indentListMath(cutFormulas(text, formulas)), breaks);
  let html = cleanHtml(parsed, source).replace(/<i [^>]*data-icon="([a-z]+)"[^>]*><\/i>/g, (_, name) =>
    isIconName(name) ? iconHtml(name) : '',
  );
  if (html.includes('MATHPH')) {
    html = html.replace(codeTagPlaceholder, (found, index) => {
      if (index === undefined) return found.startsWith('<code') ? escapedSource(found) : found;
      const formula = formulas[index];
      return formula ? renderTex(formula.tex, formula.display) : '';
    });
  }
  function escapedSource(code: string): string {
    return fillPlaceholders(code, (index) => formulas[index] && escapeHtml(formulas[index].source));
  }
  html = html.replace(/<li>(?=(?:<p>)?\s*<input )/g, '<li class="md-task">');
  return chat ? linkChatFiles(decorateChatHtml(html)) : html;
}
