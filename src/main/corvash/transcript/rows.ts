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

export const rowWith = (j: JsonRecord, raw = ''): Row => ({
  raw,
  j,
  type: textOf(j.type),
  uuid: textOf(j.uuid),
  parentUuid: textOf(j.parentUuid),
});

function rowOf(raw: string): Row {
  const j = parseJson(raw);
  return isRecord(j) ? rowWith(j, raw) : { raw };
}

const LINE_FEED = 10;

/** Each line is decoded by itself: those without wide characters take half the room, and are parsed faster. */
function* linesIn(bytes: Buffer): Generator<string> {
  for (let start = 0; start < bytes.length; ) {
    const found = bytes.indexOf(LINE_FEED, start);
    const end = found < 0 ? bytes.length : found;
    yield bytes.toString('utf8', start, end);
    start = end + 1;
  }
}

/** Keeps every line that has content. */
export const parseJsonl = (bytes: Buffer): Row[] =>
  linesIn(bytes)
    .filter((line) => /\S/.test(line))
    .map(rowOf)
    .toArray();

/** Piece by piece, so that a file of hundreds of megabytes stalls no window. */
export async function* rowsOf(pieces: AsyncIterable<Buffer>): AsyncGenerator<Row[]> {
  let rest: Buffer[] = [];
  for await (const piece of pieces) {
    const end = piece.lastIndexOf(LINE_FEED) + 1;
    if (end > 0) yield parseJsonl(Buffer.concat([...rest, piece.subarray(0, end)]));
    rest = end > 0 ? [piece.subarray(end)] : [...rest, piece];
  }
  yield parseJsonl(Buffer.concat(rest));
}

/** Large enough for few steps, and small enough for no window to wait. */
export const PIECE_BYTES = 256 * 1024;

export async function readJsonl(path: string): Promise<Row[]> {
  const { file } = await openRegular(path);
  const parts: Row[][] = [];
  for await (const rows of rowsOf(file.createReadStream({ highWaterMark: PIECE_BYTES }))) parts.push(rows);
  return parts.flat();
}
