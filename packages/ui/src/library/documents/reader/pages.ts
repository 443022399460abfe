/**
 * A book read page by page. One section shows at a time, set in columns as high as the view, and is shifted by the
 * view's width for every page. A wide view has two columns to a page.
 */
import { lastWhere } from '../text/last-where.ts';
import { type DocPlace, type DocReading, onceShown, sectionElement, sectionText } from './reader.ts';

type Shown = Range | Element;

/** How many characters are looked through for one that takes room. */
const BLANKS = 400;

export const isPaged = ({ view }: DocReading): boolean => view.current?.dataset.layout === 'pages';

const pageWidth = (section: HTMLElement): number => Math.max(1, section.getBoundingClientRect().width);

/** The page of the shown section on which something begins; nothing for what takes no room. */
function pageOf(section: HTMLElement, shown: Shown): number | undefined {
  const boxes = [...shown.getClientRects()];
  const box = boxes.find(({ width, height }) => width > 0 && height > 0) ?? boxes[0];
  return box && Math.max(0, Math.floor((box.left - section.getBoundingClientRect().left) / pageWidth(section)));
}

function pageAt(reading: DocReading, { section, offset }: Omit<DocPlace, 'rest'>): number | undefined {
  const range = sectionText(reading, section)?.range(offset, offset + BLANKS);
  return range && pageOf(sectionElement(reading, section)!, range);
}

/** Shows a section at the page that `choose` names once it is laid out. */
function showPage(reading: DocReading, index: number, choose: (section: HTMLElement) => number | undefined): void {
  const section = sectionElement(reading, index);
  if (!section) return;
  reading.text.current?.querySelector(':scope > .doc-open')?.classList.remove('doc-open');
  section.classList.add('doc-open');
  const count = Math.max(1, Math.ceil((section.scrollWidth - 2) / pageWidth(section)));
  const page = Math.min(choose(section) ?? Number.POSITIVE_INFINITY, count - 1);
  section.style.setProperty('translate', `${-100 * page}%`);
  reading.store.setState({ section: index, pages: { page, count } });
  // Whatever follows the reading place listens for this.
  reading.view.current?.dispatchEvent(new Event('scroll'));
}

function goToPage(reading: DocReading, index: number, choose: (section: HTMLElement) => number | undefined): void {
  onceShown(reading, index, () => {
    showPage(reading, index, choose);
    const { section, pages } = reading.store.getState();
    const length = sectionText(reading, section)?.length ?? 0;
    const isEarlier = (offset: number) => (pageAt(reading, { section, offset }) ?? pages.page) < pages.page;
    reading.place = { section, offset: lastWhere(length, isEarlier) + 1, rest: 0 };
    reading.store.setState({ selectionPopup: null, imagePopup: null });
  });
}

/** Turns to the page that holds something. */
export function turnTo(reading: DocReading, shown: Shown, around: Element | null): void {
  const index = Number(around?.closest<HTMLElement>('.doc-section')?.dataset.section);
  goToPage(reading, index, (section) => (shown === section ? 0 : (pageOf(section, shown) ?? 0)));
}

/** Turns one page forward (1) or back (-1), over the ends of sections. */
export function turnPage(reading: DocReading, step: 1 | -1): void {
  const { doc, section, pages } = reading.store.getState();
  const page = pages.page + step;
  if (page >= 0 && page < pages.count) goToPage(reading, section, () => page);
  else if (doc?.sections[section + step]) goToPage(reading, section + step, () => (step > 0 ? 0 : undefined));
}

/** Shows the page of the reading place, after the text has been set anew. */
export function restorePage(reading: DocReading): void {
  const count = reading.store.getState().doc?.sections.length ?? 0;
  const place = reading.place && reading.place.section < count ? reading.place : { section: 0, offset: 0 };
  const choose = () => (place.offset === 0 ? 0 : pageAt(reading, place));
  onceShown(reading, place.section, () => showPage(reading, place.section, choose), 'text');
}

/** Whether something begins on the page that shows, or before it. */
export function isReached(reading: DocReading, index: number, find: () => Shown | null): boolean {
  const { section, pages } = reading.store.getState();
  if (index !== section) return index < section;
  const [element, shown] = [sectionElement(reading, section), find()];
  return !element || !shown || shown === element || (pageOf(element, shown) ?? 0) <= pages.page;
}
