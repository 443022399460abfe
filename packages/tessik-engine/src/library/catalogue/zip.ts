import { createReadStream } from 'node:fs';
import { open } from 'node:fs/promises';
import { Readable } from 'node:stream';
import { createInflateRaw } from 'node:zlib';

export interface Member {
  path: string;
  /** Unpacked, as the archive says; what comes may be more. */
  bytes: number;
  /** Where its own header lies, and how long its packed content is. */
  offset: number;
  packed: number;
  method: number;
}

const LONGEST_END = 22 + 0xffff;
/** A list of a hundred thousand files takes a sixth of this. */
const LARGEST_LIST = 64 * 2 ** 20;
const UNKNOWN = 0xffffffff;
const DEFLATED = 8;

/** Sizes and places of large archives stand in an extra field, each only where the plain one has no room for it. */
function large(extra: Buffer, plain: readonly number[]): number[] {
  let at = 0;
  while (at + 4 <= extra.length && extra.readUInt16LE(at) !== 1) at += 4 + extra.readUInt16LE(at + 2);
  at += 4;
  return plain.map((value) => {
    if (value !== UNKNOWN || at + 8 > extra.length) return value;
    at += 8;
    return Number(extra.readBigUInt64LE(at - 8));
  });
}

function readMembers(list: Buffer, count: number): Member[] {
  const members: Member[] = [];
  let at = 0;
  while (members.length < count && at + 46 <= list.length && list.readUInt32LE(at) === 0x02014b50) {
    const name = at + 46;
    const extra = name + list.readUInt16LE(at + 28);
    const comment = extra + list.readUInt16LE(at + 30);
    const plain = [24, 20, 42].map((field) => list.readUInt32LE(at + field));
    const [bytes, packed, offset] = large(list.subarray(extra, comment), plain);
    const method = list.readUInt16LE(at + 10);
    members.push({ path: list.toString('utf8', name, extra), bytes, packed, offset, method });
    at = comment + list.readUInt16LE(at + 32);
  }
  return members;
}

/** What a ZIP archive says it holds; undefined for any other file. Nothing of it is unpacked. */
export async function membersOf(archive: string): Promise<Member[] | undefined> {
  const file = await open(archive, 'r');
  try {
    const { size } = await file.stat();
    const read = async (start: number, length: number) =>
      (await file.read(Buffer.alloc(length), 0, length, start)).buffer;
    const tailStart = Math.max(0, size - LONGEST_END);
    const tail = await read(tailStart, size - tailStart);
    const end = tail.lastIndexOf(Buffer.from('PK\x05\x06'));
    if (end < 0 || end + 22 > tail.length) return undefined;
    let count = tail.readUInt16LE(end + 10);
    let length = tail.readUInt32LE(end + 12);
    let start = tail.readUInt32LE(end + 16);
    if (end >= 20 && tail.readUInt32LE(end - 20) === 0x07064b50) {
      const whole = await read(Number(tail.readBigUInt64LE(end - 12)), 56);
      count = Number(whole.readBigUInt64LE(32));
      length = Number(whole.readBigUInt64LE(40));
      start = Number(whole.readBigUInt64LE(48));
    }
    if (length > LARGEST_LIST || start + length > size) return undefined;
    return readMembers(await read(start, length), count);
  } catch (error) {
    // Numbers that lead out of the file.
    if (error instanceof RangeError) return undefined;
    throw error;
  } finally {
    await file.close();
  }
}

/** The content of one member, which may go on beyond the size that the archive names. */
export async function contentOf(archive: string, { offset, packed, method }: Member): Promise<Readable> {
  if (packed === 0) return Readable.from([]);
  const file = await open(archive, 'r');
  const head = await file.read(Buffer.alloc(30), 0, 30, offset).finally(() => file.close());
  const start = offset + 30 + head.buffer.readUInt16LE(26) + head.buffer.readUInt16LE(28);
  const content = createReadStream(archive, { start, end: start + packed - 1 });
  if (method !== DEFLATED) return content;
  const unpacked = createInflateRaw();
  content.on('error', (error) => unpacked.destroy(error));
  unpacked.on('close', () => content.destroy());
  return content.pipe(unpacked);
}
