import type { TextRun } from './page-text.ts';

const SPACING = '`´ˆ˜¯˘˙¨˚˝ˇ¸';
const COMBINING = '\u0300\u0301\u0302\u0303\u0304\u0306\u0307\u0308\u030a\u030b\u030c\u0327';
const DOTTED: Record<string, string> = { ı: 'i', ȷ: 'j' };

/** In shares of the font's size. */
const LEAST_OVERLAP = 0.2;
const MOST_OVERLAP = 1.1;
const HIGHEST = 0.5;

/**
 * TeX's older fonts have no accented letters: it draws the accent, goes back and draws the letter. This puts such an
 * accent onto its letter, so that "Müller" is found and excerpted as it reads.
 */
export function joinAccents(runs: readonly TextRun[]): void {
  runs.forEach((run, at) => {
    const letters = runs[at + 1];
    const accent = COMBINING[SPACING.indexOf(run.str.at(-1) ?? ' ')];
    if (!accent || run.hasEOL || letters?.fontName !== run.fontName || !/^\p{L}/u.test(letters.str)) return;
    const [a = 1, b = 0, c = 0, d = 1, x = 0, y = 0] = run.transform as number[];
    const [size, along] = [Math.hypot(c, d), Math.hypot(a, b)];
    const [dx, dy] = [letters.transform[4] - x, letters.transform[5] - y];
    const start = (dx * a + dy * b) / along;
    const overlap = (run.width - start) / size;
    const isOver = Math.abs(dy * a - dx * b) / along < HIGHEST * size;
    if (!isOver || !(overlap > LEAST_OVERLAP && overlap < MOST_OVERLAP)) return;
    run.str = run.str.slice(0, -1);
    run.width = run.str ? Math.max(0, start) : 0;
    const [first = '', ...rest] = letters.str;
    letters.str = ((DOTTED[first] ?? first) + accent).normalize() + rest.join('');
  });
}
