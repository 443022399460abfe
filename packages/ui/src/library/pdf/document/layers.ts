import { loadPdfLibrary, type PdfDocument, type PdfPage } from './open.ts';
import type { TextRun } from './page-text.ts';

type Layers = Awaited<ReturnType<PdfDocument['getOptionalContentConfig']>>;

const configurations = new WeakMap<PdfDocument, Promise<Layers | null>>();

/** The document's layers where some of them are off; null for all others, whose text needs no second look. */
function hidingLayers(opened: PdfDocument): Promise<Layers | null> {
  const known = configurations.get(opened);
  if (known) return known;
  const reading = opened
    .getOptionalContentConfig()
    .then((layers) => ([...layers].some(([, { visible }]) => !visible) ? layers : null));
  configurations.set(opened, reading);
  return reading;
}

/** The letters that a page draws, in its content's order, and of each whether its layer is off. */
async function drawnLetters(page: PdfPage, layers: Layers): Promise<{ letters: string; isOff: boolean[] }> {
  const { OPS, AnnotationMode, normalizeUnicode } = await loadPdfLibrary();
  const { fnArray, argsArray } = await page.getOperatorList({ annotationMode: AnnotationMode.DISABLE });
  const around: boolean[] = [];
  const isOff: boolean[] = [];
  let letters = '';
  fnArray.forEach((operation, at) => {
    const [first, second] = argsArray[at] ?? [];
    if (operation === OPS.beginMarkedContent) around.push(false);
    else if (operation === OPS.beginMarkedContentProps) around.push(first === 'OC' && !layers.isVisible(second));
    else if (operation === OPS.endMarkedContent) around.pop();
    else if (operation === OPS.showText) {
      const text = (first as ({ unicode?: string } | number | null)[])
        .map((glyph) => (typeof glyph === 'object' ? (glyph?.unicode ?? '') : ''))
        .join('');
      const written = normalizeUnicode(text).replace(/\s+/g, '');
      letters += written;
      for (let count = 0; count < written.length; count++) isOff.push(around.includes(true));
    }
  });
  return { letters, isOff };
}

const sorted = (text: string): string => [...text].sort().join('');

/** The runs without those of layers that are switched off: nobody sees them. */
export async function withoutHiddenLayers(opened: PdfDocument, page: PdfPage, runs: TextRun[]): Promise<TextRun[]> {
  const layers = await hidingLayers(opened);
  if (!layers) return runs;
  const { letters, isOff } = await drawnLetters(page, layers);
  let at = 0;
  return runs.filter(({ str }) => {
    const written = str.replace(/\s+/g, '');
    if (!written) return true;
    const next = letters.slice(at, at + written.length);
    // Text that runs from right to left comes in another order.
    const start = next === written || sorted(next) === sorted(written) ? at : letters.indexOf(written, at);
    if (start < 0) return true;
    at = start + written.length;
    return !isOff[start];
  });
}
