const PAGE_BITS = 18;
const PAGE = 2 ** PAGE_BITS;
const LONGEST_SLICE = 512;

const sliceAfter = (stored: number): number => Math.min(Math.max(1, stored), LONGEST_SLICE);

/**
 * Many lists of numbers that only grow. They lie in shared pages, each as a chain of ever longer slices that end in the
 * address of the next: an array for each of a million words would keep the garbage collector busy.
 */
export class Postings {
  private readonly pages: Uint32Array[] = [];
  private free = 0;
  private readonly head: number[] = [];
  private readonly tail: number[] = [];
  private readonly room: number[] = [];
  private readonly stored: number[] = [];

  /** Gives the number of a new, empty list. */
  create(): number {
    this.head.push(0);
    this.tail.push(0);
    this.room.push(0);
    return this.stored.push(0) - 1;
  }

  append(list: number, value: number): void {
    if (this.room[list] === 0) this.extend(list);
    this.write(this.tail[list]!++, value);
    this.room[list]!--;
    this.stored[list]!++;
  }

  *slices(list: number): Generator<Uint32Array> {
    const stored = this.stored[list]!;
    for (let seen = 0, address = this.head[list]!; seen < stored; ) {
      const [page, at, size] = [this.pages[address >>> PAGE_BITS]!, address % PAGE, sliceAfter(seen)];
      yield page.subarray(at, at + Math.min(size, stored - seen));
      address = page[at + size]!;
      seen += size;
    }
  }

  private write(address: number, value: number): void {
    this.pages[address >>> PAGE_BITS]![address & (PAGE - 1)] = value;
  }

  private extend(list: number): void {
    const size = sliceAfter(this.stored[list]!);
    if (this.free + size + 1 > this.pages.length * PAGE)
      this.free = (this.pages.push(new Uint32Array(PAGE)) - 1) * PAGE;
    if (this.stored[list] === 0) this.head[list] = this.free;
    else this.write(this.tail[list]!, this.free);
    this.tail[list] = this.free;
    this.room[list] = size;
    this.free += size + 1;
  }
}
