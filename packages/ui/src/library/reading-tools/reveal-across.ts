/** Pixels that stay free beside what is shown. */
const MARGIN = 24;

/** Scrolls sideways to a stretch that is not wholly in sight; its ends are given in pixels of the window. */
export function revealAcross(scroller: Element, left: number, right: number): void {
  const room = scroller.clientWidth;
  const start = scroller.getBoundingClientRect().left + scroller.clientLeft;
  if (left >= start && right <= start + room) return;
  scroller.scrollLeft += left - start - Math.max(MARGIN, (room - (right - left)) / 2);
}
