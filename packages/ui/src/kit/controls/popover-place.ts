import { safeAreaTop } from '../appearance/index.ts';
import { installEscape } from './layers.ts';

/** How far menus and popovers stay from the window's edges, in pixels. */
const MARGIN = 8;

/** Moves a fixed or absolute popover into the window, and limits what is larger than it. */
export function fitPopover(element: HTMLElement): void {
  if (!element.isConnected) return;
  const { position } = getComputedStyle(element);
  if (position !== 'fixed' && position !== 'absolute') return;
  const { style, dataset } = element;
  style.translate = '';
  if (dataset.kmFit !== undefined) {
    style.maxWidth = '';
    style.maxHeight = '';
    style.overflowY = '';
    delete dataset.kmFit;
  }
  const top = MARGIN + safeAreaTop();
  const right = window.innerWidth - MARGIN;
  const bottom = window.innerHeight - MARGIN;
  if (element.offsetWidth > right - MARGIN) {
    style.maxWidth = `${right - MARGIN}px`;
    dataset.kmFit = '';
  }
  if (element.offsetHeight > bottom - top) {
    style.maxHeight = `${bottom - top}px`;
    style.overflowY = 'auto';
    dataset.kmFit = '';
  }
  const box = element.getBoundingClientRect();
  if (box.width === 0 || box.height === 0) return;
  const left = Math.max(MARGIN, Math.min(box.left, right - box.width));
  const above = Math.max(top, Math.min(box.top, bottom - box.height));
  const [x, y] = [Math.round(left - box.left), Math.round(above - box.top)];
  if (x !== 0 || y !== 0) style.translate = `${x}px ${y}px`;
}

/** Places a menu that has its own top and left: above its point when there is no room below. */
export function clampMenu(menu: HTMLElement): void {
  const { offsetWidth: width, offsetHeight, style } = menu;
  if (width === 0 || offsetHeight === 0) return;
  const topLimit = MARGIN + safeAreaTop();
  const bottom = window.innerHeight - MARGIN;
  const right = window.innerWidth - MARGIN;
  const height = Math.min(offsetHeight, bottom - topLimit);
  if (height < offsetHeight) {
    style.maxHeight = `${height}px`;
    style.overflowY = 'auto';
  }
  const box = menu.getBoundingClientRect();
  const wanted = Number.parseFloat(style.top) || box.top;
  if (box.top + height > bottom) {
    const above = wanted - height;
    style.top = `${above >= topLimit ? above : Math.max(topLimit, bottom - height)}px`;
  }
  if (box.left + width > right) style.left = `${Math.max(MARGIN, right - width)}px`;
  else if (box.left < MARGIN) style.left = `${MARGIN}px`;
}

/** The menus in what was just added to the page. */
function menusIn(records: MutationRecord[]): HTMLElement[] {
  return records
    .flatMap(({ addedNodes }) => [...addedNodes])
    .filter((node) => node instanceof HTMLElement)
    .flatMap((element) => [
      ...(element.classList.contains('menu') ? [element] : []),
      ...element.querySelectorAll<HTMLElement>('.menu'),
    ]);
}

const watchers: ((menus: HTMLElement[]) => void)[] = [];

function onAdded(then: (menus: HTMLElement[]) => void): void {
  watchers.push(then);
  if (watchers.length > 1) return;
  new MutationObserver((records) => {
    const menus = menusIn(records);
    if (menus.length > 0) for (const watcher of watchers) watcher(menus);
  }).observe(document.body, { childList: true, subtree: true });
}

const SETTLED = 220;
let fitting = false;

/** Keeps every menu inside the window, also after it has grown or the window has shrunk. */
export function installMenuFitting(): void {
  if (fitting || typeof MutationObserver === 'undefined') return;
  fitting = true;
  installEscape();
  const fit = (menus: Iterable<HTMLElement>) => {
    for (const menu of menus) fitPopover(menu);
  };
  // It also tells of a menu that has left the page.
  const sizes = new ResizeObserver((entries) => {
    const menus = entries.map(({ target }) => target as HTMLElement);
    for (const menu of menus) if (!menu.isConnected) sizes.unobserve(menu);
    requestAnimationFrame(() => fit(menus));
  });
  onAdded((menus) => {
    for (const menu of menus) sizes.observe(menu);
    requestAnimationFrame(() => fit(menus));
    setTimeout(() => fit(menus), SETTLED);
  });
  let pending = false;
  window.addEventListener('resize', () => {
    if (pending) return;
    pending = true;
    requestAnimationFrame(() => {
      pending = false;
      fit(document.querySelectorAll<HTMLElement>('.menu'));
    });
  });
}

let clamping = false;

/** Places every menu that opens inside a backdrop by its own top and left. */
export function installMenuClamp(): void {
  if (clamping || typeof MutationObserver === 'undefined') return;
  clamping = true;
  onAdded((menus) => {
    requestAnimationFrame(() => {
      for (const menu of menus) if (menu.parentElement?.classList.contains('menu-backdrop')) clampMenu(menu);
    });
  });
}
