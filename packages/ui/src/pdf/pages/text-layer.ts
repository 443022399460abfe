import { loadPdfLibrary, type PdfPage } from '../document/open.ts';
import { type PageText, startOf, type TextRun } from '../document/page-text.ts';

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
  items: TextRun[],
): Promise<void> {
  const { TextLayer } = await loadPdfLibrary();
  container.replaceChildren();
  // The renderer measures in this language, and it decides which fonts stand in for the document's.
  container.lang = lang ?? '';
  const viewport = page.getViewport({ scale: MEASURED_AT });
  await new TextLayer({ textContentSource: { items, styles, lang }, container, viewport }).render();
}
