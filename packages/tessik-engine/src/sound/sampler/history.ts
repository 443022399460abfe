/** A number from 0 to 1 that looks like chance, and is always the same for the same two. */
export function chance(one: number, other: number): number {
  let value = Math.imul(one + 1, 0x9e3779b1) ^ Math.imul(other + 1, 0x85ebca6b);
  value = Math.imul(value ^ (value >>> 16), 0x7feb352d);
  value = Math.imul(value ^ (value >>> 15), 0x846ca68b);
  return ((value ^ (value >>> 16)) >>> 0) / 2 ** 32;
}

/** The notes before the present one: they decide on turns, chances and switches, wherever the playhead came from. */
export class History {
  private readonly counts = new Uint32Array(128);
  private readonly latest = new Uint32Array(128);
  private total = 0;

  add(key: number): void {
    this.total++;
    this.counts[key]++;
    this.latest[key] = this.total;
  }

  forget(): void {
    this.counts.fill(0);
    this.latest.fill(0);
    this.total = 0;
  }

  get count(): number {
    return this.total;
  }

  countIn(low: number, high: number): number {
    let sum = 0;
    for (let key = low; key <= high; key++) sum += this.counts[key];
    return sum;
  }

  /** The one of these keys that was played last. */
  lastOf(keys: Iterable<number>): number | undefined {
    let last: number | undefined;
    for (const key of keys) if (this.latest[key] > (last === undefined ? 0 : this.latest[last])) last = key;
    return last;
  }
}
