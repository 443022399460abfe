import type { TranslationInsert } from '../pages/pieces.ts';

/** A translation shown in a page, of one paragraph or of the whole page. It lasts as long as the reader. */
export interface Translated extends TranslationInsert {
  page: number;
  /** Where its paragraph lies; none for a whole page. */
  original?: { top: number; bottom: number };
  st?: 'loading';
  text: string;
  /** The formulas that the text's placeholders stand for. */
  tex: string[];
  /** The text is Markdown. */
  md?: boolean;
  /** The size of the original's letters as a share of the page's height, and its edges as shares of the width. */
  fs: number;
  x0: number;
  x1: number;
}

/** A translation under way. */
export interface TranslationWork {
  page: number;
  stop: AbortController;
}

/** Why a translation came to nothing. Only a failure can be tried again. */
export interface TranslationProblem {
  text: string;
  retry?: () => void;
}
