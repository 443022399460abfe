/*
 * Handles reading in the page: it paints highlights where marks belong, scrolls to passages, and
 * reports selections, clicked marks and right-clicked pictures through `say`. The first `mark`
 * call installs the listeners and the observer, and later calls only replace the marks. Changes to
 * the document are gathered for a moment, then `locate` runs again and a passage that `reveal`
 * still seeks gets another try.
 */
import type { PageMark, PagePassage } from '@lumivane/core/channels';
import { standInFor } from '../../text/paragraphs/index.ts';
import { type PageText, readPage, selectedPieces } from './page-text.ts';
import { onTrusted, say } from './requests.ts';

const QUOTE = 200;
const CHANGES_PAUSE = 1000;
const SCROLL_REST = 200;
const FLASH = 1300;
/** For how long a passage is waited for, since many pages fetch their text after they have loaded. */
const PATIENCE = 5000;

function scrollToRange(range: Range): void {
  const standIn = standInFor(range.startContainer);
  (standIn ?? range.startContainer.parentElement)?.scrollIntoView({
    block: 'center',
    inline: 'nearest',
    behavior: 'instant',
  });
  const { top } = (standIn ?? range).getBoundingClientRect();
  // Centring a tall paragraph can leave the passage itself out of view, so a second scroll puts
  // its top at a third of the window. At a height of 900, a top of 800 lies beyond 630, and the
  // page moves by 500.
  if (top < innerHeight * 0.1 || top > innerHeight * 0.7) scrollBy({ top: top - innerHeight / 3, behavior: 'instant' });
}

/** Tells the reader what is selected, as long as the selection rests. */
function followSelection(): void {
  let isOffered = false;
  let timer: ReturnType<typeof setTimeout> | undefined;

  function offer(): void {
    const selection = getSelection();
    // A selection that begins or ends in a translation counts as empty in the plain range.
    const [whole] = selection?.getComposedRanges() ?? [];
    if (!whole || whole.collapsed) return;
    const range = new Range();
    range.setStart(whole.startContainer, whole.startOffset);
    range.setEnd(whole.endContainer, whole.endOffset);
    const page = readPage();
    const start = page.offsetOf(range.startContainer, range.startOffset);
    const end = page.offsetOf(range.endContainer, range.endOffset);
    // The cut at `QUOTE` units can split a surrogate pair; the lone half left at the end is
    // removed.
    const quote = page.text.slice(start, Math.min(end, start + QUOTE)).replace(/\p{Surrogate}$/u, '');
    const box = range.getBoundingClientRect();
    if (!quote.trim() || box.bottom < 0 || box.top > innerHeight) return;
    // Fractions of the window, not pixels: a box from 200 to 400 in a window 1000 wide gives x =
    // 0.3.
    const place = {
      x: (box.left + box.width / 2) / innerWidth,
      top: box.top / innerHeight,
      bottom: box.bottom / innerHeight,
    };
    isOffered = true;
    say({ selection: { start, end, quote, pieces: selectedPieces(range), ...place } });
  }
  function offerSoon(delay: number): void {
    clearTimeout(timer);
    timer = setTimeout(offer, delay);
  }
  function withdraw(): void {
    clearTimeout(timer);
    if (isOffered) say({ selection: null });
    isOffered = false;
  }

  // A page that selects by itself takes the offer away, and makes no new one.
  onTrusted('selectionchange', () => isOffered && withdraw());
  onTrusted('mouseup', ({ button }) => button === 0 && offerSoon(50));
  onTrusted('keyup', ({ key }) => key === 'Shift' && offerSoon(50));
  onTrusted('wheel', () => {
    withdraw();
    offerSoon(SCROLL_REST);
  });
}

/** Marks what cards were made from. Highlights leave the document as it is. */
export function createReading() {
  let marks: PageMark[] | undefined;
  let found: { mark: PageMark; range: Range }[] = [];
  let sought: { passage: PagePassage; timer: ReturnType<typeof setTimeout> } | undefined;
  let changesTimer: ReturnType<typeof setTimeout> | undefined;
  let names: string[] = [];
  let sheet: CSSStyleSheet | undefined;

  function paint(): void {
    // Each colour gets one highlight, because a `::highlight` rule styles by name. The old names
    // are deleted first, or going from three colours to two would leave `kq-mark-2` registered
    // with old ranges.
    const byColor = [...Map.groupBy(found, ({ mark }) => mark.color)];
    for (const name of names) CSS.highlights.delete(name);
    names = byColor.map(([, own], at) => {
      CSS.highlights.set(`kq-mark-${at}`, new Highlight(...own.map(({ range }) => range)));
      return `kq-mark-${at}`;
    });
    const rules = byColor.map(([color], at) => `::highlight(kq-mark-${at}) { background: ${color} }`);
    sheet ??= new CSSStyleSheet();
    sheet.replaceSync(`${rules.join('')} ::highlight(kq-flash) { color: #000; background: #ffd23f }`);
    // Checked at each paint, so the sheet comes back if the page has replaced the list.
    if (!document.adoptedStyleSheets.includes(sheet)) document.adoptedStyleSheets.push(sheet);
  }

  function locate(isThorough: boolean): void {
    let page: PageText | undefined;
    // Ranges are live and collapse when their text is removed, so only collapsed or new marks are
    // searched for again. Marks are compared by identity, and the page is read only if at least
    // one needs a search.
    const placed = new Map(found.filter(({ range }) => !range.collapsed).map(({ mark, range }) => [mark, range]));
    found = (marks ?? []).flatMap((mark) => {
      if (!placed.has(mark)) page ??= readPage();
      const range = placed.get(mark) ?? page?.find(mark, isThorough);
      return range ? [{ mark, range }] : [];
    });
    paint();
  }

  function show(passage: PagePassage): boolean {
    const page = readPage();
    // A passage without a quote stands for a picture, and the image whose offset is nearest to
    // `start` is taken.
    if (!passage.quote) {
      const distance = (image: Element) => Math.abs(page.offsetOf(image, 0) - passage.start);
      const images = [...document.querySelectorAll('img')].map((image) => ({ image, away: distance(image) }));
      const { image } = images.sort((one, other) => one.away - other.away)[0] ?? {};
      image?.scrollIntoView({ block: 'center', behavior: 'instant' });
      image?.animate({ outline: ['4px solid #ffd23f', '4px solid transparent'] }, FLASH);
      return image !== undefined;
    }
    const range = page.find(passage, true);
    if (!range) return false;
    // Text inside a closed `details` element has no box to scroll to, so each one around the
    // passage is opened first.
    for (let node: Node | null = range.startContainer; node; node = node.parentNode)
      if (node instanceof HTMLDetailsElement) node.open = true;
    scrollToRange(range);
    // Marks keep the default priority of 0, so the flash is painted over them. The timer clears
    // this highlight object alone and can't cut short a later flash.
    const flash = Object.assign(new Highlight(range), { priority: 1 });
    CSS.highlights.set('kq-flash', flash);
    setTimeout(() => flash.clear(), FLASH);
    return true;
  }

  function changed(): void {
    changesTimer = undefined;
    // Skips the costly fuzzy search, since this can run again and again on a lively page.
    locate(false);
    if (!sought || !show(sought.passage)) return;
    clearTimeout(sought.timer);
    sought = undefined;
  }

  function clicked({ target, clientX: x, clientY: y }: MouseEvent): void {
    const link = target instanceof Element && target.closest('a[href]');
    // The reader has no tabs.
    if (link) return void (link.getAttribute('target') === '_blank' && link.setAttribute('target', '_self'));
    if (getSelection()?.isCollapsed === false) return;
    const isThere = ({ left, right, top, bottom }: DOMRect) => x >= left && x <= right && y >= top && y <= bottom;
    // Where marks overlap, the one with the shortest text wins, so a mark inside a longer one can
    // still be clicked.
    const [shortest] = found
      .filter(({ range }) => [...range.getClientRects()].some(isThere))
      .sort((one, other) => String(one.range).length - String(other.range).length);
    if (shortest) say({ card: shortest.mark.card });
  }

  function begin(): void {
    followSelection();
    onTrusted('click', clicked);
    onTrusted(
      'contextmenu',
      ({ target }) => target instanceof HTMLImageElement && say({ picture: readPage().offsetOf(target, 0) }),
    );
    // `??=` lets a running timer be, so new changes don't postpone it, and a page that never rests
    // is still looked through about once a second.
    new MutationObserver(() => (changesTimer ??= setTimeout(changed, CHANGES_PAUSE))).observe(document, {
      ...{ childList: true, characterData: true, subtree: true },
    });
  }

  return {
    mark(given: PageMark[]): void {
      // `marks` is undefined only before the first call. An empty list is truthy, so clearing the
      // marks doesn't install the listeners twice.
      if (!marks) begin();
      marks = given;
      locate(true);
    },
    // Replaces a passage that is still sought. If the new one isn't there yet, document changes
    // bring further tries once `mark` has installed the observer, and a last try comes before
    // `missing` is reported.
    reveal(passage: PagePassage): void {
      clearTimeout(sought?.timer);
      const giveUp = () => {
        sought = undefined;
        if (!show(passage)) say({ missing: true });
      };
      sought = show(passage) ? undefined : { passage, timer: setTimeout(giveUp, PATIENCE) };
    },
    deselect: () => getSelection()?.removeAllRanges(),
  };
}
