/*
 * Writes a tree of storages and streams as a compound file with sectors of 4096 bytes. The tree is
 * flattened into directory entries, small streams are packed into shared sectors, and a table then
 * gives each part its chain of sectors. All places are settled before the first byte is written,
 * so the file goes out from front to back without seeking. The order in which sectors are taken
 * must therefore equal the order in which the parts are written.
 */
import { type FileHandle, open, readFile } from 'node:fs/promises';
import { shortened } from './shortened.ts';

/** A file whose bytes go into the container as they are. */
export interface FileContent {
  path: string;
  /**
   * So many bytes are taken from the file's start; what follows them is left out.
   */
  bytes: number;
}

export interface Stream {
  name: string;
  content: Uint8Array | FileContent;
}

export interface Storage {
  name: string;
  /** The class of what it holds. */
  id: Uint8Array;
  inside: (Storage | Stream)[];
}

const SECTOR = 4096;
/** Streams that are shorter than a sector share some, in pieces of this size. */
const PIECE = 64;
/**
 * A sector of the table holds 1024 numbers of four bytes.
 */
const PER_SECTOR = SECTOR / 4;

const FREE = 0xffffffff;
const END = 0xfffffffe;
const OF_TABLE = 0xfffffffd;
const OF_TABLE_LIST = 0xfffffffc;
const NOBODY = 0xffffffff;

/** Some systems lock files at 2 GB: the sector there stays empty. */
const LOCKED = 524_286;
/** So many sectors of the table stand in the file's first one; the others in a list. */
const TABLE_IN_HEAD = 109;

/** Tells readers what kind of compound file it is. */
const AAF = Buffer.from('0102010d00020000060e2b3403020101', 'hex');

/**
 * The links are indexes into the list of entries, or `NOBODY`. For a stream, `start` counts
 * sectors of the file or, below 4096 bytes, shared pieces.
 */
interface Entry {
  node: Storage | Stream;
  left: number;
  right: number;
  child: number;
  isRed: boolean;
  start: number;
}

const isStorage = (node: Storage | Stream): node is Storage => 'inside' in node;
const sizeOf = (node: Storage | Stream) => {
  if (isStorage(node)) return 0;
  return node.content instanceof Uint8Array ? node.content.length : node.content.bytes;
};
const sectorsFor = (bytes: number) => Math.ceil(bytes / SECTOR);

/**
 * Readers search the tree in this order: shorter names first, then by capitals, so "b" comes
 * before "aa". Names in one storage must differ by more than case, since equal ones have no order.
 */
function byName(a: Storage | Stream, b: Storage | Stream): number {
  const [first, second] = [a.name.toUpperCase(), b.name.toUpperCase()];
  return a.name.length - b.name.length || (first < second ? -1 : 1);
}

/** All entries; what lies in a storage forms a balanced tree. */
function entriesOf(root: Storage): Entry[] {
  const entries: Entry[] = [];
  const add = (node: Storage | Stream, isRed: boolean): [number, Entry] => {
    // A stream keeps `END` as its start when it is empty, because no sector is given to it later.
    const entry = { node, left: NOBODY, right: NOBODY, child: NOBODY, isRed, start: isStorage(node) ? 0 : END };
    return [entries.push(entry) - 1, entry];
  };
  // The middle node becomes the root of its part, and the halves follow on both sides. Five nodes
  // start at level 2, so the two nodes that reach level 0 are red. Seven start at level 3, end at
  // level 1 and are all black. Each path thus has equally many black nodes.
  const tree = (nodes: (Storage | Stream)[], levels: number): number => {
    if (nodes.length === 0) return NOBODY;
    const middle = nodes.length >> 1;
    // Red are those of the last level, when it isn't full.
    const [index, entry] = add(nodes[middle], levels === 0);
    entry.left = tree(nodes.slice(0, middle), levels - 1);
    entry.right = tree(nodes.slice(middle + 1), levels - 1);
    return index;
  };
  const fill = (entry: Entry) => {
    if (!isStorage(entry.node)) return;
    const { inside } = entry.node;
    entry.child = tree(inside.toSorted(byName), Math.floor(Math.log2(inside.length + 1)));
  };
  add(root, false);
  // The list grows while the loop runs, and the loop reaches the added entries too; that is how
  // nested storages get filled. The root must stay at index 0, where the directory expects it.
  for (const entry of entries) fill(entry);
  return entries;
}

function directoryOf(entries: Entry[], smallBytes: number): Buffer {
  const bytes = Buffer.alloc(sectorsFor(entries.length * 128) * SECTOR);
  // Unused places in the last sector need empty links as well, as 0 would point to the root.
  for (let at = 0; at < bytes.length; at += 128)
    for (const link of [68, 72, 76]) bytes.writeUInt32LE(NOBODY, at + link);
  for (const [index, { node, left, right, child, isRed, start }] of entries.entries()) {
    const at = index * 128;
    const isRoot = index === 0;
    // The root's start and length describe the shared sectors of the small streams.
    const length = isRoot ? smallBytes : sizeOf(node);
    bytes.write(node.name, at, 'utf16le');
    // Counted in bytes with the closing zero: "Header" gives 14. The field before it has 64 bytes,
    // so a name may have 31 characters at most.
    bytes.writeUInt16LE((node.name.length + 1) * 2, at + 64);
    bytes[at + 66] = isRoot ? 5 : isStorage(node) ? 1 : 2;
    bytes[at + 67] = isRed ? 0 : 1;
    for (const [offset, value] of [left, right, child].entries()) bytes.writeUInt32LE(value, at + 68 + offset * 4);
    if (isStorage(node)) bytes.set(node.id, at + 80);
    bytes.writeUInt32LE(start, at + 116);
    bytes.writeBigUInt64LE(BigInt(length), at + 120);
  }
  return bytes;
}

/** Which sector follows which. */
class Table {
  /**
   * At each sector's index stands the number of the sector after it, or one of the marks above.
   */
  readonly next: Uint32Array;
  readonly sectors: number;
  readonly listSectors: number;
  private free = 0;

  constructor(contentSectors: number) {
    // The table also lists its own sectors and those of its list, so its size is sought until it
    // stays the same. The extra 1 is for the sector that stays empty. With 1023 sectors of
    // content, the first round gives 1, the second needs 1025 places and gives 2, and the third
    // confirms it.
    let sectors = 0;
    let lists = 0;
    for (let known = -1; known !== sectors; ) {
      known = sectors;
      sectors = Math.ceil((contentSectors + sectors + lists + 1) / PER_SECTOR);
      lists = Math.max(0, Math.ceil((sectors - TABLE_IN_HEAD) / (PER_SECTOR - 1)));
    }
    this.sectors = sectors;
    this.listSectors = lists;
    this.next = new Uint32Array(sectors * PER_SECTOR).fill(FREE);
    this.next.fill(OF_TABLE, 0, sectors);
    this.next.fill(OF_TABLE_LIST, sectors, sectors + lists);
    this.free = sectors + lists;
  }

  /** The first of so many sectors in a row. */
  take(count: number): number {
    if (count === 0) return END;
    let last: number | undefined;
    let first: number | undefined;
    for (let left = count; left > 0; left--) {
      // The chain leads around the locked sector: 524,285 is followed by 524,287. Marking it keeps
      // it from counting as free.
      if (this.free === LOCKED) this.next[this.free++] = END;
      first ??= this.free;
      if (last !== undefined) this.next[last] = this.free;
      last = this.free++;
    }
    this.next[last!] = END;
    return first!;
  }
}

const bytesOfNumbers = (numbers: Uint32Array): Buffer => {
  // Filling with 0xff makes the unused numbers at the end read as `FREE`.
  const bytes = Buffer.alloc(sectorsFor(numbers.length * 4) * SECTOR, 0xff);
  for (const [index, number] of numbers.entries()) bytes.writeUInt32LE(number, index * 4);
  return bytes;
};

function headOf(
  table: Table,
  directory: { start: number; sectors: number },
  small: { start: number; sectors: number },
) {
  const head = Buffer.alloc(SECTOR);
  Buffer.from('d0cf11e0a1b11ae1', 'hex').copy(head);
  AAF.copy(head, 8);
  // Among these, 4 is the major version, and 12 and 6 give the sizes as powers of two: 4096 and
  // 64.
  for (const [index, value] of [0x3e, 4, 0xfffe, 12, 6].entries()) head.writeUInt16LE(value, 24 + index * 2);
  const { sectors, listSectors } = table;
  const lists = [listSectors > 0 ? sectors : END, listSectors];
  const numbers = [directory.sectors, sectors, directory.start, 0, SECTOR, small.start, small.sectors, ...lists];
  for (const [index, value] of numbers.entries()) head.writeUInt32LE(value, 40 + index * 4);
  // The table fills the file's first sectors after the head, so its part i lies in sector i.
  for (let i = 0; i < TABLE_IN_HEAD; i++) head.writeUInt32LE(i < sectors ? i : FREE, 76 + i * 4);
  return head;
}

/** Where the table's other sectors lie; the last number of each sector leads to the next one. */
function listOf({ sectors, listSectors }: Table): Buffer {
  const list = new Uint32Array(listSectors * PER_SECTOR).fill(FREE);
  for (let i = TABLE_IN_HEAD; i < sectors; i++) {
    const place = i - TABLE_IN_HEAD;
    // Skips the last number of each sector, which is kept for the link. Sector 1132 of the table
    // has place 1023 and goes to index 1024, the start of the second list sector.
    list[place + Math.floor(place / (PER_SECTOR - 1))] = i;
  }
  for (let i = 1; i <= listSectors; i++) list[i * PER_SECTOR - 1] = i < listSectors ? sectors + i : END;
  return bytesOfNumbers(list);
}

const READ_BYTES = 2 ** 22;

async function* piecesOf({ path, bytes }: FileContent): AsyncGenerator<Buffer> {
  await using file = await open(path);
  for (let at = 0; at < bytes; ) {
    const wanted = Math.min(READ_BYTES, bytes - at);
    const { buffer, bytesRead } = await file.read(Buffer.allocUnsafe(wanted), 0, wanted, at);
    // The directory already states the full length, so a file that ends early can't be completed.
    if (bytesRead === 0) throw shortened(path);
    at += bytesRead;
    yield buffer.subarray(0, bytesRead);
  }
}

/** Writes a compound file piece by piece: sounds may be larger than the memory. */
export async function writeContainer(
  file: FileHandle,
  root: Storage,
  { signal, progress }: { signal: AbortSignal; progress(fraction: number): void },
): Promise<void> {
  const entries = entriesOf(root);
  const streams = entries.filter(({ node }) => sizeOf(node) > 0) as (Entry & { node: Stream })[];
  const small = streams.filter(({ node }) => sizeOf(node) < SECTOR);
  const large = streams.filter(({ node }) => sizeOf(node) >= SECTOR);

  const pieces: Buffer[] = [];
  const nextPiece: number[] = [];
  for (const entry of small) {
    const { content } = entry.node;
    const bytes = content instanceof Uint8Array ? content : (await readFile(content.path)).subarray(0, content.bytes);
    entry.start = nextPiece.length;
    const count = Math.ceil(bytes.length / PIECE);
    // A stream of 150 bytes takes three pieces; starting at 5, they link 5 to 6, 6 to 7, and 7 to
    // the end.
    for (let i = 1; i <= count; i++) nextPiece.push(i < count ? entry.start + i : END);
    pieces.push(Buffer.concat([bytes], count * PIECE));
  }
  const smallBytes = nextPiece.length * PIECE;
  const smallTable = bytesOfNumbers(Uint32Array.from(nextPiece));

  // This order is also the order of the writes below; changing one without the other makes the
  // starts point to wrong data.
  const counts = [
    sectorsFor(entries.length * 128),
    smallTable.length / SECTOR,
    sectorsFor(smallBytes),
    ...large.map(({ node }) => sectorsFor(sizeOf(node))),
  ];
  const table = new Table(counts.reduce((sum, count) => sum + count, 0));
  const [directoryStart, smallTableStart, smallStart, ...starts] = counts.map((count) => table.take(count));
  for (const [index, entry] of large.entries()) entry.start = starts[index];
  entries[0].start = smallStart;

  // Sectors up to the last one in use, plus one for the head.
  const total = (1 + table.next.findLastIndex((next) => next !== FREE) + 1) * SECTOR;
  // The head comes before sector 0, so sector n begins at (n + 1) · 4096; here that is 4096 bytes
  // short of 2 GB.
  const locked = (LOCKED + 1) * SECTOR;
  let position = 0;
  const put = async (bytes: Uint8Array) => {
    for (let at = 0; at < bytes.length; ) {
      signal.throwIfAborted();
      if (position === locked) {
        await file.writeFile(Buffer.alloc(SECTOR));
        position += SECTOR;
      }
      // A write that would run into the locked sector is cut there; the next round writes zeros
      // for that sector and then goes on with the rest.
      const end = position < locked ? Math.min(bytes.length, at + locked - position) : bytes.length;
      await file.writeFile(bytes.subarray(at, end));
      position += end - at;
      at = end;
    }
    progress(position / total);
  };
  const fillSector = () => put(Buffer.alloc((SECTOR - (position % SECTOR)) % SECTOR));

  await put(
    headOf(table, { start: directoryStart, sectors: counts[0] }, { start: smallTableStart, sectors: counts[1] }),
  );
  await put(bytesOfNumbers(table.next));
  await put(listOf(table));
  // Made only now, since the entries needed their starts first.
  await put(directoryOf(entries, smallBytes));
  await put(smallTable);
  await put(Buffer.concat(pieces));
  await fillSector();
  for (const { node } of large) {
    if (node.content instanceof Uint8Array) await put(node.content);
    else for await (const piece of piecesOf(node.content)) await put(piece);
    await fillSector();
  }
}
