import { addressOfNamed, inlineMarks, isPictureName } from '@lumivane/core/text';
import { escapeHtml, renderTex } from '../../../kit/typeset/index.ts';
import { isFormula } from '../formulas.ts';

/** Code, display formulas and inline formulas, in the order in which they win. */
const pieces =
  /`([^`\n]+)`|\$\$([\s\S]+?)\$\$|\\\[([\s\S]+?)\\\]|(?<![\\$])\$(?![\s$])([^$\n]*?[^\s$\\])\$(?!\d)|\\\(([\s\S]+?)\\\)/g;

const marks: [RegExp, string][] = [
  ...inlineMarks.map(([signs, elements]): [RegExp, string] => [
    signs,
    elements.reduceRight((inner, element) => `<${element}>${inner}</${element}>`, '$1'),
  ]),
  [/\[\[([^[\]|]+)\|([^[\]]+)\]\]/g, '<a class="wikilink">$2</a>'],
  [/\[\[([^[\]]+)\]\]/g, '<a class="wikilink">$1</a>'],
];

const putBack = (html: string, kept: string[], open: string, close: string): string =>
  kept.length === 0
    ? html
    : html.replace(new RegExp(`${open}(\\d+)${close}`, 'g'), (whole, index) => kept[Number(index)] ?? whole);

/** A short text with its inline marks as HTML: emphasis, strike, highlight, underline, code, pictures and wiki links. */
export function liteMarks(text: string): string {
  const images: string[] = [];
  const keep = (alt: string, source: string) =>
    `\ue002${images.push(`<img class="md-img" alt="${alt}" data-src="${source}">`) - 1}\ue003`;
  let html = escapeHtml(text)
    .replace(/!\[([^\]]*)\]\(([^\s)]+)\)/g, (_, alt, source) => keep(alt, source))
    .replace(/!\[\[([^[\]|]+)(?:\|([^[\]]+))?\]\]/g, (whole, name, alt = name) =>
      isPictureName(name) ? keep(alt, addressOfNamed(name)) : whole,
    );
  for (const [mark, instead] of marks) html = html.replace(mark, instead);
  return putBack(html, images, '\ue002', '\ue003');
}

/**
 * `liteMarks` with formulas; with `inlineOnly` display formulas stay in the line too. A text that isn't `marked` holds no
 * Markdown but its formulas.
 */
export function liteMarkdown(text: string, inlineOnly = false, marked = true): string {
  const kept: string[] = [];
  const cut = text.replace(pieces, (whole, code, dollars, brackets, inline, parentheses) => {
    if (code !== undefined && !marked) return whole;
    if (brackets && !isFormula(brackets, true)) return `[${brackets}]`;
    if (parentheses && !isFormula(parentheses, false)) return `(${parentheses})`;
    const display = dollars ?? brackets;
    if (code !== undefined) kept.push(`<code>${escapeHtml(code)}</code>`);
    else kept.push(renderTex(display ?? inline ?? parentheses, display !== undefined && !inlineOnly));
    return `\ue000${kept.length - 1}\ue001`;
  });
  return putBack(marked ? liteMarks(cut) : escapeHtml(cut), kept, '\ue000', '\ue001');
}
