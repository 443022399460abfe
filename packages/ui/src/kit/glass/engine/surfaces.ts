import { isNarrow } from '../../appearance/index.ts';
import { isDarkScheme, type LensKind, lensFilterUrl } from '../lens/index.ts';
import { radiusOf, setVars } from '../motion/index.ts';

/** What is made of glass. A new feature joins by using one of the common controls, or the class `lg-pill`. */
const TABLE: [selector: string, kind: LensKind][] = [
  ['.modal, .settings, .search-box, .sheet-group, .approval-dock', 'sheet'],
  ['.menu, .composer-popup, .typography-popover, .web-choices, .sheet-cancel, .read-drawer, .board-tray', 'panel'],
  ['.export, .picked-bar, .ink-problem, .pdf-hint, .pdf-translation-status, .lg-label', 'panel'],
  ['.toast, .unsaved-notice, .update-banner, .cm-math-preview', 'panel'],
  ['.composer', 'dock'],
  ['.map-bar, .card-bar, .board-tools, .ink-group, .image-viewer-bar, .excerpt-popup, .md-format-bar', 'pill'],
  ['.zoom-bar:not(.ink-reader *), .chat-to-end, .lg-pill', 'pill'],
  ['.btn.p', 'tint'],
];
/** Only in the narrow layout do they lie over the page. */
const PANELS = '.sidebar, .inspector';

const table = (): typeof TABLE => (isNarrow() ? [...TABLE, [PANELS, 'sheet']] : TABLE);
export const surfaceSelector = (): string =>
  table()
    .map(([selector]) => selector)
    .join();

export const surfaces = new Map<HTMLElement, LensKind>();

export interface Lens {
  w: number;
  h: number;
  r: number;
  value: string;
}

const channelsOf = (colour: string) =>
  (colour.match(/[\d.]+/g) ?? [])
    .slice(0, 3)
    .map((part) => (Number(part) / (colour.startsWith('rgb') ? 255 : 1)).toFixed(3));

function tintSpec(style: CSSStyleDeclaration): string {
  const channels = [style.getPropertyValue('--lg-tint'), style.color].flatMap(channelsOf);
  return channels.length === 6 ? `${channels.join(' ')} 0.8 4.5` : '';
}

/** Nothing for a surface that is too small, or has no colour to take. */
export function applySurfaceLens(element: HTMLElement): Lens | undefined {
  const kind = surfaces.get(element);
  const { offsetWidth: w, offsetHeight: h } = element;
  if (!kind || w < 8 || h < 8) return undefined;
  const style = getComputedStyle(element);
  const spec = kind === 'tint' ? tintSpec(style) : '';
  if (kind === 'tint' && !spec) return undefined;
  // A layer would scroll away with the content or be cut off, so such a surface takes the filter itself.
  element.toggleAttribute('data-lg-own', style.overflow !== 'visible');
  // Another layout may have given it a position of its own since.
  element.removeAttribute('data-lg-static');
  element.toggleAttribute('data-lg-static', style.position === 'static');
  const [r, bend] = [Math.round(radiusOf(element)), Number(style.getPropertyValue('--lg-bend')) || 1];
  const dark = isDarkScheme() || element.closest('[data-lg-dark]') !== null;
  const value = lensFilterUrl(kind, w, h, r, bend, spec, dark);
  setVars(element, { lens: value, 'lens-tint': 'transparent' });
  return { w, h, r, value };
}

export const applyAllLenses = (): void => {
  for (const element of surfaces.keys()) applySurfaceLens(element);
};

const sizes = new ResizeObserver((entries) => {
  for (const { target } of entries) applySurfaceLens(target as HTMLElement);
});

export function releaseSurface(element: HTMLElement): void {
  surfaces.delete(element);
  sizes.unobserve(element);
  setVars(element, { lens: null, 'lens-tint': null });
  for (const mark of ['data-lg', 'data-lg-own', 'data-lg-static']) element.removeAttribute(mark);
}

/** Brings the registry up to date, and gives the surfaces that are new. */
export function scanGlassSurfaces(): HTMLElement[] {
  const found = new Set(
    [...document.querySelectorAll<HTMLElement>(surfaceSelector())].filter((element) => !element.closest('.lg-ghost')),
  );
  for (const element of surfaces.keys()) if (!found.delete(element)) releaseSurface(element);
  for (const element of found) {
    const [, kind] = table().find(([selector]) => element.matches(selector))!;
    surfaces.set(element, kind);
    element.dataset.lg = kind;
    sizes.observe(element);
  }
  for (const element of found) applySurfaceLens(element);
  return [...found];
}
