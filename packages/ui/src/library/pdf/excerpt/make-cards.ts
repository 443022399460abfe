/*
 * Makes cards, or subjects for a question, from selected text or a drawn area. A selection brings
 * its text and rectangles along, while an area is first rendered to a single picture. The popup's
 * state is the input in both cases, and it is cleared once it has been taken over. Reading the
 * text again from the page comes after the card has been added, so the card doesn't wait for it.
 */
import type { PdfAnchor } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { useAppStore } from '../../../frame/app/index.ts';
import { addExcerptCard } from '../../cards/index.ts';
import type { AskSubject } from '../../reading/index.ts';
import { lastColor, writeNote } from '../../reading-tools/index.ts';
import { textInRect } from '../document/page-text.ts';
import { renderPageRegion, stitchCrops } from '../document/pictures.ts';
import type { PageRects } from '../quotes/in-pdf.ts';
import { readAreaText, rereadText } from '../recognition.ts';
import type { AreaPopupState, Segment, SelectionPopupState } from '../state/excerpt.ts';
import type { Reader } from '../state/reader.ts';
import { cleanSelectedText, runningMarkdown } from './selected-text.ts';

const QUOTE = 200;

/** Makes a card of the selected text; with `focusNote` its note is ready to be written. */
export async function excerptSelection(reader: Reader, color: string, focusNote = false): Promise<void> {
  // Read before the card is added, because the popup's state is cleared further down while its
  // text and places are still needed.
  const { selectionPopup: selected, opened } = reader.store.getState();
  if (!selected) return;
  const { page, rects, more, text, excerpt } = selected;
  // Only the anchor's quote is cut to 200 characters; the card's excerpt and the later rereading
  // get the full text.
  const anchor: PdfAnchor = { type: 'pdf', page, rects, quote: text.slice(0, QUOTE), ...(more && { more }) };
  lastColor.set(color);
  const added = await addExcerptCard({ set: reader.set, source: reader.path, color, excerpt, anchor });
  // What could not become a card stays selected.
  if (!added) return;
  getSelection()?.removeAllRanges();
  reader.store.setState({ selectionPopup: null });
  // Not awaited, so the note can be opened while the text is still being read again.
  if (opened) void rereadText(added.card, opened, [{ page, rects }, ...(more ?? [])], text);
  if (focusNote) writeNote(added.card);
}

/**
 * Gathers the rectangles of each page in the order in which pages first appear, since a map keeps
 * its order of insertion. Two parts of page 1 around a fold and one of page 2 give two groups,
 * with two rectangles and one.
 */
function groupByPage(segments: Segment[]): PageRects[] {
  const pages = new Map<number, PageRects>();
  for (const { page, rect } of segments) {
    const group = pages.get(page) ?? { page, rects: [] };
    group.rects.push(rect);
    pages.set(page, group);
  }
  return [...pages.values()];
}

/**
 * The crops are rendered at the same time but keep the order of the segments, so they are stitched
 * from top to bottom.
 */
async function areaPicture(opened: Parameters<typeof renderPageRegion>[0], segments: Segment[]): Promise<Uint8Array> {
  const crops = await Promise.all(segments.map(({ page, rect }) => renderPageRegion(opened, page, rect)));
  return crops.length === 1 ? crops[0]! : stitchCrops(crops);
}

/**
 * The subject is built from the arguments, so clearing the selection and its popup first loses
 * nothing.
 */
export function selectionSubject(reader: Reader, { page, text }: SelectionPopupState): AskSubject {
  getSelection()?.removeAllRanges();
  reader.store.setState({ selectionPopup: null });
  return { selection: { source: reader.path, page, text } };
}

export async function areaSubject(reader: Reader, { segments }: AreaPopupState): Promise<AskSubject> {
  reader.store.setState({ areaPopup: null });
  const png = await areaPicture(reader.store.getState().opened!, segments);
  return { picture: new Blob([png as Uint8Array<ArrayBuffer>]) };
}

/** Makes a card with the picture of an area; `recognise` also has its text read. */
export async function excerptArea(reader: Reader, area: AreaPopupState, recognise = false): Promise<void> {
  const { opened } = reader.store.getState();
  reader.store.setState({ areaPopup: null });
  // A colour chosen in the popup wins over these defaults.
  const { segments, color = recognise ? 'yellow' : 'blue' } = area;
  // The first page becomes the anchor's own place, and further pages go into its `more`, which is
  // left out if there are none.
  const [first, ...more] = groupByPage(segments);
  if (!opened || !first) return;
  try {
    const image = await areaPicture(opened, segments);
    const anchor: PdfAnchor = { type: 'pdf', ...first, ...(more.length > 0 && { more }) };
    // Without recognition no text is gathered; the joined text is then empty, `excerpt` becomes
    // undefined, and the card holds just the picture.
    const texts = recognise ? segments.map(({ page, rect }) => textInRect(opened, page, rect)) : [];
    // The document's own text stands in until the picture was read.
    const text = cleanSelectedText((await Promise.all(texts)).join('\n'));
    const excerpt = runningMarkdown(text) || undefined;
    const added = await addExcerptCard({ set: reader.set, source: reader.path, color, image, excerpt, anchor });
    if (added && recognise) await readAreaText(added.card, image, text);
  } catch {
    useAppStore.getState().showToast(tx('这块区域没能摘录下来'));
  }
}
