const PAGE_BITS = 18;
const PAGE = 2 ** PAGE_BITS;
const LONGEST_SLICE = 512;

/** The fields at the start of a list's record. */
const [HEAD, TAIL, ROOM, STORED] = [0, 1, 2, 3];
export const LIST_SIZE = 4;

/**
 * Shared memory, where there is any, since V8 does not count it: whenever other memory has grown by so much, it looks
 * through the whole process for garbage.
 */
function newPage(): Uint32Array {
  const size = PAGE * Uint32Array.BYTES_PER_ELEMENT;
  const isShared = typeof SharedArrayBuffer !== 'undefined';
  return new Uint32Array(isShared ? new SharedArrayBuffer(size) : new ArrayBuffer(size));
}

const sliceAfter = (stored: number): number => Math.min(Math.max(1, stored), LONGEST_SLICE);

/**
 * Memory of 32-bit numbers that only grows, addressed by place. A large library has a million words: as objects in maps
 * and arrays they would hold up the thread for tenths of a second, at each collection of garbage and each doubling.
 */
export class Arena {
  private readonly pages: Uint32Array[] = [newPage()];
  /** No record has the address 0. */
  private free = 1;

  /** The address of so many zeros. */
  allocate(size: number): number {
    if (this.free + size > this.pages.length * PAGE) this.free = (this.pages.push(newPage()) - 1) * PAGE;
    this.free += size;
    return this.free - size;
  }

  get(address: number): number {
    return this.pages[address >>> PAGE_BITS]![address & (PAGE - 1)]!;
  }

  set(address: number, value: number): void {
    this.pages[address >>> PAGE_BITS]![address & (PAGE - 1)] = value;
  }

  /** Gives the former value. */
  add(address: number, amount: number): number {
    const former = this.get(address);
    this.set(address, former + amount);
    return former;
  }

  /** A list is a record of `LIST_SIZE` and a chain of ever longer slices, each of which ends in the next one's address. */
  append(list: number, value: number): void {
    const stored = this.add(list + STORED, 1);
    if (this.get(list + ROOM) === 0) {
      const size = sliceAfter(stored);
      const slice = this.allocate(size + 1);
      this.set(stored === 0 ? list + HEAD : this.get(list + TAIL), slice);
      this.set(list + TAIL, slice);
      this.set(list + ROOM, size);
    }
    this.set(this.add(list + TAIL, 1), value);
    this.add(list + ROOM, -1);
  }

  *slices(list: number): Generator<Uint32Array> {
    const stored = this.get(list + STORED);
    for (let seen = 0, address = this.get(list + HEAD); seen < stored; ) {
      const [at, size] = [address % PAGE, sliceAfter(seen)];
      yield this.pages[address >>> PAGE_BITS]!.subarray(at, at + Math.min(size, stored - seen));
      address = this.get(address + size);
      seen += size;
    }
  }
}
