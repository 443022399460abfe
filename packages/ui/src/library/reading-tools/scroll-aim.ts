/** Where a scroll in sight ends. */
export interface ScrollAim {
  top: number;
  /** A part of the way is skipped first. Browsers tell the end of that too. */
  skips: boolean;
}

export const isScrolledTo = ({ scrollTop, scrollHeight, clientHeight }: Element, top: number): boolean =>
  Math.abs(scrollTop - Math.min(top, scrollHeight - clientHeight)) <= 1;

/** For each `scrollend`: whether it is the end of the whole way, or of what has interrupted it. */
export function endsWay(view: Element, aim: ScrollAim): boolean {
  const isSkipped = aim.skips && !isScrolledTo(view, aim.top);
  aim.skips = false;
  return !isSkipped;
}
