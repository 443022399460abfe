/*
 * Turns `==highlight==`, `[[link|label]]`, `![[picture.png]]` and `<svg>` drawings within a line
 * into tokens, once marked has split the line. inlinePass looks at the whole text and returns a
 * function that rewrites one list of sibling tokens, so a highlight can open and close only among
 * siblings. The renderers in inlineExtensions write the new tokens as HTML, except pictures, which
 * become ordinary image tokens.
 */
import { addressOfNamed, comparesAt, isPictureName } from '@lumivane/core/text';
import type { RendererExtension, Token } from 'marked';
import { linkToHeading } from './heading-name.ts';
import { escapeAroundEntities } from './html.ts';
import { deepestDrawing, svgImageHtml } from './svg/index.ts';

/** Marks that the parser leaves as text: `==highlight==`, `[[link|label]]` and `![[picture.png]]`. */
const ownMarks = /==(?!=)|\[\[([^[\]|\n]+)(?:\|([^[\]|\n]+))?\]\]/g;

const textToken = (text: string): Token => ({ type: 'text', raw: text, text });

function findMarks(tokens: Token[], showsPictures: boolean): Token[] {
  const found: Token[] = [];
  let open = -1;
  tokens.forEach((token, at) => {
    if (token.type !== 'text' || token.tokens || token.escaped || !/==|\[\[/.test(token.text)) {
      found.push(token);
      return;
    }
    const text: string = token.text;
    let from = 0;
    for (const match of text.matchAll(ownMarks)) {
      const [mark, target, label] = match;
      // A skipped mark leaves `from` where it is, so its characters go into the next piece of
      // plain text.
      if (!target && comparesAt(text, match.index)) continue;
      const end = match.index + mark.length;
      // At the token's edge a neighbouring token counts as a letter and the lack of one as a
      // blank. In `==**a**==` the bold run thus lets the first mark open and the second close.
      const before = text[match.index - 1] ?? (at > 0 ? 'x' : ' ');
      const after = text[end] ?? (at < tokens.length - 1 ? 'x' : ' ');
      const closes = !target && open >= 0 && !/[\s=]/.test(before);
      if (!target && !closes && (open >= 0 || /\s/.test(after) || before === '=')) continue;
      const name = target?.trim() ?? '';
      // The exclamation mark must lie in text not yet used up. An escaped one is in a token of its
      // own, so `before` is `x` and a link results.
      const isPicture = showsPictures && before === '!' && match.index > from && isPictureName(name);
      const start = isPicture ? match.index - 1 : match.index;
      if (start > from) found.push(textToken(text.slice(from, start)));
      from = end;
      if (isPicture) {
        found.push({ type: 'image', raw: `!${mark}`, href: addressOfNamed(name), title: null, text: label ?? name });
      } else if (target) {
        found.push({ type: 'wikilink', raw: mark, target: name, text: (label ?? target).trim() });
      } else if (closes) {
        // Everything after the opening mark moves into the highlight, which takes that mark's
        // place.
        const inner = found.splice(open + 1);
        found[open] = { type: 'highlight', raw: `==${inner.map(({ raw }) => raw).join('')}==`, tokens: inner };
        open = -1;
      } else {
        // The opening mark is stored as text, so nothing has to be undone when no closing one
        // follows.
        open = found.length;
        found.push(textToken(mark));
      }
    }
    if (from < text.length) found.push(from ? textToken(text.slice(from)) : token);
  });
  return found;
}

/** The token that closes the drawing which opens at `start`; -1 when none does. */
function drawingEnd(tokens: readonly Token[], start: number): number {
  let depth = 0;
  // Nesting beyond the limit ends the search with -1, and the tags stay separate tokens.
  for (let at = start; at < tokens.length && depth <= deepestDrawing; at++) {
    const { raw } = tokens[at] as Token;
    if (/^<\/svg\s*>/i.test(raw)) depth--;
    else if (/^<svg[\s>]/i.test(raw) && !raw.endsWith('/>')) depth++;
    if (depth === 0) return at;
  }
  return -1;
}

/** Joins the tags and texts of each drawing within a line into one token. */
function joinDrawings(tokens: Token[]): Token[] {
  const found: Token[] = [];
  for (let at = 0; at < tokens.length; at++) {
    const token = tokens[at] as Token;
    const end = /^<svg[\s>]/i.test(token.raw) ? drawingEnd(tokens, at) : -1;
    if (end < 0) found.push(token);
    else {
      const raw = tokens.slice(at, end + 1).map((part) => part.raw);
      found.push({ type: 'drawing', raw: raw.join('') });
      at = end;
    }
  }
  return found;
}

/** What of a text needs a pass over its inline tokens; null when nothing does. */
export function inlinePass(text: string, showsPictures: boolean): ((tokens: Token[]) => Token[]) | null {
  const marks = /==|\[\[/.test(text);
  const drawings = /<svg[\s>]/i.test(text);
  if (!marks && !drawings) return null;
  return (tokens) => {
    // Drawings are joined first, so that `==` or `[[` inside one is no longer seen as text.
    const joined = drawings ? joinDrawings(tokens) : tokens;
    return marks ? findMarks(joined, showsPictures) : joined;
  };
}

export const inlineExtensions: RendererExtension[] = [
  {
    name: 'highlight',
    renderer(token) {
      return `<mark>${this.parser.parseInline(token.tokens ?? [])}</mark>`;
    },
  },
  {
    name: 'wikilink',
    renderer({ target, text }) {
      // For `#a#b` the link goes to heading `b`. Other targets get no `href`, only the name in
      // `data-target`.
      const place = target.startsWith('#')
        ? `href="#${linkToHeading(target.split('#').at(-1))}"`
        : `data-target="${escapeAroundEntities(target)}"`;
      return `<a class="wikilink" ${place}>${escapeAroundEntities(text)}</a>`;
    },
  },
  {
    name: 'drawing',
    renderer: ({ raw }) => svgImageHtml(raw, true) ?? `<code>${escapeAroundEntities(raw)}</code>`,
  },
];
