/*
 * Turns what a user asks of a board into calls on its parts: update changes the document,
 * view.setState changes tool, selection and what is open, and the camera moves the sight. Pointer
 * positions are divided by INK_UNITS into board units, and rectangles go back to pixels for the
 * camera. Adding and deleting change the document first and the selection after it.
 */
import { tx } from '@lumivane/core/i18n';
import {
  addItems,
  type BoardItem,
  type BoardPoint,
  type BoardRect,
  contentBox,
  removeItems,
  topZ,
} from '@lumivane/core/ink';
import { cleanErrorText, exporting, fileNameOf, saveBytes, useAppStore } from '../../frame/app/index.ts';
import { setInkActive } from '../ink/index.ts';
import type { Viewport } from '../pan-zoom/index.ts';
import { INK_UNITS } from '../reading/index.ts';
import { storePicture } from './assets.ts';
import { copiesOf, type Tool } from './edits.ts';
import { field, inPixels, inUnits, newItem, wordsField } from './items.ts';
import { exportBoardPng } from './picture.ts';
import type { Board } from './store.ts';
import { refreshThumbnails } from './thumbnails.ts';

const DROP_STEP = 0.04;

export const itemOf = ({ doc }: Board, id: string | undefined): BoardItem | undefined =>
  doc().items?.find((item) => item.id === id);

/**
 * The camera first undoes its own pan and zoom, so the result doesn't depend on what is in sight.
 */
export function boardPoint({ camera }: Board, event: { clientX: number; clientY: number }): BoardPoint {
  const { x, y } = camera.toCanvas({ x: event.clientX, y: event.clientY });
  return { x: x / INK_UNITS, y: y / INK_UNITS };
}

/**
 * Focusing the stage blurs an open text editor, which ends its edit. Tools other than select also
 * drop the selection.
 */
export function chooseTool({ view, camera }: Board, tool: Tool): void {
  view.setState({ tool, grid: false, ...(tool !== 'select' && { selection: [] }) });
  if (tool === 'pen') setInkActive(true);
  camera.stage.focus({ preventScroll: true });
}

const viewOf = ({ camera }: Board, rect: BoardRect, most = 1): Viewport =>
  camera.viewOf(inPixels(rect), most, undefined, 56);

/**
 * The box holds two corners, so [1, 1, 3, 2] becomes a rectangle with w 2 and h 1. Without a box
 * the view is the origin at zoom 1.
 */
export function wholeView(board: Board): Viewport {
  const box = contentBox(board.doc());
  return box
    ? viewOf(board, { x: box[0], y: box[1], w: box[2] - box[0], h: box[3] - box[1] })
    : { x: 0, y: 0, zoom: 1 };
}

/** Selects an item and brings it to the middle. */
export function revealItem(board: Board, item: BoardItem): void {
  board.view.setState({ selection: [item.id], tool: 'select', grid: false });
  board.camera.glideTo(viewOf(board, item, Math.max(0.7, board.camera.view.zoom)));
}

/** Types in an item, enlarges it or opens its file, as fits its kind. */
export function openItem(board: Board, item: BoardItem): void {
  // The item is kept as it is now, since withWords later compares the typed words with this state.
  if (wordsField(item)) board.view.setState({ editing: item, selection: [item.id] });
  else if (item.kind === 'file') board.openFile(field(item, 'path'));
  else if (item.kind !== 'shape') board.view.setState({ enlarged: item.id });
}

export function addAndSelect({ update, view }: Board, items: BoardItem[], label: string): void {
  update((doc) => addItems(doc, items), label);
  view.setState({ selection: items.map(({ id }) => id), tool: 'select' });
}

/**
 * The update reads the selection from the view, so it must run before the selection is emptied.
 */
export function deleteSelection({ update, view }: Board): void {
  update((doc) => removeItems(doc, view.getState().selection), tx('从白板删除'));
  view.setState({ selection: [] });
}

/**
 * The copies become the selection, so doing it again copies the copies, one offset further on.
 */
export const duplicateSelection = (board: Board): void =>
  addAndSelect(board, copiesOf(board.doc(), board.view.getState().selection), tx('复制一份'));

/** Adds the pictures among the files around a point, by default the middle of the view. */
export async function addPictures(board: Board, files: readonly File[], at?: BoardPoint): Promise<void> {
  // Taken before the first await, so panning while pictures are stored doesn't scatter them.
  const sight = inUnits(board.camera.sight);
  const { x, y } = at ?? { x: sight.x + sight.w / 2, y: sight.y + sight.h / 2 };
  // Half the width in sight, but at most 0.5: a sight 0.8 wide gives 0.4, one 2 wide gives 0.5.
  const w = Math.min(0.5, sight.w / 2);
  try {
    for (const [index, file] of files.filter(({ type }) => type.startsWith('image/')).entries()) {
      const { src, aspect } = await storePicture(board.set, file);
      // Each picture is centred and then shifted by its index. With w 0.4 and aspect 0.5 at (1,
      // 1), the first lies at (0.8, 0.9) and the second at (0.84, 0.94).
      const rect = { x: x + index * DROP_STEP - w / 2, y: y + index * DROP_STEP - (w * aspect) / 2, w, h: w * aspect };
      addAndSelect(
        board,
        [newItem('image', rect, topZ(board.doc().items) + 1, { src, name: file.name })],
        tx('放到白板'),
      );
    }
  } catch (error) {
    // Pictures added before the failure stay, and those after it are not tried.
    useAppStore.getState().showToast(cleanErrorText(error));
  }
}

export const exportPicture = (board: Board, title: string): Promise<void> =>
  exporting(async () => {
    const { camera, doc, set, view } = board;
    // Its handles would be in the screenshots.
    view.setState({ selection: [] });
    // Waits for a frame and then for a task after it, so that the board has been painted without
    // its selection.
    await new Promise((painted) => requestAnimationFrame(() => setTimeout(painted)));
    await refreshThumbnails(doc().items ?? [], camera.stage, true);
    const png = await exportBoardPng(doc(), set, undefined, camera.view.zoom);
    if (png) await saveBytes(`${fileNameOf(title)}.png`, png);
  });
