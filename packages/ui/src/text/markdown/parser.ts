import { Lexer, Marked, type Token, type Tokens } from 'marked';
import { escapeHtml } from '../../kit/typeset/index.ts';
import { calloutExtension } from './callouts.ts';
import { diagramContainer } from './diagram-html.ts';
import { decodeEntities, escapeAroundEntities } from './html.ts';
import { imageHtml } from './image-html.ts';
import { inlineExtensions, inlinePass } from './inline-passes.ts';
import { type Links, lexMarkdown, type WholeText } from './inline-rules.ts';
import { svgBlockExtension, svgImageHtml } from './svg/index.ts';
import { keepUnknownTags } from './unknown-tags.ts';

const marked = new Marked({
  gfm: true,
  extensions: [calloutExtension, svgBlockExtension, ...inlineExtensions],
  hooks: { provideLexer: () => lexMarkdown },
  // One tilde stands before rough numbers and between those of a range ("3~5").
  tokenizer: { del: (source) => (source.startsWith('~~') ? false : undefined) },
  renderer: {
    html: ({ text, block }) => keepUnknownTags(text) + (block ? '\n' : ''),
    code({ text, lang }) {
      const language = lang?.trim().split(/\s/)[0]?.toLowerCase();
      if (language === 'mermaid') return diagramContainer(text);
      const drawing = language === 'svg' && svgImageHtml(text, false);
      return drawing ? `${drawing}\n` : false;
    },
    list({ ordered, start, items }) {
      const digits = ordered ? String(Number(start) + items.length - 1).length : 0;
      if (digits < 3) return false;
      const room = `md-digits-${digits < 5 ? digits : 9}`;
      return `<ol start="${start}" class="${room}">\n${items.map((item) => this.listitem(item)).join('')}</ol>\n`;
    },
    link({ href, title, text, tokens, autolink }) {
      const label = autolink ? escapeHtml(text) : this.parser.parseInline(tokens);
      const address = encodeAddress(href);
      const hint = title ? ` title="${escapeAroundEntities(title)}"` : '';
      return `<a href="${autolink ? escapeHtml(address) : escapeAroundEntities(address)}" class="md-link"${hint}>${label}</a>`;
    },
    image({ href, title, text, tokens }) {
      const label = tokens ? this.parser.parseInline(tokens, this.parser.textRenderer) : text;
      return imageHtml({
        source: decodeEntities(href),
        alt: escapeAroundEntities(label),
        title: title && escapeAroundEntities(title),
      });
    },
  },
});

function encodeAddress(href: string): string {
  try {
    return encodeURI(href).replace(/%25/g, '%');
  } catch {
    return '';
  }
}

/** Runs the pass over the inline tokens that stand in this token. */
function passInside(token: Token, pass: (tokens: Token[]) => Token[]): void {
  if (token.type === 'table') {
    const { header, rows } = token as Tokens.Table;
    for (const cell of [header, ...rows].flat()) cell.tokens = pass(cell.tokens);
  } else if (token.type === 'callout') {
    token.title = pass(token.title);
  } else if (inlineParents.has(token.type) && 'tokens' in token && token.tokens) {
    token.tokens = pass(token.tokens);
  }
}

const inlineParents = new Set(['paragraph', 'heading', 'text', 'strong', 'em', 'del', 'link']);

export interface ParserOptions {
  /** Every line end counts. */
  breaks: boolean;
  /** Nobody could find a picture that is only named. */
  chat?: boolean;
}

/** The HTML of a markdown text, or of a part of the `whole`, not yet cleaned. */
export function parseMarkdown(text: string, { breaks, chat = false }: ParserOptions, whole?: WholeText): string {
  const pass = inlinePass(text, !chat);
  const options = { breaks, whole, walkTokens: pass && ((token: Token) => passInside(token, pass)) };
  return marked.parse(text, { ...options, async: false });
}

/** The top-level blocks of a markdown text, what is inside them unread. */
export const lexBlocks = (text: string): Token[] => new Lexer(marked.defaults).blockTokens(text);

/** The addresses that a markdown text gives for reference links. */
export function linksOf(text: string): Links {
  const lexer = new Lexer(marked.defaults);
  lexer.blockTokens(text);
  return lexer.tokens.links;
}
