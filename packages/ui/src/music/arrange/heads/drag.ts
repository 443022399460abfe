import { tx } from '@lumivane/core/i18n';
import { createEdgeScroller } from '../../canvas/index.ts';
import { commitEdit } from '../../edits/index.ts';
import { gestures } from '../../places/index.ts';
import {
  currentArrangement,
  isTrackRow,
  type RowLayout,
  rowIndexAt,
  rowTop,
  useArrangeTools,
  useArrangeView,
  useRowLayout,
} from '../../state/index.ts';

const THRESHOLD = 5;

/** Between which rows a head would land, from 0 to their number. */
export function insertIndexAt(layout: RowLayout, y: number): number {
  const row = rowIndexAt(layout, y);
  if (row < 0) return 0;
  if (row >= layout.n) return layout.n;
  return y - rowTop(layout, row) < layout.rowH / 2 ? row : row + 1;
}

/** The track that a head dropped there comes before; none at the end. */
export const trackAfter = ({ order }: Pick<RowLayout, 'order'>, index: number, dragged: string): string | undefined =>
  order.slice(index).find((row) => isTrackRow(row) && row !== dragged);

let cancel: (() => void) | null = null;
gestures.add({ id: 'heads', running: () => cancel !== null, cancel: () => cancel?.() });

/** Selects a track by its head; dragging it moves the track among the others. */
export function dragTrackHead(event: PointerEvent, trackId: string, editable: boolean): void {
  const column = (event.target as Element).closest<HTMLElement>('.mu-heads');
  if (event.button !== 0 || !column) return;
  event.stopPropagation();
  useArrangeView.setState({ selTrack: trackId, selClips: new Set(), focus: 'tracks' });
  column.focus({ preventScroll: true });
  if (!editable) return;
  const listening = new AbortController();
  const { signal } = listening;
  let index: number | null = null;
  let last = event;
  const place = () => {
    const { top } = column.getBoundingClientRect();
    index = insertIndexAt(useRowLayout.getState(), last.clientY - top + useArrangeView.getState().scrollY);
    useArrangeTools.setState({ reorderAt: index });
  };
  const scroller = createEdgeScroller({
    box: () => column.getBoundingClientRect(),
    horizontal: false,
    scrollBy: (_, dy) => currentArrangement()?.scrollBy(0, dy) ?? false,
    redo: place,
  });
  const end = () => {
    scroller.stop();
    listening.abort();
    cancel = null;
    useArrangeTools.setState({ reorderAt: null });
  };
  cancel = end;
  column.setPointerCapture(event.pointerId);
  column.addEventListener(
    'pointermove',
    (at) => {
      last = at;
      if (index === null && Math.abs(at.clientY - event.clientY) < THRESHOLD) return;
      place();
      scroller.move(at.clientX, at.clientY);
    },
    { signal },
  );
  column.addEventListener(
    'pointerup',
    () => {
      const target = index;
      end();
      if (target === null) return;
      const before = trackAfter(useRowLayout.getState(), target, trackId);
      void commitEdit([{ cmd: 'moveTrack', trackId, ...(before !== undefined && { before }) }], tx('移动轨道'));
    },
    { signal },
  );
  column.addEventListener('pointercancel', end, { signal });
}
