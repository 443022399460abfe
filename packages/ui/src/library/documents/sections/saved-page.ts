import { svgImageHtml } from '../../../text/markdown/index.ts';

const HIDDEN = '[hidden]:not([hidden="until-found"]), [style*="display:none" i], [style*="display: none" i]';
const PLACEHOLDER = /^(?:data:|$)/i;
/** Smaller drawings are signs on buttons. */
const LEAST_DRAWING = 64;

/** Of a formula that is there twice, as text for machines and as a picture of it, the text stays. */
function keepFormulasOnce(body: HTMLElement): void {
  for (const formula of body.querySelectorAll('math')) {
    const around = formula.closest('.katex, .mwe-math-element, mjx-container, .MathJax');
    for (const copy of around?.querySelectorAll('[aria-hidden="true"]') ?? [])
      if (!copy.contains(formula)) copy.remove();
  }
}

function drawingWidth(drawing: Element): number {
  const [, , width] = (drawing.getAttribute('viewBox') ?? '').split(/[\s,]+/).map(Number);
  return Number.parseFloat(drawing.getAttribute('width') ?? '') || width || 0;
}

/** A drawing is shown as a picture: its parts would lose the look that the page's style gave them. */
function drawingsToPictures(body: HTMLElement): void {
  for (const drawing of body.querySelectorAll('svg')) {
    if (drawing.parentElement?.closest('svg')) continue;
    const html = drawingWidth(drawing) < LEAST_DRAWING ? undefined : svgImageHtml(drawing.outerHTML, true);
    const made = html && new DOMParser().parseFromString(html, 'text/html').querySelector('img');
    if (!made) {
      drawing.remove();
      continue;
    }
    const image = body.ownerDocument.createElement('img');
    image.setAttribute('src', made.dataset.src ?? '');
    image.alt = drawing.querySelector('title')?.textContent ?? '';
    drawing.replaceWith(image);
  }
}

/**
 * Readies a saved page for losing its scripts and style sheets: what they hid goes, and pictures that they would have
 * loaded later get their addresses.
 */
export function settleSavedPage(body: HTMLElement): void {
  keepFormulasOnce(body);
  for (const element of body.querySelectorAll(HIDDEN)) if (!element.querySelector('math')) element.remove();
  for (const image of body.querySelectorAll('img')) {
    const later = image.dataset.src ?? image.dataset.original;
    if (later && PLACEHOLDER.test(image.getAttribute('src') ?? '')) image.setAttribute('src', later);
  }
  for (const anchor of body.querySelectorAll('a[name]:not([id])')) anchor.id = anchor.getAttribute('name') ?? '';
  drawingsToPictures(body);
}
