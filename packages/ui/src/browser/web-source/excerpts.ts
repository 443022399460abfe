/*
 * Turns what a web page reports as selected, or a picture on it, into excerpt cards. Values from
 * the page are treated as unknown: numbers are coerced, the quote is cut, and the pieces are
 * rebuilt as DOM nodes before they become Markdown. `readSelection` prepares the selection for the
 * popup, and `excerptSelection` later makes a card of that result. Both kinds of excerpt share
 * `anchorOf`, which records where on which page they were found.
 */
import type { PagePassage, PageSelection, SelectedPiece } from '@lumivane/core/channels';
import { type DocAnchor, isRecord } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { useAppStore } from '../../frame/app/index.ts';
import { addExcerptCard } from '../../library/cards/index.ts';
import { selectionToMarkdown } from '../../library/documents/index.ts';
import { imagePng } from '../../library/image-viewer/index.ts';
import { lastColor, writeNote } from '../../library/reading-tools/index.ts';
import { say } from '../controls/index.ts';
import { tellPage } from '../translation/index.ts';
import { pageAddress, type WebReading } from './web-reading.ts';

/**
 * The longest quote that an anchor keeps, in string units.
 */
const QUOTE = 200;

/** What a page says is selected, made safe: `text` is Markdown that shows nothing but the words. */
export type WebSelection = Omit<PageSelection, 'pieces'> & { text: string };

/**
 * Gives a whole number from 0 up: '12.7' becomes 12, while -3 and undefined become 0.
 */
const offsetOf = (given: unknown): number => Math.max(0, Math.trunc(Number(given)) || 0);

/** A page must not end its formula early and go on in Markdown. Blanks mean nothing to TeX, but break links and tags. */
const harmlessTex = (tex: string): string =>
  tex
    .replace(/\\?\$/g, '')
    .replace(/\s+/g, ' ')
    .replace(/<|\](?=[([])|\[(?=\[)/g, '$& ');

/**
 * Words are returned as strings, which `append` turns into text nodes, so markup in them stays
 * text. 'a\nb' gives 'a', a line break and 'b'; pieces of an unknown shape give nothing.
 */
function nodesOf(piece: SelectedPiece): (Node | string)[] {
  if (typeof piece === 'string')
    return piece.split('\n').flatMap((line, at) => (at > 0 ? [document.createElement('br'), line] : [line]));
  if (!isRecord(piece)) return [];
  if ('code' in piece) return [Object.assign(document.createElement('pre'), { textContent: String(piece.code) })];
  const formula = document.createElement('math');
  formula.setAttribute('alttext', harmlessTex(String(piece.tex)));
  if (piece.display) formula.setAttribute('display', 'block');
  return [formula];
}

/**
 * Builds the pieces in a detached element and reads that back as Markdown. Null means that there
 * is nothing to excerpt, either because the report has the wrong shape or because no text came
 * out.
 */
export function readSelection(given: PageSelection | null): WebSelection | null {
  if (!isRecord(given) || !Array.isArray(given.pieces)) return null;
  const root = document.createElement('div');
  for (const piece of given.pieces) root.append(...nodesOf(piece));
  const range = new Range();
  range.selectNodeContents(root);
  const text = selectionToMarkdown(range);
  const [x = 0, top = 0, bottom = 0] = [given.x, given.top, given.bottom].map((share) => Number(share) || 0);
  const passage = {
    start: offsetOf(given.start),
    end: offsetOf(given.end),
    quote: String(given.quote).slice(0, QUOTE),
  };
  return text ? { ...passage, text, x, top, bottom } : null;
}

/**
 * An anchor without an address belongs to the link's own page, also after a redirect. Other pages
 * are named by their address.
 */
function anchorOf({ page, isHome }: WebReading, { start, end, quote }: PagePassage): DocAnchor {
  const url = isHome() ? undefined : pageAddress(page.store.getState().url);
  return { type: 'doc', section: 0, start, end, ...(quote && { quote }), ...(url && { url }) };
}

/** Makes a card of the selected text; with `openNote` its note is ready to be written. */
export async function excerptSelection(
  reading: WebReading,
  selection: WebSelection,
  color: string,
  openNote = false,
): Promise<void> {
  lastColor.set(color);
  // Made before the wait below, because the page may move on while the card is being added.
  const anchor = anchorOf(reading, selection);
  const added = await addExcerptCard({
    set: reading.set,
    source: reading.path,
    color,
    excerpt: selection.text,
    anchor,
  });
  // Without a card, the selection stays on the page.
  if (!added) return;
  tellPage(reading.page, { deselect: true });
  if (openNote) writeNote(added.card);
}

/**
 * Embedded pictures load directly, others are fetched through the page script. Decoding rejects on
 * broken data, which leads to the caller's message.
 */
async function readPng({ page }: WebReading, url: string): Promise<Uint8Array> {
  const { pageScript } = useAppStore.getState().platform!;
  const image = new Image();
  image.src = url.startsWith('data:image/') ? url : await pageScript!.picture(page.store.getState().id ?? 0, url);
  await image.decode();
  return new Uint8Array(await (await imagePng(image)).arrayBuffer());
}

/** `at` is the number of characters before the picture. */
export async function excerptPicture(reading: WebReading, url: string, at: unknown): Promise<void> {
  // Start and end are equal and there is no quote, so the anchor names a point. `marksOf` passes
  // such anchors over.
  const anchor = anchorOf(reading, { start: offsetOf(at), end: offsetOf(at) });
  const image = await readPng(reading, url).catch(() => say(tx('图片无法读取')));
  if (image) await addExcerptCard({ set: reading.set, source: reading.path, color: 'blue', image, anchor });
}
