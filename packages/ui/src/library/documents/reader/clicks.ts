/*
 * Decides what a click, pointer move, Enter or copy in the text means. A click is tried in a fixed
 * order: a selection, then a link, then a picture, then a highlight that leads to its card. Popups
 * are opened by writing to the reading's store, while links within the document wait until their
 * section is shown before scrolling.
 */
import { openSourceByName, useAppStore } from '../../../frame/app/index.ts';
import { pdfToCard } from '../../reading/index.ts';
import { isWebAddress } from '../sections/sanitize-section.ts';
import { caretAt } from '../text/caret.ts';
import { selectionToMarkdown } from '../text/selection-markdown.ts';
import { openDocSelectionPopup } from './excerpts.ts';
import { flashRange } from './flash.ts';
import { highlightAt } from './highlights.ts';
import { offsetOfImage } from './images.ts';
import { type DocReading, onceShown } from './reader.ts';
import { findTarget, HEADING, scrollTo } from './scrolling.ts';
import { copyLongText } from './select-all.ts';

const LINKS = '[data-goto], [data-ext], [data-wiki]';

function followLink(reading: DocReading, { dataset }: HTMLElement): void {
  const { ext, wiki, goto } = dataset;
  // Compared with undefined rather than tested for truth, so an attribute that is present but
  // empty still decides the kind of link.
  if (ext !== undefined) {
    // An address that fails the check opens nothing and does not fall through to the other kinds.
    if (isWebAddress(ext)) window.open(ext, '_blank', 'noopener');
  } else if (wiki !== undefined) openSourceByName(reading.set, wiki, reading.path);
  else if (goto !== undefined) {
    // "3#intro" gives section 3 and target "intro"; "3" alone leaves the target undefined.
    const [number, target] = goto.split('#');
    const section = Number(number);
    // The target may only be looked up once its section is shown, since before that its elements
    // need not exist.
    onceShown(reading, section, () => {
      const found = findTarget(reading, { section, target });
      if (!found) return;
      scrollTo(reading, found, HEADING);
      // Headings and whole sections are not flashed, only smaller targets such as a note, which
      // are harder to spot after the jump.
      if (found instanceof Element && !/^h\d$|^section$/.test(found.localName)) {
        const range = document.createRange();
        range.selectNodeContents(found);
        flashRange(range);
      }
    });
  }
}

function openImagePopup(reading: DocReading, image: HTMLImageElement): void {
  const section = Number(image.closest<HTMLElement>('.doc-section')?.dataset.section);
  // Offset 0 is a valid place, so only undefined means that the picture has none.
  const at = offsetOfImage(reading, image);
  if (at === undefined) return;
  const { left, width, top, bottom } = image.getBoundingClientRect();
  reading.store.setState({
    imagePopup: { section, at, image, x: left + width / 2, y: top, bottom },
    selectionPopup: null,
  });
}

/** The card whose text is under the pointer, where highlights lead to their cards. */
function cardUnder(reading: DocReading, { clientX: x, clientY: y }: MouseEvent): string | undefined {
  // Ends early without highlights, which matters because this runs at each pointer move.
  if (reading.highlights.length === 0 || !pdfToCard()) return undefined;
  const caret = caretAt(x, y);
  const highlight = caret && highlightAt(reading, caret.node, caret.offset);
  // Beside the end of a line, the caret is still in it.
  const isThere = ({ left, right, top, bottom }: DOMRect) =>
    x >= left - 2 && x <= right + 2 && y >= top - 2 && y <= bottom + 2;
  // Each line of the range is checked by its own rectangle. One box around the whole range would
  // also cover blank space beside its first and last lines.
  return highlight && [...highlight.range.getClientRects()].some(isThere) ? highlight.card : undefined;
}

/** A click in the text: follows a link, offers what is selected or a picture, or leads from a highlight to its card. */
export function onDocClick(reading: DocReading, event: MouseEvent): void {
  const selection = getSelection();
  // Comes before links and pictures, so that a drag which ends on one of them offers the selection
  // and does not follow or open it.
  if (selection && !selection.isCollapsed && selection.rangeCount > 0) {
    openDocSelectionPopup(reading, selection);
    return;
  }
  const { target } = event;
  if (!(target instanceof Element)) return;
  const link = target.closest<HTMLElement>(LINKS);
  if (link) followLink(reading, link);
  else if (target instanceof HTMLImageElement && target.closest('.doc-section')) openImagePopup(reading, target);
  else {
    const card = cardUnder(reading, event);
    if (card) useAppStore.getState().focusCard(card);
  }
}

/** Shows that a highlight can be clicked. */
export function onDocMove(reading: DocReading, event: MouseEvent): void {
  // With a button held, text may be being selected, so the pointer gives no hint then.
  const leads = event.buttons === 0 && cardUnder(reading, event) !== undefined;
  reading.text.current?.classList.toggle('on-mark', leads);
}

/** The keyboard follows links as a click does. */
export function onDocKey(reading: DocReading, event: KeyboardEvent): void {
  const { target } = event;
  // Only a link that has the focus itself reacts; Enter elsewhere keeps its usual effect.
  if (event.key !== 'Enter' || !(target instanceof HTMLElement) || !target.matches(LINKS)) return;
  event.preventDefault();
  followLink(reading, target);
}

/** A copied formula is its TeX; what a formula consists of would be copied as loose signs. */
export function onDocCopy(reading: DocReading, event: ClipboardEvent): void {
  const selection = getSelection();
  if (!selection || selection.isCollapsed || selection.rangeCount === 0 || !event.clipboardData) return;
  // Asked first: when it returns true, the clipboard is already filled and the formula check below
  // must not overwrite it.
  if (copyLongText(reading, event.clipboardData)) {
    event.preventDefault();
    return;
  }
  const range = selection.getRangeAt(0);
  const around = range.commonAncestorContainer;
  // A selection wholly inside a formula clones only its inner parts, which may not match the
  // selector, so the surroundings are checked as well as the contents.
  const inFormula = (around instanceof Element ? around : around.parentElement)?.closest('.katex, math');
  if (!inFormula && !range.cloneContents().querySelector('.katex, math')) return;
  event.clipboardData.setData('text/plain', selectionToMarkdown(range));
  // Without this the browser would put its own copy of the selection in place of the text set
  // above.
  event.preventDefault();
}
