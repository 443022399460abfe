import { escapeHtml, renderTex, waitingTex } from '../../kit/typeset/index.ts';
import { decorateChatHtml } from './chat/decorate.ts';
import { linkChatFiles } from './chat/files.ts';
import { cleanHtml } from './clean.ts';
import { unfinishedDiagram } from './diagram-html.ts';
import { directBlocks } from './direction.ts';
import { cutFormulas, type Formula, fillPlaceholders, findFormulas } from './formulas.ts';
import { iconHtml, isIconName } from './icons.ts';
import { rulesFor, type WholeText } from './inline-rules.ts';
import { withPlainLineEnds } from './line-ends.ts';
import { indentListMath } from './list-formulas.ts';
import { parseMarkdown } from './parser.ts';
import { cutIntoParts } from './parts.ts';
import { propertiesLength } from './properties.ts';

export interface MarkdownOptions {
  /** Decorates tables, code, links and file names for conversations. */
  chat?: boolean;
  /** Every line end starts a new line, as in chats; otherwise only an empty line or two blanks do. */
  breaks?: boolean;
  /** Leaves the formulas as their source, for `fillFormulas` to set once the text has been cleaned. */
  formulasWait?: boolean;
}

const codeOrPlaceholder = /<code[ >][\s\S]*?<\/code>|MATHPH(\d+)X/g;
/** For texts that write the placeholders themselves, perhaps where they would end up in a tag. */
const codeTagOrPlaceholder = /<code[ >][\s\S]*?<\/code>|<[^>"]*(?:"[^"]*"[^>"]*)*>|MATHPH(\d+)X/g;

/** A text with a placeholder for each of its formulas, ready for the parser. */
interface Prepared {
  source: string;
  formulas: readonly Formula[];
  /** Finds the placeholders that stand for formulas, and the code that may hold some. */
  placeholders: RegExp;
  writeTex(tex: string, display: boolean): string;
}

function prepare(text: string, formulasWait = false): Prepared {
  const formulas = findFormulas(text);
  return {
    source: indentListMath(cutFormulas(text, formulas)),
    formulas,
    placeholders: text.includes('MATHPH') ? codeTagOrPlaceholder : codeOrPlaceholder,
    writeTex: formulasWait ? waitingTex : renderTex,
  };
}

/** Puts the formulas where their placeholders are; code gets their source back. */
const putFormulasBack = (html: string, { formulas, placeholders, writeTex }: Prepared): string =>
  html.replace(placeholders, (found, index) => {
    if (found.startsWith('<code')) {
      return fillPlaceholders(found, (at) => formulas[at] && escapeHtml(formulas[at].source));
    }
    if (index === undefined) return found;
    const formula = formulas[index];
    return formula ? writeTex(formula.tex, formula.display) : '';
  });

const fillIcons = (html: string): string =>
  html.replace(/<i [^>]*data-icon="([a-z]+)"[^>]*><\/i>/g, (_, name) => (isIconName(name) ? iconHtml(name) : ''));

/** The finished HTML of what the parser made of a text or a part of it. */
function finish(parsed: string, prepared: Prepared): string {
  const clean = cleanHtml(parsed, (value, isAddress) =>
    fillPlaceholders(value, (index) => {
      const source = prepared.formulas[index]?.source;
      return isAddress ? source?.replace(/\\([!-/:-@[-`{-~])/g, '$1') : source;
    }),
  );
  let html = directBlocks(fillIcons(clean));
  if (html.includes('MATHPH')) html = putFormulasBack(html, prepared);
  return html.replace(/<li>(?=(?:<p>)?\s*<input )/g, '<li class="md-task">');
}

/** The HTML of a markdown text, safe to insert. Images wait with their address in `data-src`. */
export function mdToHtml(written: string, { chat = false, breaks = chat, formulasWait }: MarkdownOptions = {}): string {
  const lines = withPlainLineEnds(written);
  const text = chat ? lines : lines.slice(propertiesLength(lines));
  const prepared = prepare(text, formulasWait);
  let html = finish(parseMarkdown(prepared.source, { breaks, chat }), prepared);
  if (text.endsWith(unfinishedDiagram)) html = html.replace(/ mmd-busy(?![\s\S]* mmd-busy)/, '');
  return chat ? linkChatFiles(decorateChatHtml(html)) : html;
}

/**
 * The same HTML in parts, for a text so long that its reader should pause in between, with formulas that wait. The first
 * ones are empty, since links may need what stands at the text's end.
 */
export function* mdToHtmlParts(written: string, breaks = false, size?: number): Generator<string, void> {
  const lines = withPlainLineEnds(written);
  const prepared = prepare(lines.slice(propertiesLength(lines)), true);
  const whole: WholeText = { rules: rulesFor(prepared.source), links: {} };
  const parts: string[] = [];
  for (const part of cutIntoParts(prepared.source, whole.links, size)) {
    parts.push(part);
    yield '';
  }
  for (const part of parts) yield finish(parseMarkdown(part, { breaks }, whole), prepared);
}
