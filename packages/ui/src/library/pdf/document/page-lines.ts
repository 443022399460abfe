import type { PdfDocument } from './open.ts';
import { type PageText, pageText, startOf } from './page-text.ts';

export interface TextLine {
  text: string;
  /** The largest font height among its runs, in document units. */
  size: number;
  /** Its baseline, as a share of the page's height from the top. */
  y: number;
}

/** Baselines that lie closer than this share of the page's height are one line. */
const SAME_LINE = 0.006;

function linesOf(text: PageText): TextLine[] {
  const lines: TextLine[] = [];
  let line: TextLine | undefined;
  for (const run of text.runs) {
    const { y } = startOf(text, run);
    if (!line || Math.abs(y - line.y) > SAME_LINE) {
      line = { text: '', size: 0, y };
      lines.push(line);
    }
    line.text += run.str;
    line.size = Math.max(line.size, Math.hypot(run.transform[2], run.transform[3]));
    if (run.hasEOL) line = undefined;
  }
  return lines.filter((each) => each.text.trim()).sort((a, b) => a.y - b.y);
}

/** The lines of every page from top to bottom; a page that can't be read has none. */
export const pageTextLines = (opened: PdfDocument): Promise<TextLine[][]> =>
  Promise.all(
    Array.from({ length: opened.numPages }, (_, index) => pageText(opened, index + 1).then(linesOf, () => [])),
  );
