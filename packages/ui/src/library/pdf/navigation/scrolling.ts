import type { PageRect } from '@lumivane/core/formats';
import { reduceMotion } from '../../../kit/appearance/index.ts';
import { revealAcross } from '../../reading-tools/index.ts';
import { anchorAt, layPages, offsetOfPlace, type PageSize, pageAt } from '../pages/layout.ts';
import type { PageSpan, Reader, ReaderState } from '../state/reader.ts';
import { cutPages, type Inserts } from './cut-pages.ts';

/** Wider pages are tiring to read; whoever wants them zooms. */
const WIDEST = 880;
/** On a phone every pixel beside the page is missed. */
const marginFor = (room: number): number => (room < 560 ? 6 : 16);

/** The longest way that is scrolled in sight, in heights of the view. */
const FLIGHT = 2;

/** How far beyond the view pages are kept ready, as a share of its height. */
const AHEAD = 1;

/** Records the place at the top of the view, to return to it after the layout has changed. */
export function captureScrollAnchor(reader: Reader, at = 0): void {
  const { layout } = reader.store.getState();
  const view = reader.view.current;
  if (reader.pending || !view || !layout?.tops.length) return;
  const offset = view.scrollTop + at;
  // Above the first page nothing moves.
  const anchor = offset > layout.tops[0]! ? anchorAt(layout, offset) : null;
  if (anchor) reader.pending = { anchor, at };
}

function restoreAcross(reader: Reader, view: HTMLElement): void {
  const column = reader.column.current?.getBoundingClientRect();
  if (!reader.across || !column) return;
  const { share, x } = reader.across;
  reader.across = null;
  view.scrollLeft += column.left + share * column.width - view.getBoundingClientRect().left - x;
}

/** Returns to the recorded place, or goes on to where the view was scrolling. Called when the changed layout shows. */
export function restoreScrollAnchor(reader: Reader): void {
  const { layout } = reader.store.getState();
  const view = reader.view.current;
  const wanted = reader.aim ?? reader.pending;
  if (view) restoreAcross(reader, view);
  if (!wanted || !view || !layout) return;
  const offset = offsetOfPlace(layout, wanted.anchor);
  if (offset === null) return;
  reader.pending = null;
  const top = Math.max(0, offset - wanted.at);
  const before = reader.aim?.top ?? view.scrollTop;
  if (reader.aim) reader.aim.top = top;
  // Setting the offset also stops the momentum of a scrolling finger.
  if (Math.abs(top - before) > 0.5) view.scrollTop = top;
}

/** Lays the pages out anew, and keeps the place that lies `at` pixels below the view's top where it is. */
export function relayout(
  reader: Reader,
  change: Partial<Pick<ReaderState, 'opened' | 'sizes' | 'zoom' | 'room' | keyof Inserts>>,
  at = 0,
): void {
  captureScrollAnchor(reader, at);
  const state = { ...reader.store.getState(), ...change };
  const { sizes, zoom, room } = state;
  const width = Math.round(Math.min(WIDEST, Math.max(0, room - 2 * marginFor(room))) * zoom);
  const ready = width > 0 && sizes.some((size) => size !== undefined);
  const layout = ready ? layPages(sizes, cutPages(sizes.length, state, state.layout?.segsByPage), width) : null;
  reader.store.setState({ ...change, layout });
}

/** Changes what is inserted into the pages; they are laid out anew only when that moves something. */
export function changeInserts(reader: Reader, change: Partial<Inserts>): void {
  const state = reader.store.getState();
  const before = state.layout?.segsByPage;
  const moves =
    before && cutPages(before.length, { ...state, ...change }, before).some((cut, at) => cut !== before[at]);
  if (moves) relayout(reader, change);
  else reader.store.setState(change);
}

const sameSpan = (one: PageSpan | null, other: PageSpan | null): boolean =>
  one?.first === other?.first && one?.last === other?.last;

/** A selection over more pages loses its beginning when that is scrolled away. */
const MOST_HELD = 60;

/** The pages between the ends of a selection: without them it would be lost while the view moves on. */
function selectedPages(column: HTMLElement | null): PageSpan | null {
  const selection = getSelection();
  if (!column || !selection || selection.isCollapsed) return null;
  const pages = [selection.anchorNode, selection.focusNode].map((node) => {
    const element = node instanceof Element ? node : node?.parentElement;
    return column.contains(element ?? null) ? Number(element?.closest<HTMLElement>('.pdf-page')?.dataset.page) - 1 : -1;
  });
  const [first, last] = [Math.min(...pages), Math.max(...pages)];
  return first >= 0 && last - first < MOST_HELD ? { first, last } : null;
}

/** Notes which pages are near and which place is being read. */
export function lookAround({ view: { current: view }, column, store }: Reader): void {
  const { layout, near, held, page, placeY } = store.getState();
  if (!view || !layout) return;
  const { scrollTop: top, clientHeight: height } = view;
  const nextNear = { first: pageAt(layout, top - AHEAD * height), last: pageAt(layout, top + (1 + AHEAD) * height) };
  const nextHeld = selectedPages(column.current);
  const place = anchorAt(layout, top + Math.min(height / 3, 240));
  const next = {
    near: sameSpan(near, nextNear) ? near : nextNear,
    held: sameSpan(held, nextHeld) ? held : nextHeld,
    page: place ? place.i + 1 : page,
    placeY: place ? Math.round(place.y * 50) / 50 : placeY,
  };
  if (next.near !== near || next.held !== held || next.page !== page || next.placeY !== placeY) store.setState(next);
}

/**
 * Scrolls until a height of a page, or a rectangle on it, lies `wanted` pixels under the view's top and in sight. False
 * while that page is not measured.
 */
export function scrollToPlace(reader: Reader, page: number, place: number | PageRect, wanted: number): boolean {
  const { layout } = reader.store.getState();
  const view = reader.view.current;
  const anchor = { i: page - 1, y: typeof place === 'number' ? place : place[1], rest: 0 };
  const offset = layout && offsetOfPlace(layout, anchor);
  if (offset === null || !view) return false;
  const column = reader.column.current?.getBoundingClientRect();
  if (column && typeof place !== 'number') {
    const left = column.left + place[0] * column.width;
    revealAcross(view, left, left + place[2] * column.width);
  }
  const below = Math.min(wanted, view.clientHeight / 2 || wanted);
  const top = Math.max(0, offset - below);
  reader.pending = null;
  const far = Math.min(top, view.scrollHeight - view.clientHeight) - view.scrollTop;
  const smooth = !document.hidden && !reduceMotion() && Math.abs(far) > 1;
  // Of a long way only the last stretch is scrolled: the pages before it would fly past.
  const skips = smooth && Math.abs(far) > FLIGHT * view.clientHeight;
  if (skips) view.scrollTop = top - Math.sign(far) * FLIGHT * view.clientHeight;
  reader.aim = smooth ? { anchor, at: below, top, skips } : null;
  view.scrollTo({ top, behavior: smooth ? 'smooth' : 'instant' });
  return true;
}

export const sameSize = (one: PageSize | undefined, other: PageSize | undefined): boolean =>
  one?.w === other?.w && one?.h === other?.h;
