import { reduceMotion } from '../../../kit/appearance/index.ts';
import { standInFor } from '../../../text/paragraphs/index.ts';
import { endsWay, isScrolledTo, revealAcross } from '../../reading-tools/index.ts';
import type { SourceDoc, TocItem } from '../sections/source-doc.ts';
import { lastWhere } from '../text/last-where.ts';
import { layOutAround } from './chunks.ts';
import { isPaged, isReached, restorePage, turnTo } from './pages.ts';
import { type DocPlace, type DocReading, onceShown, sectionElement, sectionText } from './reader.ts';

/** Where a marked text and a heading come to lie below the view's top, in pixels. */
export const PLACE = 140;
export const HEADING = 20;
/** The longest way that is scrolled in sight, in heights of the view. */
const FLIGHT = 2;

type Shown = Pick<Range | Element, 'getBoundingClientRect'>;

/** Scrolls until something lies `below` pixels under the view's top. */
export function scrollTo(reading: DocReading, shown: Shown, below: number): void {
  const view = reading.view.current;
  if (!view) return;
  const node = shown instanceof Range ? shown.startContainer : (shown as Element);
  shown = standInFor(node) ?? shown;
  for (let folded = closestFolded(node); folded; folded = closestFolded(folded)) folded.open = true;
  if (isPaged(reading)) {
    turnTo(reading, shown as Range | Element, elementOf(node));
    return;
  }
  layOutAround(node);
  // A sheet that fits the view is shown whole.
  const sheet = elementOf(node)?.closest('.doc-sheet');
  if (sheet && sheet.clientHeight + HEADING <= view.clientHeight) [shown, below] = [sheet, HEADING];
  // Code and tables scroll sideways by themselves.
  for (let inner = elementOf(node); inner && inner !== view && !sheet; inner = inner.parentElement) {
    if (inner.scrollWidth <= inner.clientWidth) continue;
    const { left, right } = shown.getBoundingClientRect();
    revealAcross(inner, left, right);
  }
  if (view.dataset.layout === 'grid' && shown instanceof Range) {
    const { left, right } = shown.getBoundingClientRect();
    revealAcross(view, left, right);
  }
  const place = view.getBoundingClientRect().top + Math.min(below, view.clientHeight / 2);
  const wanted = view.scrollTop + shown.getBoundingClientRect().top - place;
  const top = Math.max(0, Math.min(wanted, view.scrollHeight - view.clientHeight));
  const far = top - view.scrollTop;
  const smooth = !document.hidden && !reduceMotion() && Math.abs(far) > 1;
  // Of a long way only the last stretch is scrolled: the text before it would fly past.
  const skips = smooth && Math.abs(far) > FLIGHT * view.clientHeight;
  if (smooth) reading.place = top < 1 ? null : placeAt(reading, view.getBoundingClientRect().top + far);
  if (skips) view.scrollTop = top - Math.sign(far) * FLIGHT * view.clientHeight;
  reading.aim = smooth ? { top, skips } : undefined;
  view.scrollTo({ top, behavior: smooth ? 'smooth' : 'instant' });
}

/** What has come into the text on the way, such as a picture, may have moved the place that was scrolled to. */
export function endScroll(reading: DocReading): void {
  const { aim, place } = reading;
  const view = reading.view.current;
  if (!view || !aim || !endsWay(view, aim)) return;
  reading.aim = undefined;
  if (place && isScrolledTo(view, aim.top)) showPlace(reading, view, place);
}

const elementOf = (node: Node): Element | null => (node instanceof Element ? node : node.parentElement);
const closestFolded = (node: Node): HTMLDetailsElement | null =>
  elementOf(node)?.closest<HTMLDetailsElement>('details:not([open])') ?? null;

type Target = Pick<TocItem, 'section' | 'target' | 'at'>;

/** How high something begins; what is far away is only told as exactly as the piece of the text around it. */
function topNear(shown: Shown, y: number): number {
  const node = shown instanceof Range ? shown.startContainer : (shown as Element);
  const piece = elementOf(node)?.closest('.doc-chunk')?.getBoundingClientRect();
  return piece && (piece.top > y || piece.bottom < y) ? piece.top : shown.getBoundingClientRect().top;
}

/** `#` and `#top` lead to the beginning, whether there is such an element or not. */
const TOP = /^s\d+-(?:top)?$/;

/** What an entry of the contents or a link inside the document leads to, once its section is shown. */
export function findTarget(reading: DocReading, { section, target, at }: Target): Element | Range | null {
  const element = sectionElement(reading, section);
  if (at !== undefined) return sectionText(reading, section)?.range(at, at + 1) ?? null;
  if (!target || TOP.test(target)) return element;
  return element?.querySelector(`#${CSS.escape(target)}`) ?? null;
}

/** Whether a section is a page of a fixed shape, such as a slide, whose texts don't run from above to below. */
export const isSheet = (reading: DocReading, section: number): boolean =>
  sectionElement(reading, section)?.firstElementChild?.classList.contains('doc-sheet') ?? false;

/** Of a line that was scrolled away, a fraction of a pixel may be left. */
const ROUNDING = 2;

/** The box of the line that begins at a character; that of the section where it is a sheet or has no such line. */
function startOf(reading: DocReading, section: number, offset = 0): DOMRect | undefined {
  // A blank alone may take no room.
  const range = isSheet(reading, section) ? null : sectionText(reading, section)?.range(offset, offset + 10);
  if (range) layOutAround(range.startContainer);
  const line = range && [...range.getClientRects()].find(({ height }) => height > 0);
  return line ?? sectionElement(reading, section)?.getBoundingClientRect();
}

/** The place at the view's top, or that will be there after a scroll under way; none at the very beginning. */
export function placeAtTop(reading: DocReading): DocPlace | null {
  if (isPaged(reading) || reading.sought || reading.aim) return reading.place;
  const view = reading.view.current;
  // What moved because the text got another width was not scrolled by the reader.
  const isResized = reading.text.current?.clientWidth !== reading.width;
  if (view && (isResized || Math.abs(view.scrollTop - reading.settled) <= 1)) return reading.place;
  return !view || view.scrollTop < 1 ? null : placeAt(reading, view.getBoundingClientRect().top);
}

/** The place at a height of the window. */
function placeAt(reading: DocReading, top: number): DocPlace | null {
  const sections = [...(reading.text.current?.children ?? [])];
  const section = sections.findLastIndex((element) => element.getBoundingClientRect().top <= top);
  const at = Math.max(0, section);
  const line = isSheet(reading, at) ? null : sectionText(reading, at)?.lineBelow(top + ROUNDING);
  if (line) return { section: at, offset: line.offset, rest: top - line.top };
  // Without a line, it is the start of the section that fills most of the view's top.
  const box = sections[at]?.getBoundingClientRect();
  const next = box && top > box.top + box.height / 2 && sections[at + 1] ? at + 1 : at;
  const start = sections[next] && startOf(reading, next);
  return start ? { section: next, offset: 0, rest: top - start.top } : null;
}

/** Puts a place back to the view's top, after the text around it has changed its size. */
export function restorePlace(reading: DocReading): void {
  const { place } = reading;
  const view = reading.view.current;
  if (!view) return;
  reading.width = reading.text.current?.clientWidth;
  if (isPaged(reading)) {
    restorePage(reading);
    return;
  }
  // Or the browser would make up for the same change once more.
  view.style.overflowAnchor = 'none';
  requestAnimationFrame(() => (view.style.overflowAnchor = ''));
  if (place) onceShown(reading, place.section, () => showPlace(reading, view, place), 'text');
}

function showPlace(reading: DocReading, view: HTMLElement, place: DocPlace): void {
  // A section is taken up with what stands above its first line, such as a picture or a slide's number.
  const isWhole = place.offset === 0 && place.rest === undefined;
  const line = isWhole
    ? sectionElement(reading, place.section)?.getBoundingClientRect()
    : startOf(reading, place.section, place.offset);
  if (!line) return;
  view.scrollTop += line.top - view.getBoundingClientRect().top + (place.rest ?? 0);
  reading.aim = undefined;
  reading.settled = view.scrollTop;
}

const allItems = (items: readonly TocItem[]): TocItem[] => items.flatMap((item) => [item, ...allItems(item.children)]);
const itemLists = new WeakMap<SourceDoc, TocItem[]>();

/** Every entry of the contents in reading order. */
function itemsOf(doc: SourceDoc): TocItem[] {
  const items = itemLists.get(doc) ?? allItems(doc.toc);
  itemLists.set(doc, items);
  return items;
}

/** Notes what is being read. */
export function lookAround(reading: DocReading): void {
  const view = reading.view.current;
  const { doc, ...now } = reading.store.getState();
  if (!view || !doc || reading.sought) return;
  if (isPaged(reading)) {
    const entry = itemsOf(doc).findLast((item) => isReached(reading, item.section, () => findTarget(reading, item)));
    const read = (now.section + (now.pages.page + 1) / now.pages.count) / doc.sections.length;
    reading.store.setState({ entry, percent: Math.round(100 * read) });
    return;
  }
  if (Math.abs(view.scrollTop - reading.settled) > 1) {
    reading.place = placeAtTop(reading);
    reading.settled = -Infinity;
  }
  const { top, height } = view.getBoundingClientRect();
  const line = top + Math.min(height / 3, PLACE + 10);
  const isAbove = (shown: Shown | null) => shown !== null && topNear(shown, line) <= line;
  const section = Math.max(
    0,
    lastWhere(doc.sections.length, (index) => isAbove(sectionElement(reading, index))),
  );
  const items = itemsOf(doc);
  const entry = items[lastWhere(items.length, (index) => isAbove(findTarget(reading, items[index]!)))];
  const room = view.scrollHeight - view.clientHeight;
  const percent = room > 0 ? Math.round((100 * view.scrollTop) / room) : 100;
  if (section !== now.section || entry !== now.entry || percent !== now.percent)
    reading.store.setState({ section, entry, percent });
}
