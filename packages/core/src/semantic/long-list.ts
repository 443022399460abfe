const PAGE_BITS = 12;
const PAGE = 2 ** PAGE_BITS;

/** A list that may get very long. A plain one is copied whole whenever it has no more room. */
export class LongList<Value> {
  private readonly pages: Value[][] = [];
  private count = 0;

  get length(): number {
    return this.count;
  }

  at(place: number): Value {
    return this.pages[place >>> PAGE_BITS]![place & (PAGE - 1)]!;
  }

  set(place: number, value: Value): void {
    this.pages[place >>> PAGE_BITS]![place & (PAGE - 1)] = value;
  }

  /** Gives the value's place. */
  push(value: Value): number {
    if (this.count % PAGE === 0) this.pages.push([]);
    this.pages.at(-1)!.push(value);
    return this.count++;
  }
}
