import { isRecord, recordsIn } from '@lumivane/core/formats';
import { upgradeCell } from './older-cells.ts';

type Fields = Record<string, unknown>;

/** An output as the file holds it; only the text of a stream is joined into one. */
export type OutputFile = Fields & { output_type?: string; metadata?: Fields };

export type CellFile = Fields & { cell_type?: string; metadata?: Fields; outputs?: OutputFile[] };

export interface NotebookCell {
  id: string;
  cell_type: 'code' | 'markdown' | 'raw';
  source: string;
  outputs: OutputFile[];
  execution_count: number | null;
  metadata: Fields;
  /** What else the file says about the cell, such as the pictures attached to it. */
  other?: Fields;
}

export interface Notebook {
  /** Never empty. */
  cells: NotebookCell[];
  metadata: Fields;
  nbformat: 4;
  nbformat_minor: number;
  /** Fields of the file that belong to no format yet known. */
  other?: Fields;
}

export const joined = (text: unknown): string =>
  Array.isArray(text) ? text.join('') : typeof text === 'string' ? text : '';
const split = (text: string): string[] => text.match(/[^\n]*\n|[^\n]+$/g) ?? [];
const newId = (): string => crypto.randomUUID().slice(0, 8);
const unlessEmpty = (other: Fields) => (Object.keys(other).length > 0 ? { other } : {});

export const emptyCell = (cell_type: NotebookCell['cell_type'] = 'code'): NotebookCell => ({
  id: newId(),
  cell_type,
  source: '',
  outputs: [],
  execution_count: null,
  metadata: {},
});

/** The same for the same text, so that two windows agree on the cells of a file that has no ids. */
function idFor(source: string, taken: Set<string>): string {
  let hash = 0x811c9dc5;
  for (let at = 0; at < source.length; at++) hash = Math.imul(hash ^ source.charCodeAt(at), 0x01000193) >>> 0;
  while (taken.has(hash.toString(16))) hash++;
  return hash.toString(16);
}

function readCell(cell: CellFile, taken: Set<string>): NotebookCell {
  const { id, cell_type, source, outputs, execution_count, metadata, ...other } = cell;
  const own = typeof id === 'string' && id && !taken.has(id) ? id : idFor(joined(source), taken);
  taken.add(own);
  return {
    id: own,
    cell_type: (cell_type ?? 'code') as NotebookCell['cell_type'],
    source: joined(source),
    outputs: recordsIn(outputs).map((output) =>
      output.output_type === 'stream' ? { ...output, text: joined(output.text) } : output,
    ),
    execution_count: typeof execution_count === 'number' ? execution_count : null,
    metadata: isRecord(metadata) ? metadata : {},
    ...unlessEmpty(other),
  };
}

/** Reads a notebook of format 3 or 4. Text that is not JSON fails with the JSON reader's error. */
export function parseNotebook(text: string): Notebook {
  const read: unknown = JSON.parse(text.replace(/^\ufeff/, '').trim() || '{}');
  const file = isRecord(read) ? read : {};
  const { cells, worksheets, metadata, nbformat, nbformat_minor, ...other } = file;
  const older = !Array.isArray(cells);
  const found: CellFile[] = older
    ? recordsIn(worksheets).flatMap((sheet) => recordsIn(sheet.cells).map(upgradeCell))
    : recordsIn(cells);
  const taken = new Set<string>();
  const minor = !older && typeof nbformat_minor === 'number' ? nbformat_minor : 0;
  return {
    cells: (found.length > 0 ? found : [{}]).map((cell) => readCell(cell, taken)),
    metadata: isRecord(metadata) ? metadata : {},
    nbformat: 4,
    nbformat_minor: Math.max(5, minor),
    ...unlessEmpty(other),
  };
}

/** Notebook programs write the fields of a record in alphabetical order. */
const ordered = (fields: Fields): Fields =>
  Object.fromEntries(Object.entries(fields).sort(([a], [b]) => (a < b ? -1 : a > b ? 1 : 0)));

function writeCell({ id, cell_type, source, outputs, execution_count, metadata, other }: NotebookCell): Fields {
  const cell = { ...other, cell_type, id, metadata, source: split(source) };
  if (cell_type !== 'code') return ordered(cell);
  const written = outputs.map((output) =>
    output.output_type === 'stream' ? { ...output, text: split(joined(output.text)) } : output,
  );
  return ordered({ ...cell, execution_count, outputs: written });
}

export function serializeNotebook({ cells, metadata, nbformat, nbformat_minor, other }: Notebook): string {
  const file = ordered({ ...other, cells: cells.map(writeCell), metadata, nbformat, nbformat_minor });
  return `${JSON.stringify(file, null, 1)}\n`;
}
