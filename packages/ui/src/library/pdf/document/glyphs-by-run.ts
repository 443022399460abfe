import type { DrawnGlyph } from './drawn-glyphs.ts';
import type { TextRun } from './page-text.ts';

/** So near to a run's place stands its first glyph, as a share of the font's size. */
const SAME = 0.02;

export const sizeOf = ({ transform }: TextRun): number => Math.hypot(transform[2], transform[3]);

/** A place as seen from where a run begins: how far along its baseline, and how far from that. */
export function seenFrom(
  { transform }: TextRun,
  { x, y }: Pick<DrawnGlyph, 'x' | 'y'>,
): { ahead: number; aside: number } {
  const [a = 1, b = 0, , , x0 = 0, y0 = 0] = transform as number[];
  const length = Math.hypot(a, b) || 1;
  return { ahead: ((x - x0) * a + (y - y0) * b) / length, aside: Math.abs((y - y0) * a - (x - x0) * b) / length };
}

/** The glyphs of each run, with the blanks before it: those from its place on to where the next run begins. */
export function glyphsByRun(runs: readonly TextRun[], glyphs: readonly DrawnGlyph[]): Map<TextRun, DrawnGlyph[]> {
  const starts: { run: TextRun; start: number; blanks: number }[] = [];
  let next = 0;
  for (const run of runs) {
    if (!run.str.trim()) continue;
    const slack = SAME * sizeOf(run);
    const isAtStart = (glyph: DrawnGlyph) => {
      const { ahead, aside } = seenFrom(run, glyph);
      return Math.abs(ahead) < slack && aside < slack;
    };
    const isStart = (glyph: DrawnGlyph) => glyph.str.trim() !== '' && (glyph.parts ?? [glyph]).some(isAtStart);
    let start = next;
    while (start < glyphs.length && !isStart(glyphs[start]!)) start++;
    if (start === glyphs.length) continue;
    next = start + 1;
    let blanks = 0;
    while (glyphs[start - blanks - 1]?.str.trim() === '') blanks++;
    starts.push({ run, start, blanks });
  }
  return new Map(
    starts.map(({ run, start, blanks }, at) => [run, glyphs.slice(start - blanks, starts[at + 1]?.start)]),
  );
}

/** Where along a line the middles of its blanks lie: some programs draw them apart from the words. */
export const placesOf = (blanks: readonly DrawnGlyph[], first: TextRun): number[] =>
  blanks.flatMap((blank) => {
    const { ahead, aside } = seenFrom(first, blank);
    return aside < sizeOf(first) / 2 ? [ahead + blank.width / 2] : [];
  });
