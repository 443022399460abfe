/*
 * Turns presses, double clicks, wheel and pinches on the stage into changes of a board. For each
 * press installGestures decides whether the camera pans or gestureOf makes a Gesture, which then
 * gets moves in board units and one finish. During a drag only the view changes, through its
 * selection, drag, marquee and sketch; the document is written at the finish. Ending without a
 * finish therefore leaves the document as it was.
 */
import { tx } from '@lumivane/core/i18n';
import {
  type BoardDoc,
  type BoardItem,
  type BoardPoint,
  itemsInRect,
  RESIZE_HANDLES,
  type ResizeHandle,
  rectBetween,
  resizeRect,
  updateItems,
} from '@lumivane/core/ink';
import { drawsWith } from '../ink/index.ts';
import { FINE_WHEEL, panAndZoom } from '../pan-zoom/index.ts';
import { addAndSelect, boardPoint, itemOf, openItem } from './commands.ts';
import { blankItem, draggedItem, LEAST_SHAPE_SIDE, LEAST_SIDE, moved, type Shape, withFramed } from './edits.ts';
import { isLive } from './items.ts';
import { type Board, withDrag } from './store.ts';

/**
 * In screen pixels, so a trembling hand counts the same whatever the zoom.
 */
const THRESHOLD = 3;
/** Presses there belong to a field, a button or a running page. */
const OWN_PRESS = '.board-editor, .board-live, button';

interface Gesture {
  /** Called once the pointer has left the place of the press. */
  move?(to: BoardPoint, event: PointerEvent): void;
  /**
   * Called on release even if the pointer never moved, with hasMoved telling a drag from a click.
   * A gesture that is dropped gets no such call.
   */
  finish(to: BoardPoint, hasMoved: boolean): void;
}

export const itemAt = (board: Board, { target }: { target: EventTarget | null }): BoardItem | undefined =>
  itemOf(board, (target as Element).closest<HTMLElement>('[data-item]')?.dataset.item);

/** Every step starts from the board as it was, so steps never add up; the whole drag is one change. */
function dragChange(
  board: Board,
  label: string,
  change: (base: BoardDoc, to: BoardPoint, event: PointerEvent) => BoardDoc,
): Gesture {
  const base = board.doc();
  return {
    move: (to, event) => board.view.setState({ drag: { base, local: change(base, to, event) } }),
    // The document may have changed since the press, so the drag is applied to the present one and
    // not written over it.
    finish: () => board.update((doc) => withDrag(doc, board.view.getState().drag), label),
  };
}

const between = (from: BoardPoint, to: BoardPoint): BoardPoint => ({ x: to.x - from.x, y: to.y - from.y });

/**
 * An item that wasn't selected is selected at the press, so it can be dragged at once. One that
 * was keeps the whole selection for the drag, and only a click changes it: with a and b selected,
 * a click on a leaves a, and one with `adds` leaves b.
 */
function moving(board: Board, { id }: BoardItem, from: BoardPoint, adds: boolean): Gesture {
  const before = board.view.getState().selection;
  const wasSelected = before.includes(id);
  const selection = wasSelected ? before : adds ? [...before, id] : [id];
  board.view.setState({ selection });
  // Settled at the press, so a frame doesn't pick up what it is dragged across.
  const ids = withFramed(board.doc(), selection);
  const drag = dragChange(board, tx('在白板上移动'), (base, to) => moved(base, ids, between(from, to)));
  return {
    ...drag,
    finish(to, hasMoved) {
      if (hasMoved) drag.finish(to, hasMoved);
      else if (wasSelected) board.view.setState({ selection: adds ? before.filter((one) => one !== id) : [id] });
    },
  };
}

/**
 * Shift is read at each move, so pressing it or letting go midway takes effect with the next one.
 */
const resizing = (board: Board, handle: ResizeHandle, from: BoardPoint): Gesture =>
  dragChange(board, tx('在白板上调整大小'), (base, to, { shiftKey }) =>
    updateItems(base, board.view.getState().selection, (item) =>
      resizeRect(
        item,
        handle,
        between(from, to),
        shiftKey || item.kind === 'image',
        item.kind === 'shape' ? LEAST_SHAPE_SIDE : LEAST_SIDE,
      ),
    ),
  );

/**
 * Without `adds` the press alone empties the selection. Each move builds it anew from what was
 * kept and what the rectangle takes, so items drop out again when the rectangle shrinks.
 */
function marquee({ view, doc }: Board, from: BoardPoint, adds: boolean): Gesture {
  const kept = adds ? view.getState().selection : [];
  view.setState({ selection: kept });
  return {
    move(to) {
      const rect = rectBetween(from, to);
      const taken = itemsInRect(doc().items ?? [], rect).map(({ id }) => id);
      view.setState({ marquee: rect, selection: [...new Set([...kept, ...taken])] });
    },
    finish() {},
  };
}

const creating = (board: Board, tool: 'frame' | Shape, from: BoardPoint): Gesture => ({
  move(to) {
    const rect = rectBetween(from, to);
    // The same bound as in draggedItem: below 0.024 the release makes a shape of the default size,
    // which a sketch of the drag would misrepresent.
    const isDrag = Math.max(rect.w, rect.h) >= 2 * LEAST_SIDE;
    const sketch = isDrag && tool !== 'frame' ? draggedItem(board.doc(), tool, from, to) : null;
    board.view.setState({ marquee: rect, sketch });
  },
  finish: (to) => addAndSelect(board, [draggedItem(board.doc(), tool, from, to)], tx('在白板上添加')),
});

/**
 * The blank item lives only in the view until its editor first saves. Then withWords adds it to
 * the document, or leaves nothing behind if it is a text without words.
 */
function typeAt({ view, doc }: Board, kind: 'sticky' | 'text', at: BoardPoint): void {
  const editing = blankItem(doc(), kind, at);
  view.setState({ editing, selection: [editing.id], tool: 'select' });
}

function gestureOf(board: Board, press: PointerEvent): Gesture | undefined {
  const { tool } = board.view.getState();
  const from = boardPoint(board, press);
  if (tool === 'hand' || tool === 'pen') return undefined;
  if (tool === 'sticky' || tool === 'text') return { finish: () => typeAt(board, tool, from) };
  if (tool !== 'select') return creating(board, tool, from);
  // Looked for before the item, so a press on a handle resizes. A missing or unknown name finds
  // nothing and falls through.
  const handle = RESIZE_HANDLES.find((name) => name === (press.target as HTMLElement).dataset.handle);
  if (handle) return resizing(board, handle, from);
  const item = itemAt(board, press);
  const adds = press.shiftKey || press.metaKey || press.ctrlKey;
  return item ? moving(board, item, from, adds) : marquee(board, from, adds);
}

/** Lets pointer and wheel work on a board. Gives the function that ends it. */
export function installGestures(board: Board): () => void {
  const { camera, view } = board;
  const { stage } = camera;
  const listening = new AbortController();
  const { signal } = listening;
  // While this is set, further presses start nothing, so a second finger can't begin a gesture of
  // its own.
  let running: AbortController | undefined;
  let pinching = false;

  // Aborting takes away all window listeners of the gesture at once. It may also be called when
  // nothing runs.
  const drop = () => {
    running?.abort();
    running = undefined;
    view.setState({ drag: null, marquee: null, sketch: null });
  };
  const isOwn = ({ target }: Event) => (target as Element).closest(OWN_PRESS) !== null;
  // Given to the camera as mayPan and asked in pressed too, so both judge a press alike. The order
  // counts: the middle button, held space and the hand tool come before the check for a field or a
  // running page.
  const pans = (press: PointerEvent): boolean => {
    const { tool, spaceHeld } = view.getState();
    if (press.button > 1) return false;
    if (press.button === 1 || spaceHeld || tool === 'hand') return true;
    if (isOwn(press)) return false;
    if (tool === 'pen') return !drawsWith(press) && !(press.target as Element).closest('.ink-own, .ink-text');
    // One finger pans from the bare stage only; on an item it moves the item.
    return tool === 'select' && press.pointerType === 'touch' && press.target === stage;
  };

  function pressed(press: PointerEvent): void {
    if (running || pinching || press.button !== 0 || isOwn(press)) return;
    // This ends an edit first, so that the gesture starts from a board that has its words.
    if (view.getState().tool !== 'pen') stage.focus({ preventScroll: true });
    // A touch that pans never reaches marquee, so the selection is cleared here.
    if (pans(press)) return void (press.pointerType === 'touch' && view.setState({ selection: [] }));
    const gesture = gestureOf(board, press);
    if (!gesture) return;
    running = new AbortController();
    const options = { signal: running.signal, capture: true };
    let hasMoved = false;
    const on = (type: 'pointermove' | 'pointerup' | 'pointercancel', handle: (event: PointerEvent) => void) =>
      window.addEventListener(type, (event) => event.pointerId === press.pointerId && handle(event), options);
    on('pointermove', (event) => {
      // Once passed, the threshold no longer counts, so a drag may come back to its start.
      if (!hasMoved && Math.hypot(event.clientX - press.clientX, event.clientY - press.clientY) < THRESHOLD) return;
      // Captured events go to the stage. Waiting for a real drag leaves a plain click its own
      // target, from which doubleClicked finds the item.
      if (!hasMoved) stage.setPointerCapture(event.pointerId);
      hasMoved = true;
      gesture.move?.(boardPoint(board, event), event);
    });
    on('pointerup', (event) => {
      // finish reads the drag from the view, so drop must come after it.
      gesture.finish(boardPoint(board, event), hasMoved);
      drop();
    });
    on('pointercancel', drop);
    window.addEventListener('keydown', (event) => event.key === 'Escape' && drop(), options);
  }

  function doubleClicked(event: MouseEvent): void {
    const item = itemAt(board, event);
    if (!item || view.getState().tool !== 'select' || isOwn(event)) return;
    // The body of a frame or a live item doesn't open it, only its head does; other items open
    // from anywhere.
    const onHead = (event.target as Element).closest('.board-head') !== null;
    if (onHead || !(item.kind === 'frame' || isLive(item))) openItem(board, item);
  }

  const endPanning = panAndZoom(stage, camera, {
    mayPan: pans,
    wheel: FINE_WHEEL,
    // A pinch drops the gesture that the first finger began, unfinished, and keeps new presses out
    // until it ends.
    onPinch(begins) {
      pinching = begins;
      if (begins) drop();
    },
  });
  stage.addEventListener('pointerdown', pressed, { signal });
  stage.addEventListener('dblclick', doubleClicked, { signal });
  return () => {
    listening.abort();
    endPanning();
    drop();
  };
}
