import type { ElementInfo, FocusInfo } from '../../page-scripts/index.ts';

/** Looks at the page that a call would touch, without changing anything on it. */
export interface PagePort {
  /** Null when no element has this number. Rejects with `PageHeld` while a person uses the page. */
  element(ref: number, tab?: string): Promise<ElementInfo | null>;
  focused(tab?: string): Promise<FocusInfo | null>;
  /** Null when the tab shows no page. */
  tabPage(tab?: string): Promise<{ url: string; host: string } | null>;
}

export class PageHeld extends Error {
  override name = 'PageHeld';
}

/** One of the two, with the address of the page. */
export interface PageFacts {
  element?: ElementInfo & { url: string };
  focus?: FocusInfo & { url: string };
}
