import type { Package } from '../office-files/index.ts';
import { checkTexts, resolveAddress } from './book.ts';

/** What carries meaning in a book's own style. Its fonts, colours and margins give way to the reader's. */
const KEPT: Record<string, RegExp> = {
  'font-style': /^(?:italic|oblique|normal)$/,
  'font-weight': /^(?:bold|normal|[1-9]00)$/,
  'text-align': /^(?:center|right|left)$/,
  'vertical-align': /^(?:super|sub)$/,
};
const PER_EM: Record<string, number> = { em: 1, rem: 1, '%': 100, pt: 12, px: 16 };
/** Larger text, in em, is a title in all but name. */
const TITLE = 1.15;
const LONGEST_TITLE = 120;

type Look = Record<string, string>;

function lookOf(style: CSSStyleDeclaration): Look {
  const look: Look = {};
  for (const [name, allowed] of Object.entries(KEPT))
    if (allowed.test(style.getPropertyValue(name))) look[name] = style.getPropertyValue(name);
  const [, size, unit = ''] = /^([\d.]+)(\D+)$/.exec(style.fontSize) ?? [];
  const em = Number(size) / (PER_EM[unit] ?? Number.NaN);
  if (em >= TITLE) look['font-size'] = `${Math.min(em, 2).toFixed(2)}em`;
  // Where nothing runs to the left, it only names the usual side.
  if (look['text-align'] === 'left') look['text-align'] = 'start';
  return look;
}

const SIZED = 'h1, h2, h3, h4, h5, h6, [style*="font-size"]';

/** Sizes must not multiply, nor set a whole chapter larger than the reader chose. */
const mayGrow = (element: Element): boolean =>
  element.textContent.length <= LONGEST_TITLE && !element.closest(SIZED) && !element.querySelector(SIZED);

function readRules(css: string): [selector: string, look: Look][] {
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(css.replace(/@import[^;]*;/g, ''));
  return [...sheet.cssRules]
    .filter((rule) => rule instanceof CSSStyleRule)
    .map(({ selectorText, style }): [string, Look] => [selectorText, lookOf(style)])
    .filter(([selector, look]) => Object.keys(look).length > 0 && !selector.includes('|'));
}

/**
 * Many books mark italics and titles only by classes. The returned function notes what the style sheets say of a chapter,
 * and gives the function that writes it onto the elements once they are cleaned.
 */
export function createEmphasis(archive: Package): (body: HTMLElement, path: string) => () => void {
  const sheets = new Map<string, ReturnType<typeof readRules>>();
  function rulesOf(source: Element, from: string) {
    if (source.localName === 'style') return readRules(source.textContent);
    const path = resolveAddress(source.getAttribute('href') ?? '', from)?.path ?? '';
    try {
      checkTexts(archive, path);
      if (!sheets.has(path)) sheets.set(path, readRules(archive.text(path) ?? ''));
    } catch {
      // The text can be read without it.
    }
    return sheets.get(path) ?? [];
  }
  return (body, path) => {
    const looks = new Map<HTMLElement, Look>();
    const add = (element: HTMLElement, look: Look) => looks.set(element, { ...looks.get(element), ...look });
    for (const source of body.ownerDocument.querySelectorAll('style, link[rel="stylesheet"]'))
      for (const [selector, look] of rulesOf(source, path))
        for (const element of body.querySelectorAll<HTMLElement>(selector)) add(element, look);
    for (const element of body.querySelectorAll<HTMLElement>('[style]')) add(element, lookOf(element.style));
    return () => {
      for (const [element, look] of looks) {
        if (look['font-size'] && !mayGrow(element)) delete look['font-size'];
        for (const [name, value] of Object.entries(look)) element.style.setProperty(name, value);
      }
    };
  };
}
