import type { InkNotebook } from './documents.ts';

/** The range of the spacing factor of lines, squares and dots. */
export const GAP_MIN = 0.5;
export const GAP_MAX = 2;

/** Height ÷ width of A4. */
export const DEFAULT_ASPECT = Math.SQRT2;
const DEFAULT_WIDTH = 210;

/** The spacing factor of a stored gap. */
export const gapFactor = (gap: unknown): number =>
  typeof gap === 'number' && gap > 0 ? Math.min(GAP_MAX, Math.max(GAP_MIN, gap)) : 1;

/** Lines keep their distance on paper of another size, so their share of its width changes. */
export const paperSizeFactor = (notebook: Pick<InkNotebook, 'size'>): number =>
  notebook.size ? DEFAULT_WIDTH / notebook.size.w : 1;
