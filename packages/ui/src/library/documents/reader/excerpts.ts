/*
 * Turns a selection or a picture into a card in two stages. A popup state is first put in the
 * store with the section and offsets; once a colour is chosen, the card is made from that state
 * and not from the live selection. Offsets count within the text of one section, which is why a
 * selection must be cut to a single section first. The two popups exclude each other.
 */
import type { DocAnchor } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { cleanErrorText, useAppStore } from '../../../frame/app/index.ts';
import { addExcerptCard } from '../../cards/index.ts';
import { imagePng } from '../../image-viewer/index.ts';
import { BELOW_FINGERS, lastColor, writeNote } from '../../reading-tools/index.ts';
import { withWholeFormulas } from '../text/formulas.ts';
import { selectionToMarkdown } from '../text/selection-markdown.ts';
import { type DocReading, type PendingImage, sectionText } from './reader.ts';

/**
 * Longest quote kept with an anchor, in characters. It serves to find the text again and need not
 * cover the whole excerpt.
 */
const QUOTE = 200;

const sectionAround = (node: Node): HTMLElement | null =>
  (node instanceof Element ? node : node.parentElement)?.closest<HTMLElement>('.doc-section') ?? null;

/**
 * Offers to excerpt what is selected, above it or, clear of fingers, below. A selection over several sections ends with
 * its first one.
 */
export function openDocSelectionPopup(reading: DocReading, selection: Selection, isBelow = false): void {
  // Cloned because moving the end of the live range would change what the user sees selected.
  const range = selection.getRangeAt(0).cloneRange();
  const element = sectionAround(range.startContainer);
  if (!element || !reading.text.current?.contains(element)) return;
  // The new end lies after the section's last child, so the rest of the first section stays
  // included.
  if (!element.contains(range.endContainer)) range.setEnd(element, element.childNodes.length);
  // Done before the offsets are taken, so that the anchor and the excerpt cover the same widened
  // range.
  const whole = withWholeFormulas(range);
  const section = Number(element.dataset.section);
  const shown = sectionText(reading, section);
  if (!shown) return;
  const start = shown.offsetOf(whole.startContainer, whole.startOffset);
  const end = shown.offsetOf(whole.endContainer, whole.endOffset);
  const text = selectionToMarkdown(whole);
  // A selection without text or extent opens no popup; an anchor whose end equals its start would
  // be read as a picture.
  if (text === '' || end <= start) return;
  const { left, width, top, bottom } = whole.getBoundingClientRect();
  const place = isBelow ? { y: bottom + BELOW_FINGERS } : { y: top, bottom };
  reading.store.setState({
    selectionPopup: { section, start, end, text, x: left + width / 2, ...place },
    imagePopup: null,
  });
}

/** Makes a card of the selected text; with `openNote` its note is ready to be written. */
export async function excerptDocSelection(reading: DocReading, color: string, openNote = false): Promise<void> {
  const { selectionPopup: pending } = reading.store.getState();
  if (!pending) return;
  const { section, start, end, text } = pending;
  // From 1000 to 1500 the quote is characters 1000 to 1200; from 1000 to 1080 it is all 80. If the
  // section's text is gone, the quote is empty.
  const quote = String(sectionText(reading, section) ?? '').slice(start, Math.min(end, start + QUOTE));
  const anchor: DocAnchor = { type: 'doc', section, start, end, quote };
  lastColor.set(color);
  const added = await addExcerptCard({ set: reading.set, source: reading.path, color, excerpt: text, anchor });
  // What could not become a card stays selected.
  if (!added) return;
  getSelection()?.removeAllRanges();
  reading.store.setState({ selectionPopup: null });
  // Follows the closing of the popup, and needs the key of the card that was just added.
  if (openNote) writeNote(added.card);
}

async function readPng(image: HTMLImageElement): Promise<Uint8Array> {
  const png = await imagePng(image).catch(() => null);
  // A failed conversion and an empty picture end in the same error, which the caller shows as a
  // toast.
  if (!png?.size) throw new Error(tx('图片无法读取'));
  return new Uint8Array(await png.arrayBuffer());
}

/** Makes a card with a picture of the text. */
export async function excerptDocImage(reading: DocReading, { section, at, image }: PendingImage): Promise<void> {
  // Closed before the picture is read, so the popup does not linger while that takes its time.
  reading.store.setState({ imagePopup: null });
  // Equal start and end mark the anchor as that of a picture; useHighlights tells it from text by
  // this.
  const anchor: DocAnchor = { type: 'doc', section, start: at, end: at };
  try {
    const data = await readPng(image);
    await addExcerptCard({ set: reading.set, source: reading.path, color: 'blue', image: data, anchor });
  } catch (error) {
    useAppStore.getState().showToast(cleanErrorText(error));
  }
}
