/*
 * Lets the mouse drag a source through the sidebar list. A press is followed until it has moved
 * far enough; then a ghost appears, and each move works out the drop target anew and puts it into
 * the store that the rows read for their marks. A loop of animation frames scrolls the list near
 * its edges meanwhile. The shared `drag` object holds the source, the pointer's place, the ghost
 * and the frame, and it must be cleared at the end of a drag, on a drop as on a cancel.
 */
import type { SourceEntry } from '@lumivane/core/library';
import type { PointerEvent as ReactPointerEvent } from 'react';
import { followDrag } from '../../../kit/drag/index.ts';
import { sourceSort } from '../list-order.ts';
import { sourceName } from '../source-name.ts';
import { drag, setDropTarget } from './drag-state.ts';
import { dropSource } from './drop-source.ts';

const THRESHOLD = 5;
const EDGE = 44;

/** Finds out where the source would land at a point of the window. */
export function dragHitTest(x: number, y: number, source: SourceEntry): void {
  const under = document.elementFromPoint(x, y);
  const row = under?.closest<HTMLElement>('[data-source]');
  // Rows come before folders, because a source's row carries `data-drop-folder` too and would
  // otherwise lose its place in the order. Over its own row there is no target.
  if (row) {
    const { source: over = '', dropFolder: into = '' } = row.dataset;
    const { top, height } = row.getBoundingClientRect();
    setDropTarget(over === source.path ? null : { path: source.path, over, before: y < top + height / 2, into });
    return;
  }
  const folder = under?.closest<HTMLElement>('[data-drop-folder]');
  // Free space in the list means the top level, ''. Undefined, for a point outside it, means no
  // target.
  const into = folder ? folder.dataset.dropFolder : under?.closest('.source-list') ? '' : undefined;
  setDropTarget(into === undefined ? null : { path: source.path, over: null, before: false, into });
}

function moveTo(x: number, y: number): void {
  if (!drag.source || !drag.ghost) return;
  Object.assign(drag, { x, y });
  drag.ghost.style.translate = `${x + 12}px ${y + 10}px`;
  dragHitTest(x, y, drag.source);
}

/** Scrolls the list while the pointer rests near its upper or lower edge. */
function scrollAtEdges(list: HTMLElement): void {
  if (!drag.source) return;
  const { top, bottom } = list.getBoundingClientRect();
  const above = Math.max(0, top + EDGE - drag.y);
  const below = Math.max(0, drag.y - (bottom - EDGE));
  const before = list.scrollTop;
  // The nearer the edge, the faster: with the pointer 20 pixels below the top, `above` is 44 - 20
  // = 24 and the list goes up by 6 pixels a frame.
  list.scrollTop += above > 0 ? -Math.ceil(above / 4) : Math.ceil(below / 4);
  // The rows have moved under a resting pointer, so the target must be found again without a
  // pointer event.
  if (list.scrollTop !== before) dragHitTest(drag.x, drag.y, drag.source);
  drag.frame = requestAnimationFrame(() => scrollAtEdges(list));
}

export function startSourceDrag(source: SourceEntry, x: number, y: number): void {
  const ghost = document.createElement('div');
  ghost.className = 'source-ghost';
  ghost.textContent = sourceName(source);
  document.body.append(ghost);
  document.documentElement.classList.add('dragging-source');
  // Must come before `moveTo`, which does nothing without a source and a ghost.
  Object.assign(drag, { source, ghost });
  setDropTarget(null);
  moveTo(x, y);
  const list = document.querySelector<HTMLElement>('.source-list');
  if (list) drag.frame = requestAnimationFrame(() => scrollAtEdges(list));
}

/** Takes away what shows the drag. */
function endSourceDrag(): void {
  cancelAnimationFrame(drag.frame);
  drag.ghost?.remove();
  document.documentElement.classList.remove('dragging-source');
  Object.assign(drag, { source: null, ghost: null });
}

/** Watches a press on a source's row: moved far enough, it drags the source to another place in the list. */
export function onSourcePointerDown(event: ReactPointerEvent, source: SourceEntry): void {
  const onButton = (event.target as Element).closest('.source-more');
  if (event.pointerType !== 'mouse' || event.button !== 0 || sourceSort.get() !== 'custom' || onButton) return;
  followDrag(event, {
    // The row may go, as when a sync brings other sources.
    element: event.currentTarget.closest('.source-list') ?? event.currentTarget,
    threshold: THRESHOLD,
    move({ clientX: x, clientY: y }) {
      window.getSelection()?.removeAllRanges();
      if (drag.source) moveTo(x, y);
      else startSourceDrag(source, x, y);
    },
    done() {
      // Leaves the drop target in the store, because `dropSource` reads it from there. A cancel
      // clears it instead.
      endSourceDrag();
      void dropSource();
    },
    cancel() {
      endSourceDrag();
      setDropTarget(null);
    },
  });
}
