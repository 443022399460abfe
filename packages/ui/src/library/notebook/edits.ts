/*
 * Builds notebook changes as functions from one notebook to the next, and merges two changed
 * versions against their common base. An edit looks up its cell by id when it is applied, so it
 * still fits a notebook that has changed since the edit was made. Inputs are copied, not altered.
 * `notebookFormat` bundles reading, writing and merging for the source editing code.
 */
import { mergeTexts } from '@lumivane/core/text';
import type { SourceFormat } from '../source-editing/index.ts';
import { type Notebook, type NotebookCell, serializeNotebook } from './notebook-file.ts';
import { readNotebook } from './notebook-html.ts';

export type NotebookEdit = (notebook: Notebook) => Notebook;

export const changeCell =
  (id: string, change: (cell: NotebookCell) => Partial<NotebookCell>): NotebookEdit =>
  (notebook) => ({
    ...notebook,
    cells: notebook.cells.map((cell) => (cell.id === id ? { ...cell, ...change(cell) } : cell)),
  });

/** Puts a cell at an index, from wherever it was. */
export const placeCell =
  (cell: NotebookCell, index: number): NotebookEdit =>
  (notebook) => ({ ...notebook, cells: notebook.cells.filter(({ id }) => id !== cell.id).toSpliced(index, 0, cell) });

const removeCell =
  (id: string): NotebookEdit =>
  (notebook) => ({ ...notebook, cells: notebook.cells.filter((cell) => cell.id !== id) });

const hasCell = ({ cells }: Notebook, id: string, source?: string): boolean =>
  cells.some((cell) => cell.id === id && (source === undefined || cell.source === source));

/** Takes a cell away, unless something else was written in it since, and puts it back where it is gone. */
export const deletionOf = (cell: NotebookCell, index: number): Record<'remove' | 'restore', NotebookEdit> => ({
  remove: (notebook) => (hasCell(notebook, cell.id, cell.source) ? removeCell(cell.id)(notebook) : notebook),
  restore: (notebook) => (hasCell(notebook, cell.id) ? notebook : placeCell(cell, index)(notebook)),
});

/**
 * Compares JSON texts, so the same fields in another order count as different.
 */
const isSame = (one: unknown, other: unknown): boolean =>
  one === other || JSON.stringify(one) === JSON.stringify(other);

function mergeCell(base: NotebookCell, mine: NotebookCell, theirs: NotebookCell): NotebookCell {
  // Outputs and their count come from one side together, so a number never stands beside another
  // run's results. Mine win if they changed, even when theirs did too.
  const { outputs, execution_count } = isSame(
    [mine.outputs, mine.execution_count],
    [base.outputs, base.execution_count],
  )
    ? theirs
    : mine;
  const { cell_type } = mine.cell_type === base.cell_type ? theirs : mine;
  return {
    ...theirs,
    cell_type,
    outputs,
    execution_count,
    source: mergeTexts(base.source, mine.source, theirs.source),
  };
}

/** Three-way merge by the cells' ids. A cell that one side typed in stays, even where the other side removed it. */
export function mergeNotebooks(base: Notebook, mine: Notebook, theirs: Notebook): Notebook {
  const byId = ({ cells }: Notebook) => new Map(cells.map((cell) => [cell.id, cell]));
  const [before, own, other] = [byId(base), byId(mine), byId(theirs)];
  // Leaves out cells that mine added or removed, so only a real move makes the two orders differ.
  const sharedOrder = ({ cells }: Notebook) => cells.map(({ id }) => id).filter((id) => before.has(id) && own.has(id));
  // Mine sets the order only if it moved something: with base a,b,c and mine c,a,b, mine leads.
  const [leading, following] = isSame(sharedOrder(base), sharedOrder(mine)) ? [theirs, mine] : [mine, theirs];
  const order = leading.cells.map(({ id }) => id);
  following.cells.forEach(({ id }, index) => {
    // A cell missing from the leading order goes right after its neighbour: with theirs a,b,c,t
    // and mine a,m,b,c, m lands at index 1. One with no cell before it goes to the front.
    if (!order.includes(id)) order.splice(order.indexOf(following.cells[index - 1]?.id ?? '') + 1, 0, id);
  });
  const cells = order.flatMap((id) => {
    const [was, a, b] = [before.get(id), own.get(id), other.get(id)];
    // Without a base cell, mine stands in for it, so theirs counts as the change.
    if (a && b) return [mergeCell(was ?? a, a, b)];
    const only = (a ?? b) as NotebookCell;
    // A cell on one side only was either added there, and differs from the missing base, or
    // removed by the other side. With base b:2, an unchanged b:2 goes and b:2! stays.
    return only.source === was?.source ? [] : [only];
  });
  return { ...theirs, cells };
}

export const notebookFormat: SourceFormat<Notebook> = {
  read: readNotebook,
  write: serializeNotebook,
  merge: mergeNotebooks,
  words: ({ cells }) => cells.map(({ source }) => source).join('\n\n'),
};

/** The same merge for the texts of files. */
export const mergeNotebookFiles = (...texts: [base: string, mine: string, theirs: string]): string => {
  const [base, mine, theirs] = texts.map(readNotebook) as [Notebook, Notebook, Notebook];
  return serializeNotebook(mergeNotebooks(base, mine, theirs));
};
