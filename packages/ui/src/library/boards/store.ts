import { type BoardDoc, type BoardItem, type BoardRect, rebaseBoardEdits } from '@lumivane/core/ink';
import { createStore, type StoreApi } from 'zustand';
import type { UpdateInk } from '../ink/index.ts';
import type { Camera } from '../pan-zoom/index.ts';
import type { Tool } from './edits.ts';

/** What one view of a board is doing; nothing of it is saved. */
export interface ViewState {
  tool: Tool;
  selection: string[];
  /** The item that is typed in, as it was when that began or last rested. It need not be on the board yet. */
  editing: BoardItem | null;
  /** A move or resize under way: the board when it began, and with the change. */
  drag: { base: BoardDoc; local: BoardDoc } | null;
  marquee: BoardRect | null;
  /** The frame or shape that is being dragged open. */
  sketch: BoardItem | null;
  spaceHeld: boolean;
  /** Id of the item that shows large. */
  enlarged: string | null;
  /** Id of an item that was changed there: until it shows small again, nothing of it runs on the board. */
  outdated: string | null;
  grid: boolean;
}

export type ViewStore = StoreApi<ViewState>;

export const createViewStore = (): ViewStore =>
  createStore<ViewState>(() => ({
    tool: 'select',
    selection: [],
    editing: null,
    drag: null,
    marquee: null,
    sketch: null,
    spaceHeld: false,
    enlarged: null,
    outdated: null,
    grid: false,
  }));

/** An open board, as its gestures, keys and menus reach it. */
export interface Board {
  set: string;
  view: ViewStore;
  camera: Camera;
  /** As it is by now. */
  doc(): BoardDoc;
  update: UpdateInk<BoardDoc>;
  openFile(path: string): void;
}

/** Changes that arrive during a drag show as well. */
export const withDrag = (doc: BoardDoc, drag: ViewState['drag']): BoardDoc =>
  !drag ? doc : doc === drag.base ? drag.local : rebaseBoardEdits(drag.base, drag.local)(doc);
