import { preference } from '../../kit/preferences/index.ts';

/** Whether typing in formulas expands snippets, previews the formula and moves through its places. */
export const latexSuite = preference('latex-suite', true);
