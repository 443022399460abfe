import { hashOf } from './vocabulary.ts';

const PARTS = 256;
const SMALLEST = 8;

/** The hash's other bits tell the part of a `WideMap`. */
const placeOf = (key: string): number => hashOf(key) >>> 8;

/**
 * A map by text: a hash table with linear probing, half of which is free. V8 enters the keys of a plain one into a table of
 * the whole process, which holds up the thread for a tenth of a second when a large library makes it double.
 */
export class TextMap<Value> {
  private texts = new Array<string | undefined>(SMALLEST).fill(undefined);
  private values = new Array<Value | undefined>(SMALLEST).fill(undefined);
  private count = 0;

  get size(): number {
    return this.count;
  }

  get(key: string, place: number = placeOf(key)): Value | undefined {
    return this.values[this.slotOf(key, place)];
  }

  has(key: string): boolean {
    return this.texts[this.slotOf(key, placeOf(key))] !== undefined;
  }

  set(key: string, value: Value, place: number = placeOf(key)): void {
    this.put(key, value, place);
    if (2 * this.count > this.texts.length) this.double();
  }

  /** Tells whether it was there. */
  delete(key: string, place: number = placeOf(key)): boolean {
    const mask = this.texts.length - 1;
    let slot = this.slotOf(key, place);
    if (this.texts[slot] === undefined) return false;
    this.empty(slot);
    // What had to go past this slot would not be found any more.
    for (slot = (slot + 1) & mask; this.texts[slot] !== undefined; slot = (slot + 1) & mask) {
      const passed = this.texts[slot]!;
      const value = this.values[slot];
      this.empty(slot);
      this.put(passed, value, placeOf(passed));
    }
    return true;
  }

  keys(): string[] {
    return this.texts.filter((text) => text !== undefined);
  }

  /** Where the key is, or would be put. */
  private slotOf(key: string, place: number): number {
    const mask = this.texts.length - 1;
    let slot = place & mask;
    while (this.texts[slot] !== undefined && this.texts[slot] !== key) slot = (slot + 1) & mask;
    return slot;
  }

  private put(key: string, value: Value | undefined, place: number): void {
    const slot = this.slotOf(key, place);
    if (this.texts[slot] === undefined) this.count++;
    this.texts[slot] = key;
    this.values[slot] = value;
  }

  private empty(slot: number): void {
    this.texts[slot] = undefined;
    this.values[slot] = undefined;
    this.count--;
  }

  private double(): void {
    const { texts, values } = this;
    this.texts = new Array<string | undefined>(2 * texts.length).fill(undefined);
    this.values = new Array<Value | undefined>(2 * texts.length).fill(undefined);
    this.count = 0;
    for (const [at, text] of texts.entries()) if (text !== undefined) this.put(text, values[at], placeOf(text));
  }
}

/** One that may get very large: of its many parts, none takes long to double. */
export class WideMap<Value> {
  private readonly parts = Array.from({ length: PARTS }, () => new TextMap<Value>());

  get size(): number {
    return this.parts.reduce((sum, { size }) => sum + size, 0);
  }

  get(key: string): Value | undefined {
    const hash = hashOf(key);
    return this.parts[hash % PARTS]!.get(key, hash >>> 8);
  }

  has(key: string): boolean {
    return this.get(key) !== undefined;
  }

  set(key: string, value: Value): void {
    const hash = hashOf(key);
    this.parts[hash % PARTS]!.set(key, value, hash >>> 8);
  }

  delete(key: string): void {
    const hash = hashOf(key);
    this.parts[hash % PARTS]!.delete(key, hash >>> 8);
  }
}
