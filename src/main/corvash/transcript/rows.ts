import type { FileHandle } from 'node:fs/promises';
import { isRecord, type JsonRecord, parseJson } from '@lumivane/core/formats';
import { openRegular } from '../../regular-files/index.ts';

/** A line of a session file. One that is no JSON object has only its text. */
export interface Row {
  /** Empty where nobody needs it beside the object: a long session takes half the room without. */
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

function rowOf(raw: string, keepsText: boolean): Row {
  const j = parseJson(raw);
  if (!isRecord(j)) return { raw };
  if (keepsText) return rowWith(j, raw);
  // Repeats the output that stands in the message, and no history needs it.
  if (j.toolUseResult) j.toolUseResult = undefined;
  return rowWith(j);
}

export const LINE_FEED = 10;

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
export const parseJsonl = (bytes: Buffer, keepsText = false): Row[] =>
  linesIn(bytes)
    .filter((line) => /\S/.test(line))
    .map((line) => rowOf(line, keepsText))
    .toArray();

/** Piece by piece, so that a file of hundreds of megabytes stalls no window. */
export async function* rowsOf(pieces: AsyncIterable<Buffer>, keepsText = false): AsyncGenerator<Row[]> {
  let rest: Buffer[] = [];
  for await (const piece of pieces) {
    const [first, end] = [piece.indexOf(LINE_FEED) + 1, piece.lastIndexOf(LINE_FEED) + 1];
    if (end > 0) {
      yield parseJsonl(Buffer.concat([...rest, piece.subarray(0, first)]), keepsText);
      yield parseJsonl(piece.subarray(first, end), keepsText);
      rest = [];
    }
    rest.push(Buffer.from(piece.subarray(end)));
  }
  yield parseJsonl(Buffer.concat(rest), keepsText);
}

/** Large enough for few steps, and small enough for no window to wait. */
export const PIECE_BYTES = 256 * 1024;

/** The next piece is read while one is worked on. Each is good only until the next is asked for. */
export async function* piecesOf(file: FileHandle): AsyncGenerator<Buffer> {
  const memory = [Buffer.allocUnsafeSlow(PIECE_BYTES), Buffer.allocUnsafeSlow(PIECE_BYTES)] as const;
  let reading = file.read(memory[0]);
  for (let count = 1; ; count++) {
    const { bytesRead, buffer } = await reading;
    if (bytesRead === 0) return;
    reading = file.read(memory[count % 2]!);
    reading.catch(() => {});
    yield buffer.subarray(0, bytesRead);
  }
}

export async function readJsonl(path: string, keepsText = false): Promise<Row[]> {
  const opened = await openRegular(path);
  await using file = opened.file;
  const parts: Row[][] = [];
  for await (const rows of rowsOf(piecesOf(file), keepsText)) parts.push(rows);
  return parts.flat();
}
