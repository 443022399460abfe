import { cutIntoWords, loadedFonts } from '../document/glyph-places.ts';
import { loadPdfLibrary, type PdfPage } from '../document/open.ts';
import { type PageText, startOf, type TextRun } from '../document/page-text.ts';
import { textWidth } from '../document/text-width.ts';

/**
 * The runs that belong to each slice of a page, in their order. Every run is in exactly one, so that a selection over
 * slices has no text twice; what a fold hides goes with the slice below it, out of sight.
 */
export function shareRuns(text: PageText, ends: number[]): TextRun[][] {
  const shares: TextRun[][] = ends.map(() => []);
  let last = 0;
  for (const run of text.runs) {
    if (run.str) {
      const { y } = startOf(text, run);
      last = ends.findIndex((end) => y < end);
      if (last < 0) last = ends.length - 1;
    }
    shares[last]!.push(run);
  }
  return shares;
}

/** Text is measured this large, where no rounding to pixels shows. */
const MEASURED_AT = 8;

/** Lays selectable text over a drawn page. Its size follows the `--total-scale-factor` around it. */
export async function layText(
  container: HTMLElement,
  page: PdfPage,
  { styles, lang }: PageText,
  runs: TextRun[],
): Promise<void> {
  const { TextLayer } = await loadPdfLibrary();
  container.replaceChildren();
  // The renderer measures in this language, and it decides which fonts stand in for the document's.
  container.lang = lang ?? '';
  const viewport = page.getViewport({ scale: MEASURED_AT });
  const own = loadedFonts();
  const items = runs.flatMap((run) => cutIntoWords(run, styles, own));
  const layer = new TextLayer({ textContentSource: { items, styles, lang }, container, viewport });
  await layer.render();
  stretchBlanks(layer.textDivs, items, styles);
}

/** The renderer fits words to their width; the blanks between them have to reach from one to the next. */
function stretchBlanks(spans: HTMLElement[], runs: TextRun[], styles: PageText['styles']): void {
  const widths = new Map<string, number>();
  runs.forEach(({ str, transform, fontName }, index) => {
    const next = runs[index + 1]?.transform;
    const room = next && next[5] === transform[5] ? next[4] - transform[4] : 0;
    if (str !== ' ' || room <= 0) return;
    const blank = widths.get(fontName) ?? textWidth(styles[fontName]?.fontFamily ?? 'serif', ' ');
    widths.set(fontName, blank);
    const natural = blank * Math.hypot(transform[2], transform[3]);
    if (natural > 0) spans[index]?.style.setProperty('--scale-x', String(room / natural));
  });
}
