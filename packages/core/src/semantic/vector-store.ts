import { bestOf } from './best.ts';
import { MODEL_KEY } from './model.ts';
import { rowOf, type Shard, type ShardItem } from './shard.ts';

export interface Scored {
  item: ShardItem;
  score: number;
}
type Filter = (item: ShardItem) => boolean;

/** Four rows side by side: in a single sum each addition waits for the one before. */
function scoreRows(query: Float64Array, { vectors, scales, dim }: Shard, from: number, scores: Float64Array): void {
  const rowAt = (at: number) => vectors.subarray((from + Math.min(at, scores.length - 1)) * dim);
  for (let at = 0; at < scores.length; at += 4) {
    const first = rowAt(at);
    const second = rowAt(at + 1);
    const third = rowAt(at + 2);
    const fourth = rowAt(at + 3);
    let a = 0;
    let b = 0;
    let c = 0;
    let d = 0;
    for (let j = 0; j < query.length; j++) {
      const value = query[j]!;
      a += value * first[j]!;
      b += value * second[j]!;
      c += value * third[j]!;
      d += value * fourth[j]!;
    }
    scores[at] = a * scales[from + at]!;
    if (at + 1 < scores.length) scores[at + 1] = b * scales[from + at + 1]!;
    if (at + 2 < scores.length) scores[at + 2] = c * scales[from + at + 2]!;
    if (at + 3 < scores.length) scores[at + 3] = d * scales[from + at + 3]!;
  }
}

/** The shards of all loaded sets. Vectors are scored as they are stored, by a scan over all of them. */
export class VectorStore {
  private readonly shards = new Map<string, Shard>();
  /** Both are made when they are needed after a change. */
  private pos: Map<string, [Shard, number]> | undefined;
  private rows: { items: ShardItem[]; isPicture: boolean[] } | undefined;

  get size(): number {
    return this.shards.values().reduce((sum, { items }) => sum + items.length, 0);
  }

  /** Refuses a shard of another model. */
  put(key: string, shard: Shard): boolean {
    if (shard.modelKey !== MODEL_KEY) return false;
    if (this.shards.get(key) !== shard) this.pos = this.rows = undefined;
    this.shards.set(key, shard);
    return true;
  }

  /** Removes the entry and those below it. */
  drop(key: string): void {
    for (const other of this.shards.keys()) {
      if (other !== key && !other.startsWith(`${key}/`)) continue;
      this.shards.delete(other);
      this.pos = this.rows = undefined;
    }
  }

  dot(query: ArrayLike<number>, id: string): number | undefined {
    if (!this.pos) {
      this.pos = new Map();
      for (const shard of this.shards.values())
        for (const [row, item] of shard.items.entries()) this.pos.set(item.id, [shard, row]);
    }
    const [shard, row = 0] = this.pos.get(id) ?? [];
    if (shard?.dim !== query.length) return undefined;
    const score = new Float64Array(1);
    scoreRows(new Float64Array(query), shard, row, score);
    return score[0];
  }

  /** The first item that fits, with its vector at unit length. */
  find(fits: Filter): { item: ShardItem; vec: Float32Array } | null {
    for (const shard of this.shards.values()) {
      const row = shard.items.findIndex(fits);
      if (row === -1) continue;
      const { q, scale } = rowOf(shard, row);
      const length = Math.hypot(...q) * Math.abs(scale) || 1;
      return { item: shard.items[row]!, vec: Float32Array.from(q, (value) => (value * scale) / length) };
    }
    return null;
  }

  /** Every item and its score, in the same order. The rows of a shard of another dimension score 0. */
  scoreAll(query: ArrayLike<number>) {
    if (!this.rows) {
      const items = [...this.shards.values()].flatMap((shard) => shard.items);
      this.rows = { items, isPicture: items.map(({ modality }) => modality === 'image') };
    }
    const wide = new Float64Array(query);
    const scores = new Float64Array(this.rows.items.length);
    let at = 0;
    for (const shard of this.shards.values()) {
      if (shard.dim === wide.length) scoreRows(wide, shard, 0, scores.subarray(at, at + shard.items.length));
      at += shard.items.length;
    }
    return { ...this.rows, scores };
  }

  search(query: ArrayLike<number>, k = 20, filter: Filter = () => true): Scored[] {
    const { items, scores } = this.scoreAll(query);
    return bestOf(scores, k, (at) => filter(items[at]!)).map((at) => ({ item: items[at]!, score: scores[at]! }));
  }
}
