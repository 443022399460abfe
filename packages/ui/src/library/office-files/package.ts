import { tx } from '@lumivane/core/i18n';
import { Inflate, inflateSync } from 'fflate';

/** A zip archive whose entries are unpacked when they are asked for. */
export interface Package {
  names: string[];
  has(name: string): boolean;
  /** How many bytes an entry unpacks to; 0 when there is none. */
  size(name: string): number;
  /** Throws when the entry is damaged, or larger than the archive says. */
  read(name: string): Uint8Array | undefined;
  text(name: string): string | undefined;
}

interface Entry {
  /** Where its local header starts. */
  offset: number;
  packedSize: number;
  size: number;
  method: number;
  encrypted: boolean;
  unpacked?: Uint8Array;
}

const MB = 2 ** 20;
/** Unpacking may add this much to the archive's own size. */
const MOST_GROWTH = 400 * MB;
/** So many packed bytes become 64 MB at most, after which the size is checked again. */
const STEP = 2 ** 16;
const [STORED, DEFLATED] = [0, 8];
const [END_OF_DIRECTORY, END_LOCATOR_64, DIRECTORY_ENTRY] = [0x06054b50, 0x07064b50, 0x02014b50];
const IN_ZIP64 = 0xffffffff;

const startsWith = (bytes: Uint8Array, ...signature: number[]) => signature.every((byte, at) => bytes[at] === byte);
export const isZip = (bytes: Uint8Array): boolean => startsWith(bytes, 0x50, 0x4b);
/** The container of the Office formats of 1997 to 2003, and of newer files that have a password. */
export const isCompoundFile = (bytes: Uint8Array): boolean => startsWith(bytes, 0xd0, 0xcf, 0x11, 0xe0);

const damaged = () => new Error(tx('文件不完整或已损坏，请重新获取一份'));
const locked = () => new Error(tx('文件有密码保护，请先去掉密码再导入'));
const tooLarge = () => new Error(tx('文件解压后大得不正常，没有打开'));

/** The wide values that stand in for an entry's full 32-bit fields, in their order. */
function zip64Values(view: DataView, start: number, end: number): () => number {
  let at = start;
  while (at < end && view.getUint16(at, true) !== 1) at += 4 + view.getUint16(at + 2, true);
  at -= 4;
  return () => {
    at += 8;
    return Number(view.getBigUint64(at, true));
  };
}

function readDirectory(bytes: Uint8Array, view: DataView): Map<string, Entry> {
  const u16 = (at: number) => view.getUint16(at, true);
  const u32 = (at: number) => view.getUint32(at, true);
  const u64 = (at: number) => Number(view.getBigUint64(at, true));
  let end = bytes.length - 22;
  while (u32(end) !== END_OF_DIRECTORY) if (bytes.length - --end > 22 + 0xffff) throw damaged();
  let at = end >= 20 && u32(end - 20) === END_LOCATOR_64 ? u64(u64(end - 12) + 48) : u32(end + 16);
  const entries = new Map<string, Entry>();
  const decoder = new TextDecoder();
  while (u32(at) === DIRECTORY_ENTRY) {
    const extra = at + 46 + u16(at + 28);
    const comment = extra + u16(at + 30);
    const wide = zip64Values(view, extra, comment);
    const field = (place: number) => (u32(at + place) === IN_ZIP64 ? wide() : u32(at + place));
    const name = decoder.decode(bytes.subarray(at + 46, extra)).replaceAll('\\', '/');
    const entry = { size: field(24), packedSize: field(20), offset: field(42) };
    if (!name.endsWith('/')) entries.set(name, { ...entry, method: u16(at + 10), encrypted: (u16(at + 8) & 1) === 1 });
    at = comment + u16(at + 32);
  }
  return entries;
}

/** Unpacks into `bytes`, and tells how many there were; it stops soon after they are full. */
function inflateInto(bytes: Uint8Array, packed: Uint8Array): number {
  // A stream takes 200 kB of its own, however small the entry is.
  if (packed.length <= STEP) return inflateSync(packed, { out: bytes }).length;
  let written = 0;
  const stream = new Inflate((chunk) => {
    if (written + chunk.length <= bytes.length) bytes.set(chunk, written);
    written += chunk.length;
  });
  for (let at = 0; at < packed.length && written < bytes.length; at += STEP)
    stream.push(packed.subarray(at, at + STEP), at + STEP >= packed.length);
  return written;
}

function inflate(packed: Uint8Array, size: number): Uint8Array {
  // The spare byte shows an entry that is larger than it says.
  const bytes = new Uint8Array(size + 1);
  let written: number;
  try {
    written = inflateInto(bytes, packed);
  } catch {
    throw damaged();
  }
  if (written !== size) throw written > size ? tooLarge() : damaged();
  return bytes.subarray(0, size);
}

function decodeText(bytes: Uint8Array): string {
  const encoding = startsWith(bytes, 0xff, 0xfe) ? 'utf-16le' : startsWith(bytes, 0xfe, 0xff) ? 'utf-16be' : 'utf-8';
  return new TextDecoder(encoding).decode(bytes);
}

/**
 * Opens an Office file or an e-book. Throws, in words for the user, when it is empty, no archive, cut off, locked, or
 * would unpack to more than a document can be. Names are found whatever their case. With `keepsXml` an XML entry is
 * unpacked only once.
 */
export function openPackage(bytes: Uint8Array, { keepsXml = false } = {}): Package {
  if (bytes.length === 0) throw new Error(tx('文件是空的'));
  if (isCompoundFile(bytes)) throw locked();
  if (!isZip(bytes)) throw new Error(tx('文件的内容和扩展名不符，可能是别的格式'));
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.length);
  let entries: Map<string, Entry>;
  try {
    entries = readDirectory(bytes, view);
  } catch {
    throw damaged();
  }
  const all = [...entries.values()];
  if (all.some(({ encrypted }) => encrypted)) throw locked();
  if (all.reduce((sum, { size }) => sum + size, 0) > bytes.length + MOST_GROWTH) throw tooLarge();
  const anyCase = new Map([...entries].map(([name, entry]) => [name.toLowerCase(), entry]));
  const find = (name: string) => entries.get(name) ?? anyCase.get(name.toLowerCase());

  function read(name: string): Uint8Array | undefined {
    const entry = find(name);
    if (!entry) return undefined;
    const { offset, packedSize, size, method } = entry;
    if (offset + 30 > bytes.length) throw damaged();
    const start = offset + 30 + view.getUint16(offset + 26, true) + view.getUint16(offset + 28, true);
    const packed = bytes.subarray(start, start + packedSize);
    if (method === DEFLATED) {
      const unpacked = entry.unpacked ?? inflate(packed, size);
      if (keepsXml && name.endsWith('.xml')) entry.unpacked = unpacked;
      return unpacked;
    }
    if (method !== STORED || packed.length !== size) throw damaged();
    return packed;
  }

  return {
    names: [...entries.keys()],
    has: (name) => find(name) !== undefined,
    size: (name) => find(name)?.size ?? 0,
    read,
    text(name) {
      const content = read(name);
      return content && decodeText(content);
    },
  };
}

/**
 * For an archive that goes to a library with an unzipping of its own: throws unless every entry is as large as it says,
 * and all that is no picture or embedded file together at most `mostBytes`.
 */
export function checkPackage({ names, read }: Package, mostBytes: number): void {
  let total = 0;
  for (const name of names) {
    const size = read(name)?.length ?? 0;
    if (!/\/(?:media|embeddings|fonts)\/.*(?<!\.xml)$|^pictures\//i.test(name)) total += size;
    if (total > mostBytes) throw tooLarge();
  }
}
