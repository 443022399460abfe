import type { PageRect } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { useAppStore } from '../../frame/app/index.ts';
import { keepImageAfterOcr, ocrCard } from '../cards/index.ts';
import type { PdfDocument } from './document/open.ts';
import { renderPageRegion, stitchCrops } from './document/pictures.ts';
import type { PageRects } from './quotes/in-pdf.ts';

/** Characters that a font shows and no reader can name: the document does not say what its text is. */
const UNREADABLE = /[\u0000-\u0008\u000e-\u001f\ue000-\uf8ff\ufffd]/;
const MARGIN = 0.004;

const withText = (excerpt: string) => ({ excerpt });
const withTextOfPicture = (excerpt: string) => (keepImageAfterOcr.get() ? { excerpt } : { excerpt, image: undefined });

function boxAround(rects: readonly PageRect[]): PageRect {
  const left = Math.max(0, Math.min(...rects.map(([x]) => x)) - MARGIN);
  const top = Math.max(0, Math.min(...rects.map(([, y]) => y)) - MARGIN);
  const right = Math.min(1, Math.max(...rects.map(([x, , w]) => x + w)) + MARGIN);
  const bottom = Math.min(1, Math.max(...rects.map(([, y, , h]) => y + h)) + MARGIN);
  return [left, top, right - left, bottom - top];
}

/** Has a text excerpt read from its picture when the document's own text is not legible. */
export async function rereadText(card: string, opened: PdfDocument, places: readonly PageRects[], text: string) {
  if (!UNREADABLE.test(text)) return;
  const picture = async () => {
    const crops = await Promise.all(places.map(({ page, rects }) => renderPageRegion(opened, page, boxAround(rects))));
    return crops.length === 1 ? crops[0]! : stitchCrops(crops);
  };
  await ocrCard(card, picture, text, withText, tx('摘录先用 PDF 自带文字'));
}

/** Has the picture of an area read. The document's own text of that place, if it has any, is a hint. */
export const readAreaText = (card: string, picture: Uint8Array, text = ''): Promise<void> =>
  ocrCard(card, async () => picture, text, withTextOfPicture, text ? tx('摘录先用 PDF 自带文字') : tx('摘录保持不变'));

/** Whether pictures can be read here. */
export const useRecognition = (): boolean => useAppStore((app) => Boolean(app.platform?.ai));
