import type { TokenizerAndRendererExtension } from 'marked';
import { codeHtml, imageHtml, sourceHtml } from '../image-html.ts';
import { sanitizeSvg } from './sanitize.ts';

export const svgDataUrl = (svg: string): string => `data:image/svg+xml,${encodeURIComponent(svg)}`;

/**
 * A drawing as an image, never as live markup; unless inline, with its source below. Nothing comes back when the
 * source can't be made safe.
 */
export function svgImageHtml(source: string, inline: boolean): string | undefined {
  const clean = sanitizeSvg(source);
  if (!clean) return undefined;
  const image = imageHtml({ source: svgDataUrl(clean), alt: 'SVG', frame: 'md-svg-img', draggable: false });
  return inline ? image : `<div class="md-svg">${image}${sourceHtml('svg', source)}</div>`;
}

const drawing = /^ {0,3}<svg[\s>]/i;
export const deepestDrawing = 20;

/** Where the `svg` element at the start of a text ends, with drawings inside it counted; -1 when it stays open. */
function drawingEnd(source: string): number {
  let depth = 0;
  for (const { 0: tag, index } of source.matchAll(/<svg(?=[\s>])(?:"[^"]*"|'[^']*'|[^"'>])*>|<\/svg\s*>/gi)) {
    if (tag[1] === '/') depth--;
    else if (!tag.endsWith('/>')) depth++;
    if (depth === 0) return index + tag.length;
    if (depth > deepestDrawing) break;
  }
  return -1;
}

/** A drawing written as markup on lines of its own, which may hold empty lines. */
export const svgBlockExtension: TokenizerAndRendererExtension = {
  name: 'svg',
  level: 'block',
  tokenizer(source) {
    if (!drawing.test(source)) return;
    const end = drawingEnd(source);
    const rest = end < 0 ? null : /^[ \t]*(?:\n+|$)/.exec(source.slice(end));
    if (!rest) return;
    return { type: 'svg', raw: source.slice(0, end) + rest[0], text: source.slice(0, end).trim() };
  },
  renderer: ({ text }) => `${svgImageHtml(text, false) ?? codeHtml('svg', text)}\n`,
};
