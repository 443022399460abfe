/**
 * Compares the right edge of the last child that has a width, apart from the skipped classes, with
 * the toolbar's edge inside its padding, tolerating half a pixel.
 */
const SKIPPED = ['menu-backdrop', 'mu-roll-gap'];

/** Whether a toolbar's content sticks out on the right. */
export function toolbarOverflows(toolbar: HTMLElement): boolean {
  const edge = toolbar.getBoundingClientRect().right - Number.parseFloat(getComputedStyle(toolbar).paddingRight || '0');
  const last = [...toolbar.children].findLast(
    (child) => !SKIPPED.some((name) => child.classList.contains(name)) && child.getBoundingClientRect().width > 0,
  );
  return last !== undefined && last.getBoundingClientRect().right > edge + 0.5;
}
