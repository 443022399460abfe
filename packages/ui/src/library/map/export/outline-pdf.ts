/*
 * Builds a complete HTML document from outline entries, for printing. Each entry becomes a section
 * as a string; the sections are then parsed into a detached element, where formulas, pictures and
 * folded texts are finished, and written out again with the styles they need inside the page.
 */
import { getLang } from '@lumivane/core/i18n';
import { escapeHtml, loadPrintFonts, loadTypesetter } from '../../../kit/typeset/index.ts';
import { cardMdToHtml, finishMarkdown, liteMarkdown } from '../../../text/markdown/index.ts';
import { inlineBlobImages } from '../../exporting/index.ts';
import type { OutlineEntry, OutlineText } from './outline.ts';
import style from './outline-pdf.css?inline';

const DEEPEST = 6;

/** The page's own rules for formulas. */
const formulaRules = (): string =>
  [...document.styleSheets]
    .flatMap((sheet) => [...sheet.cssRules])
    .filter((rule) => rule instanceof CSSStyleRule && rule.selectorText.includes('katex'))
    .map((rule) => rule.cssText)
    .join('\n');

/**
 * Renders one text and gives its pictures their addresses. Those written as `data:` or `blob:` are
 * used directly, others are looked up in `pictures`, and one that is not found gives way to its
 * alternative text.
 */
function textHtml({ text, note, pictures }: OutlineText): string {
  const place = Object.assign(document.createElement('div'), { className: note ? 'note' : 'excerpt' });
  place.innerHTML = cardMdToHtml(text);
  for (const image of place.querySelectorAll<HTMLImageElement>('img[data-src]')) {
    const written = image.dataset.src!;
    const picture = /^(?:data|blob):/.test(written) ? written : pictures?.get(written);
    if (picture) image.src = picture;
    else image.replaceWith(image.alt);
  }
  return place.outerHTML;
}

/** An outline as a page of its own, to be printed. */
export async function outlineHtml(title: string, entries: readonly OutlineEntry[]): Promise<string> {
  await loadTypesetter();
  const body = entries.map(({ depth, title: name, color, pieces }) => {
    // Depth 0 gives `level-0` with an `h1`. Depth 5 gives `level-5` with an `h6`, and from depth 6
    // on both stay at 6, as HTML has no deeper heading.
    const level = Math.min(depth, DEEPEST);
    const inside = pieces.map((piece) => {
      if ('picture' in piece) return `<img src="${piece.picture}" alt="">`;
      if ('source' in piece) return `<div class="source"><bdi dir="ltr">${escapeHtml(piece.source)}</bdi></div>`;
      return textHtml(piece);
    });
    const heading = name ? `<h${Math.min(level + 1, 6)}>${liteMarkdown(name, true)}</h${Math.min(level + 1, 6)}>` : '';
    // The colour goes into the attribute unescaped, so only word characters are let through: `red`
    // is kept, `#f00` is left out.
    const own = color && /^\w+$/.test(color) ? ` data-color="${color}"` : '';
    return `<section class="level-${level}" dir="auto"${own}>${heading}${inside.join('')}</section>`;
  });
  // The steps below work on elements, so the joined strings are parsed first.
  const page = Object.assign(document.createElement('div'), { innerHTML: body.join('\n') });
  await finishMarkdown(page);
  await inlineBlobImages(page);
  // Nobody can unfold a text on paper.
  for (const text of page.querySelectorAll('details')) text.open = true;
  // Read only after all changes to the elements; the opened `details` are written with their
  // `open` attribute.
  const html = page.innerHTML;
  // Pages without formulas skip the print fonts and the copied rules.
  const formulas = html.includes('class="katex') ? (await loadPrintFonts()).mathPrintCss() + formulaRules() : '';
  // The outline's own style comes last, so it wins over formula rules of equal weight.
  return `<!doctype html><html lang="${getLang()}"><head><meta charset="utf-8"><title>${escapeHtml(title)}</title><style>${formulas}${style}</style></head><body>${html}</body></html>`;
}
