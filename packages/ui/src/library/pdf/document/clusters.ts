import type { DrawnGlyph } from './drawn-glyphs.ts';
import { placesOf, seenFrom, sizeOf } from './glyphs-by-run.ts';
import type { TextRun } from './page-text.ts';

/** Letters of South and Southeast Asia, of which several are drawn as one sign, or in another order than they are read. */
export const CLUSTERED = /[\u0900-\u109f\u1780-\u17ff]/;

/** A gap that parts words on pages that draw no blanks, as a share of the font's size. */
const GAP = 0.16;

const lettersIn = (runs: readonly TextRun[]): number =>
  runs.reduce((sum, { str }) => sum + (str.match(/\p{L}/gu)?.length ?? 0), 0);

/** Whether a line still has its words: what some programs write about their glyphs fits only a part of them. */
export const keepsWords = (read: readonly TextRun[], line: readonly TextRun[]): boolean =>
  lettersIn(read) * 4 >= lettersIn(line) * 3;

/**
 * Gives a line with such letters the texts of its glyphs. The renderer takes some of them for marks without width, and
 * then finds blanks within words. `blanks` are those that the page draws, some of them apart from their words.
 */
export function readClusters(
  line: TextRun[],
  glyphs: ReadonlyMap<TextRun, readonly DrawnGlyph[]>,
  blanks: readonly DrawnGlyph[],
): TextRun[] {
  const [first] = line as [TextRun];
  const size = sizeOf(first);
  const places = placesOf(blanks, first);
  let end = Number.NaN;
  const isBlankBefore = (left: number) =>
    blanks.length > 0 ? places.some((place) => place > end && place < left) : left - end > GAP * size;
  const read = line.flatMap((run): TextRun[] => {
    const own = (glyphs.get(run) ?? []).filter(({ str }) => str.trim());
    const [a = 1, b = 0, c = 0, d = 1, x = 0, y = 0] = run.transform as number[];
    const shown: TextRun = { ...run, str: '', width: 0 };
    const before: TextRun[] = [];
    for (const glyph of own) {
      const left = seenFrom(first, glyph).ahead;
      if (isBlankBefore(left)) {
        const gap = left - end;
        const back = gap / (Math.hypot(a, b) || 1);
        if (shown.str) shown.str += ' ';
        else
          before.push({
            ...run,
            str: ' ',
            width: gap,
            hasEOL: false,
            transform: [a, b, c, d, x - a * back, y - b * back],
          });
      }
      shown.str += glyph.str;
      shown.width = Math.max(shown.width, seenFrom(run, glyph).ahead + glyph.width);
      end = left + glyph.width;
    }
    return [...before, shown];
  });
  return keepsWords(read, line) ? read : line;
}
