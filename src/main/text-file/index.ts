import { createRequire } from 'node:module';
import { isDeepStrictEqual } from 'node:util';
import { tx } from '@lumivane/core/i18n';
import { encodingOf, requireCertain, sideHunks, statedEncoding, type TextEncoding } from '@lumivane/core/text';

/** A text file as it lies on the disk. */
export interface TextFile {
  bytes: Uint8Array;
  encoding: TextEncoding;
  text: string;
}

// Few files need it, and its tables take long to load.
const iconv = (): typeof import('iconv-lite') => createRequire(import.meta.url)('iconv-lite');

const lineEnd = /\r\n?|\n/g;
const isWide = ({ name }: TextEncoding) => name.startsWith('utf-16');
const decode = (bytes: Uint8Array, { name }: TextEncoding) => new TextDecoder(name, { ignoreBOM: true }).decode(bytes);

function encoded(text: string, name: string): Buffer {
  if (name === 'utf-8') return Buffer.from(text);
  if (!name.startsWith('utf-16')) return iconv().encode(text, name);
  const units = Buffer.from(text, 'utf16le');
  return name === 'utf-16le' ? units : units.swap16();
}

/** Never another letter for one that the encoding lacks. */
function encode(text: string, encoding: TextEncoding): Buffer {
  const bytes = encoded(text, encoding.name);
  if (encoding.name.startsWith('utf-') || decode(bytes, encoding) === text) return bytes;
  const missing = [...text].filter((sign) => decode(encoded(sign, encoding.name), encoding) !== sign);
  throw new Error(
    tx('这个文件的编码是 {name}，存不了「{signs}」。可以先把文件另存为 UTF-8。', {
      name: encoding.name,
      signs: [...new Set(missing)].slice(0, 10).join(' '),
    }),
  );
}

export const textFile = (bytes: Uint8Array, encoding = encodingOf(bytes)): TextFile => ({
  bytes,
  encoding,
  text: decode(bytes.subarray(encoding.mark), encoding),
});

/** Where each line's own bytes begin and end. No encoding uses those of a line's end for anything else. */
function lineSpans({ bytes, encoding }: TextFile): { from: number; to: number }[] {
  const width = isWide(encoding) ? 2 : 1;
  const low = encoding.name === 'utf-16be' ? 1 : 0;
  const unit = (at: number) => (width === 2 && bytes[at + 1 - low] !== 0 ? -1 : bytes[at + low]);
  const spans: { from: number; to: number }[] = [];
  let from = encoding.mark;
  for (let at = from; at < bytes.length; at += width) {
    const code = unit(at);
    if (code !== 10 && code !== 13) continue;
    spans.push({ from, to: at });
    if (code === 13 && unit(at + width) === 10) at += width;
    from = at + width;
  }
  return [...spans, { from, to: bytes.length }];
}

const DOUBLE_BYTES: Record<string, RegExp> = {
  big5: /[\x81-\xfe]/,
  'euc-kr': /[\x81-\xfe]/,
  'euc-jp': /[\x8e\xa1-\xfe]/,
  shift_jis: /[\x81-\x9f\xe0-\xfc]/,
};

/** How many bytes the character has that begins there, if it is a valid one. */
function widthAt(bytes: Uint8Array, at: number, { name }: TextEncoding): number {
  const [first = 0, second = 0] = bytes.subarray(at, at + 2);
  if (name.startsWith('utf-16')) return 2;
  if (first < 0x80) return 1;
  if (name === 'gb18030') return second >= 0x30 && second <= 0x39 ? 4 : 2;
  if (name === 'utf-8') return first >= 0xf0 ? 4 : first >= 0xe0 ? 3 : 2;
  if (name === 'euc-jp' && first === 0x8f) return 3;
  return DOUBLE_BYTES[name]?.test(String.fromCharCode(first)) ? 2 : 1;
}

/** A changed line, with the bytes of all that stayed the same even where they are no valid text. */
function editedLine(bytes: Uint8Array, before: string, after: string, encoding: TextEncoding): Uint8Array {
  if (encoded(before, encoding.name).equals(bytes)) return encode(after, encoding);

  /** The byte at which each character begins. */
  const starts = new Map([[0, 0]]);
  for (let at = 0, length = 0; at < bytes.length; starts.set(length, at)) {
    const width = widthAt(bytes, at, encoding);
    length += decode(bytes.subarray(at, at + width), encoding).length;
    at += width;
  }
  const shorter = Math.min(before.length, after.length);
  let head = 0;
  while (head < shorter && before[head] === after[head]) head++;
  while (!starts.has(head)) head--;
  let tail = 0;
  while (tail < shorter - head && before.at(-1 - tail) === after.at(-1 - tail)) tail++;
  while (tail > 0 && !starts.has(before.length - tail)) tail--;
  const kept = tail === 0 ? bytes.length : (starts.get(before.length - tail) as number);
  const middle = encode(after.slice(head, after.length - tail), encoding);
  const spliced = Buffer.concat([bytes.subarray(0, starts.get(head)), middle, bytes.subarray(kept)]);
  return decode(spliced, encoding) === after ? spliced : encode(after, encoding);
}

/** What to write where a text replaces a whole file: a text file keeps its encoding. Null stands for no file. */
export function wholeText(former: Uint8Array | null, text: string): string | Uint8Array {
  if (!former) return text;
  const file = textFile(former);
  const { name, mark } = file.encoding;
  return (name === 'utf-8' && mark === 0) || file.text.includes('\0') ? text : withText(file, text);
}

/**
 * The file's bytes once it holds another text. Its encoding, its mark, and everything in lines that stay the same remain
 * as they are, line ends included: those of the text that is given don't matter. Throws for a letter that the encoding
 * lacks, and where that isn't certain.
 */
export function withText(file: TextFile, text: string): Uint8Array {
  const { bytes, encoding } = file;
  const before = file.text.split(lineEnd);
  const after = text.split(lineEnd);
  if (!isDeepStrictEqual(before, after)) requireCertain(encoding);
  const stated = encoding.name.startsWith('utf-') ? undefined : statedEncoding(text);
  // Whoever changes what an old file says of its encoding wants it written so, or others would misread all of it.
  if (stated && stated !== encoding.name && stated !== statedEncoding(file.text)) {
    const changed = { name: stated, mark: 0, isCertain: true };
    return withText(textFile(encode(file.text, changed), changed), text);
  }
  const ends: string[] = file.text.match(lineEnd) ?? [];
  const usual = ends[0] ?? '\n';
  const spans = lineSpans(file);
  const parts: Uint8Array[] = [bytes.subarray(0, encoding.mark)];
  let end: string | undefined;

  const write = (part: Uint8Array) => {
    // Two line ends that come side by side must not read as one.
    if (!isWide(encoding) && part[0] === 10 && parts.at(-1)?.at(-1) === 13) parts.push(Buffer.from('\n'));
    if (part.length > 0) parts.push(part);
  };
  const add = (lines: Uint8Array, endAfter = usual) => {
    if (end !== undefined) write(encode(end, encoding));
    write(lines);
    end = endAfter;
  };
  const keep = (from: number, to: number) => {
    if (to > from) add(bytes.subarray(spans[from]?.from, spans[to - 1]?.to), ends[to - 1]);
  };
  let at = 0;
  for (const hunk of sideHunks(before, after)) {
    keep(at, hunk.start);
    for (const [index, line] of hunk.lines.entries()) {
      const same = hunk.start + index;
      const span = same < hunk.end ? spans[same] : undefined;
      if (span) add(editedLine(bytes.subarray(span.from, span.to), before[same] ?? '', line, encoding), ends[same]);
      else add(encode(line, encoding));
    }
    at = hunk.end;
  }
  keep(at, before.length);
  return Buffer.concat(parts);
}
