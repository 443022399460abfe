import { open } from 'node:fs/promises';

const LARGEST = 2 ** 30;
const MOST_NEIGHBOURS = 8;

const broken = (what: string) => new Error(`The table is damaged: ${what}`);

/** Reads one value after the other, and none past the end. */
class Bytes {
  private readonly bytes: Buffer;
  private at = 0;

  constructor(bytes: Buffer) {
    this.bytes = bytes;
  }

  take(count: number): Buffer {
    if (!Number.isSafeInteger(count) || count < 0 || count > this.bytes.length - this.at) throw broken('length');
    this.at += count;
    return this.bytes.subarray(this.at - count, this.at);
  }

  sign(wanted: string): void {
    const found = this.take(4).toString('latin1');
    if (found !== wanted) throw broken(`${wanted} expected`);
  }

  whole(): number {
    return this.take(4).readInt32LE();
  }

  count(): number {
    return Number(this.take(8).readBigInt64LE());
  }

  floats(count: number): Float32Array {
    // They may lie at an odd place.
    return new Float32Array(new Uint8Array(this.take(count * 4)).buffer);
  }

  counts(count: number): number[] {
    const bytes = this.take(count * 8);
    return Array.from({ length: count }, (_, index) => Number(bytes.readBigInt64LE(index * 8)));
  }
}

/** Size and count of vectors whose distances are measured by their squares. */
function headOf(bytes: Bytes): { size: number; count: number } {
  const size = bytes.whole();
  const count = bytes.count();
  bytes.take(17);
  if (bytes.whole() !== 1) throw broken('measure');
  if (size < 1 || size > 4096 || count < 0) throw broken('size');
  return { size, count };
}

function lengthsOf(bytes: Bytes, lists: number): number[] {
  const form = bytes.take(4).toString('latin1');
  const given = bytes.counts(bytes.count());
  if (form === 'full' && given.length === lists) return given;
  if (form !== 'sprs' || given.length % 2 !== 0) throw broken('lists');
  const lengths = Array<number>(lists).fill(0);
  for (let i = 0; i < given.length; i += 2) {
    if (given[i] < 0 || given[i] >= lists) throw broken('lists');
    lengths[given[i]] = given[i + 1];
  }
  return lengths;
}

/** Squared. What is further away than `limit` is not measured to its end. */
function distance(vectors: Float32Array, at: number, one: Float32Array, limit: number): number {
  let sum = 0;
  for (let i = 0; i < one.length && sum < limit; ) {
    const end = Math.min(one.length, i + 32);
    for (; i < end; i++) {
      const apart = vectors[at + i] - one[i];
      sum += apart * apart;
    }
  }
  return sum;
}

interface Near {
  /** Squared. */
  distance: number;
  vectors: Float32Array;
  at: number;
}

/** The nearest of some vectors, in their order, together with those that were found before. */
function nearest(vectors: Float32Array, one: Float32Array, most: number, found: Near[] = []): Near[] {
  for (let at = 0; at < vectors.length; at += one.length) {
    const limit = found.length === most ? found[most - 1].distance : Number.POSITIVE_INFINITY;
    const next = { distance: distance(vectors, at, one, limit), vectors, at };
    if (next.distance >= limit) continue;
    const place = found.findIndex((other) => other.distance > next.distance);
    found.splice(place < 0 ? found.length : place, 0, next);
    found.length = Math.min(found.length, most);
  }
  return found;
}

/** What a voice was trained with, by which sounds are made more like it: an inverted file of vectors. */
export class VoiceTable {
  readonly size: number;
  private readonly probes: number;
  private readonly centres: Float32Array;
  private readonly lists: Float32Array[];

  constructor(content: Buffer) {
    const bytes = new Bytes(content);
    bytes.sign('IwFl');
    const { size } = headOf(bytes);
    const lists = bytes.count();
    const probes = bytes.count();
    bytes.sign('IxF2');
    const inner = headOf(bytes);
    if (inner.size !== size || inner.count !== lists || lists < 1 || probes < 1) throw broken('centres');
    if (bytes.count() !== lists * size) throw broken('centres');
    this.size = size;
    this.probes = Math.min(probes, lists);
    this.centres = bytes.floats(lists * size);
    bytes.take(1);
    bytes.take(bytes.count() * 8);
    bytes.sign('ilar');
    if (bytes.count() !== lists || bytes.count() !== size * 4) throw broken('lists');
    this.lists = lengthsOf(bytes, lists).map((length) => {
      const vectors = bytes.floats(length * size);
      bytes.take(length * 8);
      return vectors;
    });
  }

  static async read(path: string): Promise<VoiceTable> {
    await using file = await open(path);
    if ((await file.stat()).size > LARGEST) throw broken('> 1 GB');
    return new VoiceTable(await file.readFile());
  }

  /** The mean of what lies nearest to a vector, where the nearer counts far more; itself if nothing does. */
  around(one: Float32Array): Float32Array {
    let found: Near[] = [];
    for (const { at } of nearest(this.centres, one, this.probes))
      found = nearest(this.lists[at / this.size], one, MOST_NEIGHBOURS, found);
    if (found.length === 0) return one;
    const weights = found.map((near) => 1 / Math.max(near.distance, 1e-9) ** 2);
    const sum = weights.reduce((all, weight) => all + weight);
    return one.map((_, i) =>
      found.reduce((mean, { vectors, at }, index) => mean + (weights[index] / sum) * vectors[at + i], 0),
    );
  }
}
