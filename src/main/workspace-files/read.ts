/*
 * Turns an open file into numbered lines or a base64 picture, chosen by the extension of its name.
 * For text, `linesOf` decodes chunk by chunk and `readText` numbers the wanted range, ending with
 * the offset to continue from if more follows. `readFileTool` opens and closes the file itself,
 * while `readOpenFile` leaves the handle to its caller.
 */
import type { FileHandle } from 'node:fs/promises';
import { extname } from 'node:path';
import { TextDecoder } from 'node:util';
import { mt } from '@lumivane/core/i18n';
import { encodingOf } from '@lumivane/core/text';
import { inWorkspace } from '../workspace/index.ts';
import { withRegularFile } from './regular-file.ts';

export interface ToolOut {
  text: string;
  image?: { data: string; mimeType: string };
}

export const MAX_RESULT = 60_000;
const MAX_IMAGE_BYTES = 8_000_000;
const MAX_LINE = 2000;
const CHUNK_BYTES = 1 << 20;
const BINARY_PROBE_BYTES = 8000;
/** A larger file's lines are not counted, and no more than this is read from the first wanted line on. */
const MAX_SCANNED_BYTES = 64_000_000;

const imageTypes = new Map([
  ['.png', 'image/png'],
  ['.jpg', 'image/jpeg'],
  ['.jpeg', 'image/jpeg'],
  ['.gif', 'image/gif'],
  ['.webp', 'image/webp'],
]);

function decoderFor(chunk: Buffer, isFirst: boolean): TextDecoder {
  // A full chunk may end inside a character, so the sample stops before its last line break.
  // Without a break it is just the first four bytes, enough for a byte order mark.
  const sample = chunk.length < CHUNK_BYTES ? chunk : chunk.subarray(0, Math.max(4, chunk.lastIndexOf(10)));
  const { name, mark } = encodingOf(sample);
  // Text in UTF-16 is full of zero bytes, so they only count against a file without a mark.
  if (isFirst && mark === 0 && sample.subarray(0, BINARY_PROBE_BYTES).includes(0))
    throw new Error(mt('这是二进制文件，不能当作文本读', 'This is a binary file; it cannot be read as text'));
  return new TextDecoder(name);
}

/** The file's lines, a chunk's worth at a time. A very long line comes cut, without waiting for its end. */
async function* linesOf(file: FileHandle, signal?: AbortSignal): AsyncGenerator<string[]> {
  const buffer = Buffer.allocUnsafe(CHUNK_BYTES);
  let decoder: TextDecoder | undefined;
  let isAscii = true;
  let unfinished = '';
  let alreadyGiven = false;
  for (let ended = false; !ended; ) {
    signal?.throwIfAborted();
    const chunk = buffer.subarray(0, (await file.read(buffer, 0, CHUNK_BYTES)).bytesRead);
    ended = chunk.length === 0;
    // The first chunk beyond ASCII tells the encoding.
    if (!decoder || (isAscii && !ended)) decoder = decoderFor(chunk, !decoder);
    // The decoder may be replaced only while everything so far was ASCII, since it then holds no
    // half character.
    isAscii &&= chunk.every((byte) => byte < 0x80);
    const lines: string[] = (unfinished + decoder.decode(chunk, { stream: !ended })).split('\n');
    const last = lines.at(-1) as string;
    // 2001 characters may still be a full line and its '\r', so only a longer one is given early.
    // The rest of it is then skipped up to the next line break, so that it counts once.
    const givesLast: boolean = ended || last.length > MAX_LINE + 1 || (alreadyGiven && lines.length === 1);
    yield lines.slice(alreadyGiven ? 1 : 0, givesLast ? undefined : -1);
    unfinished = givesLast ? '' : last;
    alreadyGiven = givesLast;
  }
}

function numbered(number: number, line: string): string {
  const text = line.endsWith('\r') ? line.slice(0, -1) : line;
  // The cut may split a surrogate pair; `toWellFormed` replaces the half that is left.
  return `${String(number).padStart(6)}\t${text.length > MAX_LINE ? `${text.slice(0, MAX_LINE).toWellFormed()}…` : text}`;
}

interface Range {
  /** The first line, from 1. */
  offset?: number;
  limit?: number;
  signal?: AbortSignal;
}

async function readText(file: FileHandle, size: number, { offset = 1, limit = 2000, signal }: Range): Promise<string> {
  const first = Math.max(1, Math.floor(offset));
  const count = Math.max(1, Math.min(5000, Math.floor(limit)));
  const shown: string[] = [];
  // `length` starts at -1 because joined lines have one break fewer than there are lines.
  let [total, length, scanned, tooLong, counted] = [0, -1, 0, false, true];

  for await (const lines of linesOf(file, signal)) {
    for (const line of lines) {
      // Lines past the range are still counted, for the total in the notice.
      if (++total < first || shown.length === count || tooLong) continue;
      const text = numbered(total, line);
      length += text.length + 1;
      // A cut line stays far below the limit, so at least one wanted line is shown and the next
      // offset moves on.
      tooLong = length > MAX_RESULT;
      if (!tooLong) shown.push(text);
    }
    if (shown.length > 0) scanned += CHUNK_BYTES;
    // A file over 64 MB is read only until a line beyond the shown ones turns up, or the scan
    // limit is passed; its size then stands in for the line count.
    counted = size <= MAX_SCANNED_BYTES || (total < first + shown.length && scanned <= MAX_SCANNED_BYTES);
    if (!counted) break;
  }

  const next = first + shown.length;
  if (counted && next > total) return shown.join('\n');
  const megabytes = Math.round(size / 1_000_000);
  const whole = counted
    ? mt(`共 ${total} 行`, `${total} lines in total`)
    : mt(`共 ${megabytes} MB`, `${megabytes} MB in total`);
  if (tooLong) shown.push(mt('…（太长已截断）', '…(too long; truncated)'));
  shown.push(mt(`…（${whole}，用 offset=${next} 继续读）`, `…(${whole}; use offset=${next} to continue reading)`));
  return shown.join('\n');
}

/** Numbered lines of a text file, or a picture to look at; `path` is what it is called by. */
export async function readOpenFile(path: string, file: FileHandle, size: number, range: Range = {}): Promise<ToolOut> {
  const mimeType = imageTypes.get(extname(path).toLowerCase());
  if (!mimeType) return { text: await readText(file, size, range) };
  if (size > MAX_IMAGE_BYTES) throw new Error(mt('图片太大（超过 8 MB）', 'Image too large (over 8 MB)'));
  const kilobytes = Math.round(size / 1024);
  return {
    text: mt(`图片 ${path}（${kilobytes} KB）`, `Image ${path} (${kilobytes} KB)`),
    image: { data: await file.readFile('base64'), mimeType },
  };
}

export const readFileTool = (path: string, root: string, range: Range = {}): Promise<ToolOut> =>
  withRegularFile(inWorkspace(path, root), (file, size) => readOpenFile(path, file, size, range));
