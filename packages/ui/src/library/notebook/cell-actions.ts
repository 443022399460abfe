import { tx } from '@lumivane/core/i18n';
import { createRef } from 'react';
import { createStore } from 'zustand';
import type { EditedSource } from '../source-editing/index.ts';
import { changeCell, deletionOf, placeCell } from './edits.ts';
import { emptyCell, type Notebook, type NotebookCell } from './notebook-file.ts';
import { languageOf } from './notebook-html.ts';
import type { Runner } from './runner.ts';

type CellType = NotebookCell['cell_type'];

interface EditorState {
  selected?: string;
  /** The markdown cell that shows its source. */
  opened?: string;
  /** The latest at the end, each with where it stood. */
  removed: { cell: NotebookCell; index: number }[];
}

/** The deleted cells, which outlive the editor. */
const removedFrom = new WeakMap<EditedSource<Notebook>, EditorState['removed']>();

export type CellActions = ReturnType<typeof createCellActions>;

/** What the user can do with the cells in one editor. Without a runner nothing is run. */
export function createCellActions(source: EditedSource<Notebook>, runner: Runner | undefined) {
  const store = createStore<EditorState>(() => ({ removed: removedFrom.get(source) ?? [] }));
  store.subscribe(({ removed }) => removedFrom.set(source, removed));
  const focusMe = createRef<string>();
  const cells = () => source.value?.cells ?? [];
  const indexOf = (id: string | undefined) => cells().findIndex((cell) => cell.id === id);

  /** Some may be back by an undo. */
  const missing = () => store.getState().removed.filter(({ cell }) => indexOf(cell.id) < 0);

  function focus({ id, cell_type, source }: NotebookCell): void {
    focusMe.current = id;
    store.setState({ selected: id, opened: cell_type === 'markdown' && !source ? id : undefined });
  }

  function insert(type: CellType, index: number): void {
    const cell = emptyCell(type);
    source.type(placeCell(cell, index));
    focus(cell);
  }

  function run(chosen: NotebookCell[]): void {
    store.setState({ opened: undefined });
    const code = chosen.filter(({ cell_type }) => cell_type === 'code').map(({ id }) => id);
    if (code.length > 0 && source.value && languageOf(source.value) === 'python') runner?.run(code);
  }

  const runOne = (id: string) => run(cells().filter((cell) => cell.id === id));

  return {
    store,
    canRestore: () => missing().length > 0,
    focusMe,
    select: (id: string) => store.setState({ selected: id }),
    open: (id: string) => store.setState({ selected: id, opened: id }),
    write: (id: string, text: string) => source.type(changeCell(id, () => ({ source: text }))),
    save: () => void source.save(),
    run: runOne,
    runAll: () => run(cells()),
    /** Goes on to the next cell; to a new one when that is asked for, or at the end. */
    runAndAdvance(id: string, inserts: boolean) {
      runOne(id);
      const next = cells()[indexOf(id) + 1];
      if (next && !inserts) focus(next);
      else insert('code', indexOf(id) + 1);
    },
    /** After the selected cell, or at the end. */
    add: (type: CellType) => insert(type, indexOf(store.getState().selected) + 1 || cells().length),
    move(id: string, by: -1 | 1) {
      const index = indexOf(id);
      if (cells()[index + by]) source.type(placeCell(cells()[index]!, index + by));
    },
    setType(id: string, cell_type: CellType) {
      source.type(changeCell(id, () => ({ cell_type })));
      focusMe.current = id;
      store.setState({ selected: id, opened: id });
    },
    remove(id: string) {
      const index = indexOf(id);
      const cell = cells()[index]!;
      store.setState(({ removed }) => ({ removed: [...removed, { cell, index }] }));
      const { remove, restore } = deletionOf(cell, index);
      source.record(tx('删除单元格'), remove, restore).catch(() => {});
      if (cells().length === 0) insert('code', 0);
    },
    restore() {
      const removed = missing();
      const last = removed.at(-1);
      if (!last) return;
      source.type(placeCell(last.cell, last.index));
      store.setState({ removed: removed.slice(0, -1), selected: last.cell.id });
    },
  };
}
