const PARTS = 256;
const LETTERS = 12;

/** By a key's last letters, in which those of one collection differ. */
function partOf(key: string): number {
  let hash = key.length;
  for (let at = Math.max(0, key.length - LETTERS); at < key.length; at++)
    hash = (Math.imul(hash, 31) + key.charCodeAt(at)) | 0;
  return (hash >>> 0) % PARTS;
}

/** A map that may get very large. A plain one would hold up the thread for a tenth of a second whenever it doubles. */
export class WideMap<Value> {
  private readonly parts = Array.from({ length: PARTS }, () => new Map<string, Value>());
  private count = 0;

  get size(): number {
    return this.count;
  }

  get(key: string): Value | undefined {
    return this.parts[partOf(key)]!.get(key);
  }

  has(key: string): boolean {
    return this.parts[partOf(key)]!.has(key);
  }

  set(key: string, value: Value): void {
    const part = this.parts[partOf(key)]!;
    const before = part.size;
    part.set(key, value);
    this.count += part.size - before;
  }

  delete(key: string): void {
    if (this.parts[partOf(key)]!.delete(key)) this.count--;
  }
}
