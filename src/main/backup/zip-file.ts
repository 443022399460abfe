import { fdatasyncSync, ftruncateSync, type Stats, writeSync } from 'node:fs';
import { constants, crc32, deflateRawSync } from 'node:zlib';

const HELD_AT_MOST = 4 * 1024 * 1024;
/** Else the disk would get it all at once, and what windows save meanwhile would wait behind it. */
const FLUSHED_EVERY = 64 * 1024 * 1024;

/** Thousands of small pieces reach the disk as a few large ones. */
class Output {
  readonly #file: number;
  readonly #held = Buffer.allocUnsafe(HELD_AT_MOST);
  #heldSize = 0;
  #written = 0;
  #flushed = 0;

  constructor(file: number) {
    this.#file = file;
  }

  get end(): number {
    return this.#written + this.#heldSize;
  }

  add(bytes: Buffer): void {
    if (this.#heldSize + bytes.length > HELD_AT_MOST) this.write();
    bytes.copy(this.#held, this.#heldSize);
    this.#heldSize += bytes.length;
  }

  write(): void {
    this.#put(this.#held.subarray(0, this.#heldSize), this.#written);
    this.#written = this.end;
    this.#heldSize = 0;
    if (this.#written - this.#flushed < FLUSHED_EVERY) return;
    fdatasyncSync(this.#file);
    this.#flushed = this.#written;
  }

  /** Takes the place of as many bytes that were added at `start`. */
  replace(start: number, bytes: Buffer): void {
    if (start < this.#written) this.#put(bytes, start);
    else bytes.copy(this.#held, start - this.#written);
  }

  backTo(start: number): void {
    this.write();
    ftruncateSync(this.#file, start);
    this.#written = start;
    this.#flushed = Math.min(this.#flushed, start);
  }

  #put(bytes: Buffer, start: number): void {
    for (let done = 0; done < bytes.length; )
      done += writeSync(this.#file, bytes, done, bytes.length - done, start + done);
  }
}

/** Each piece by itself, so that memory stays flat; a small one asks for little. */
const pack = (piece: Buffer): Buffer =>
  deflateRawSync(piece, {
    finishFlush: constants.Z_SYNC_FLUSH,
    chunkSize: Math.min(piece.length + 64, constants.Z_DEFAULT_CHUNK),
  });

const u16 = (...values: number[]) => Buffer.from(Uint8Array.from(values.flatMap((n) => [n & 0xff, n >> 8])));
const u32 = (...values: number[]) => u16(...values.flatMap((n) => [n & 0xffff, n >>> 16]));
const u64 = (...values: number[]) => u32(...values.flatMap((n) => [n % 2 ** 32, Math.floor(n / 2 ** 32)]));

const MOST_16 = 0xffff;
const MOST_32 = 0xffffffff;
/** Packing can make a file a little larger. */
const LARGE = MOST_32 - 64 * 1024 * 1024;
const BY_UNIX = (3 << 8) | 63;
const WITH_LARGE = 45;
const NAMES_IN_UTF8 = 1 << 11;
const PACKED = 8;
const END_OF_PACKED = Buffer.from([3, 0]);

/** As the format has it: in local time, from 1980 on. */
function dosTime(time: Date): [time: number, date: number] {
  const year = time.getFullYear() - 1980;
  if (year < 0) return [0, 0x21];
  return [
    (time.getHours() << 11) | (time.getMinutes() << 5) | (time.getSeconds() >> 1),
    (Math.min(year, 127) << 9) | ((time.getMonth() + 1) << 5) | time.getDate(),
  ];
}

export interface Content {
  pieces: Iterable<Buffer>;
  /** The most that the pieces hold together. */
  size: number;
  isPacked: boolean;
}
const NOTHING: Content = { pieces: [], size: 0, isPacked: false };

/** Writes a zip archive into an open, empty file. Each piece of a file must be smaller than what is held. */
export class ZipFile {
  readonly #output: Output;
  /** As Latin-1: small buffers would keep the memory in which they lie among others. */
  readonly #directory: string[] = [];

  constructor(file: number) {
    this.#output = new Output(file);
  }

  /** When `pieces` fails, nothing of the entry stays in the archive. */
  add(
    path: string,
    { mtime, mtimeMs, mode }: Pick<Stats, 'mtime' | 'mtimeMs' | 'mode'>,
    { pieces, size: most, isPacked } = NOTHING,
  ): void {
    const name = Buffer.from(path);
    const [time, date] = dosTime(mtime);
    const seconds = Math.min(Math.max(0, Math.floor(mtimeMs / 1000)), 0x7fffffff);
    const exactTime = Buffer.concat([u16(0x5455, 5), Buffer.from([1]), u32(seconds)]);
    const isLarge = most > LARGE;
    const start = this.#output.end;
    let [sum, size, packedSize] = [0, 0, 0];

    /** What both the entry's own header and the directory say. */
    function description(isLong: boolean, extra: Buffer): Buffer {
      return Buffer.concat([
        u16(isLong ? WITH_LARGE : 20, NAMES_IN_UTF8, isPacked ? PACKED : 0, time, date),
        u32(sum, isLong ? MOST_32 : packedSize, isLong ? MOST_32 : size),
        u16(name.length, extra.length),
      ]);
    }
    function header(): Buffer {
      const sizes = isLarge ? [u16(1, 16), u64(size, packedSize)] : [];
      const extra = Buffer.concat([exactTime, ...sizes]);
      return Buffer.concat([u32(0x04034b50), description(isLarge, extra), name, extra]);
    }

    this.#output.add(header());
    const dataStart = this.#output.end;
    try {
      for (const piece of pieces) {
        sum = crc32(piece, sum);
        size += piece.length;
        this.#output.add(isPacked ? pack(piece) : piece);
      }
    } catch (error) {
      this.#output.backTo(start);
      throw error;
    }
    if (isPacked) this.#output.add(END_OF_PACKED);
    packedSize = this.#output.end - dataStart;
    this.#output.replace(start, header());

    const isLong = isLarge || start >= MOST_32;
    const extra = Buffer.concat([exactTime, ...(isLong ? [u16(1, 24), u64(size, packedSize, start)] : [])]);
    const attributes = [u16(0, 0, 0, 0, mode), u32(isLong ? MOST_32 : start)];
    const entry = [u32(0x02014b50), u16(BY_UNIX), description(isLong, extra), ...attributes, name, extra];
    this.#directory.push(Buffer.concat(entry).toString('latin1'));
  }

  end(): void {
    const count = this.#directory.length;
    const start = this.#output.end;
    for (const entry of this.#directory) this.#output.add(Buffer.from(entry, 'latin1'));
    const end = this.#output.end;
    const size = end - start;
    if (count >= MOST_16 || end >= MOST_32) {
      this.#output.add(Buffer.concat([u32(0x06064b50), u64(44), u16(BY_UNIX, WITH_LARGE), u32(0, 0)]));
      this.#output.add(u64(count, count, size, start));
      this.#output.add(Buffer.concat([u32(0x07064b50, 0), u64(end), u32(1)]));
    }
    const shown = Math.min(count, MOST_16);
    this.#output.add(Buffer.concat([u32(0x06054b50), u16(0, 0, shown, shown)]));
    this.#output.add(Buffer.concat([u32(Math.min(size, MOST_32), Math.min(start, MOST_32)), u16(0)]));
    this.#output.write();
  }
}
