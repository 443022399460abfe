import { reduceMotion } from '../../appearance/index.ts';
import { anchorAt, layPages, offsetOfPlace, type PageSize, pageAt } from '../pages/layout.ts';
import { type PagePiece, pagePieces } from '../pages/pieces.ts';
import type { Reader, ReaderState } from './reader.ts';

/** Wider pages are tiring to read; whoever wants them zooms. */
const WIDEST = 880;
const MARGIN = 16;

/** The longest way that is scrolled in sight, in heights of the view. */
const FLIGHT = 2;

/** How far beyond the view pages are kept ready, as a share of its height. */
const AHEAD = 1;

const untouched: PagePiece[] = pagePieces(1, { folds: [], bands: [] });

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
export function relayout(reader: Reader, change: Partial<Pick<ReaderState, 'sizes' | 'zoom' | 'room'>>, at = 0): void {
  captureScrollAnchor(reader, at);
  const { sizes, zoom, room } = { ...reader.store.getState(), ...change };
  const width = Math.round(Math.min(WIDEST, Math.max(0, room - 2 * MARGIN)) * zoom);
  const ready = width > 0 && sizes.some((size) => size !== undefined);
  const layout = ready
    ? layPages(
        sizes,
        sizes.map(() => untouched),
        width,
      )
    : null;
  reader.store.setState({ ...change, layout });
}

/** Notes which pages are near and which one is being read. */
export function lookAround({ view: { current: view }, store }: Reader): void {
  const { layout, near, page } = store.getState();
  if (!view || !layout) return;
  const { scrollTop: top, clientHeight: height } = view;
  const first = pageAt(layout, top - AHEAD * height);
  const last = pageAt(layout, top + (1 + AHEAD) * height);
  const read = pageAt(layout, top + Math.min(height / 3, 240)) + 1;
  if (first !== near.first || last !== near.last) store.setState({ near: { first, last } });
  if (read !== page) store.setState({ page: read });
}

/** Scrolls until a place of a page lies `below` pixels under the view's top; false while that page is not measured. */
export function scrollToPlace(reader: Reader, page: number, y: number, below: number): boolean {
  const { layout } = reader.store.getState();
  const view = reader.view.current;
  const anchor = { i: page - 1, y, rest: 0 };
  const offset = layout && offsetOfPlace(layout, anchor);
  if (offset === null || !view) return false;
  const top = Math.max(0, offset - below);
  reader.pending = null;
  const far = top - view.scrollTop;
  const smooth = !document.hidden && !reduceMotion() && Math.abs(far) > 1;
  // Of a long way only the last stretch is scrolled: the pages before it would fly past.
  if (smooth && Math.abs(far) > FLIGHT * view.clientHeight)
    view.scrollTop = top - Math.sign(far) * FLIGHT * view.clientHeight;
  reader.aim = smooth ? { anchor, at: below, top } : null;
  view.scrollTo({ top, behavior: smooth ? 'smooth' : 'instant' });
  return true;
}

export const sameSize = (one: PageSize | undefined, other: PageSize | undefined): boolean =>
  one?.w === other?.w && one?.h === other?.h;
