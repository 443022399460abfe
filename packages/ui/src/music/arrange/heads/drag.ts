/*
 * Turns a press on a track head into a selection and, if the track may be edited, into a drag that
 * reorders it. While dragging, the pointer's height becomes an insertion index, kept for the drop
 * and shown through the tools' state. The drop turns that index into the track to come before.
 */
import { tx } from '@lumivane/core/i18n';
import { followDrag } from '../../../kit/drag/index.ts';
import { commitEdit } from '../../edits/index.ts';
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
  // Half of the plain row height decides, so open lanes count to the lower side: with rows of 50,
  // y 20 gives 0 and 30 gives 1.
  return y - rowTop(layout, row) < layout.rowH / 2 ? row : row + 1;
}

/** The track that a head dropped there comes before; none at the end. */
export const trackAfter = ({ order }: Pick<RowLayout, 'order'>, index: number, dragged: string): string | undefined =>
  order.slice(index).find((row) => isTrackRow(row) && row !== dragged);

/** Selects a track by its head; dragging it moves the track among the others. */
export function dragTrackHead(event: PointerEvent, trackId: string, editable: boolean): void {
  const column = (event.target as Element).closest<HTMLElement>('.mu-heads');
  if (event.button !== 0 || !column) return;
  event.stopPropagation();
  useArrangeView.setState({ selTrack: trackId, selClips: new Set(), focus: 'tracks' });
  column.focus({ preventScroll: true });
  if (!editable) return;
  // The last place seen by `move`; `done` has no other source for it.
  let index = 0;
  const box = () => column.getBoundingClientRect();
  const end = () => useArrangeTools.setState({ reorderAt: null });
  followDrag(event, {
    element: column,
    threshold: THRESHOLD,
    axis: 'y',
    scroll: { box, scrollBy: (_, dy) => currentArrangement()?.scrollBy(0, dy) ?? false },
    move({ clientY }) {
      // From the page to the layout: clientY 300, a box at 100 and a scroll of 40 give 240.
      index = insertIndexAt(useRowLayout.getState(), clientY - box().top + useArrangeView.getState().scrollY);
      useArrangeTools.setState({ reorderAt: index });
    },
    done() {
      end();
      const before = trackAfter(useRowLayout.getState(), index, trackId);
      void commitEdit([{ cmd: 'moveTrack', trackId, ...(before !== undefined && { before }) }], tx('移动轨道'));
    },
    cancel: end,
  });
}
