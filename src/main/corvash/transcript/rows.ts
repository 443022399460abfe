import { isRecord, type JsonRecord, parseJson } from '@lumivane/core/formats';
import { openRegular } from '../../regular-files/index.ts';

/** A line of a session file. One that is no JSON object has only its text. */
export interface Row {
  raw: string;
  j?: JsonRecord;
  type?: string;
  uuid?: string;
  parentUuid?: string;
}

/** Of a session that is read as a history. */
export const MAX_BYTES = 256 * 1024 * 1024;

const textOf = (value: unknown) => (typeof value === 'string' && value) || undefined;

function rowOf(raw: string): Row {
  const j = parseJson(raw);
  return isRecord(j)
    ? { raw, j, type: textOf(j.type), uuid: textOf(j.uuid), parentUuid: textOf(j.parentUuid) }
    : { raw };
}

/** Keeps every line that has content. */
export const parseJsonl = (text: string): Row[] =>
  text
    .split('\n')
    .filter((line) => /\S/.test(line))
    .map(rowOf);

/** Piece by piece, so that a file of hundreds of megabytes stalls no window. */
export async function* rowsOf(pieces: AsyncIterable<string>): AsyncGenerator<Row[]> {
  let rest = '';
  for await (const piece of pieces) {
    const end = piece.lastIndexOf('\n') + 1;
    if (end > 0) yield parseJsonl(rest + piece.slice(0, end));
    rest = end > 0 ? piece.slice(end) : rest + piece;
  }
  yield parseJsonl(rest);
}

/** How many rows the file has; nothing if one of them is no JSON object. */
export async function countRows(path: string): Promise<number | undefined> {
  const { file } = await openRegular(path);
  let count = 0;
  for await (const rows of rowsOf(file.createReadStream({ encoding: 'utf8' }))) {
    if (!rows.every(({ j }) => j)) return undefined;
    count += rows.length;
  }
  return count;
}

export async function readJsonl(path: string): Promise<Row[]> {
  const { file } = await openRegular(path);
  const parts: Row[][] = [];
  for await (const rows of rowsOf(file.createReadStream({ encoding: 'utf8' }))) parts.push(rows);
  return parts.flat();
}
