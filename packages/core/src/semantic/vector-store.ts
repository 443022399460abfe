import { bestOf } from './best.ts';
import { MODEL_KEY } from './model.ts';
import { rowOf, type Shard, type ShardItem } from './shard.ts';

export interface Scored {
  item: ShardItem;
  score: number;
}
type Filter = (item: ShardItem) => boolean;

/** Four sums side by side, since each addition otherwise waits for the one before. */
function scoreRow(query: Float64Array, { vectors, scales, dim }: Shard, row: number): number {
  let [a, b, c, d] = [0, 0, 0, 0];
  let at = row * dim;
  let j = 0;
  for (; j < dim - 3; j += 4, at += 4) {
    a += query[j]! * vectors[at]!;
    b += query[j + 1]! * vectors[at + 1]!;
    c += query[j + 2]! * vectors[at + 2]!;
    d += query[j + 3]! * vectors[at + 3]!;
  }
  for (; j < dim; j++, at++) a += query[j]! * vectors[at]!;
  return (a + b + c + d) * scales[row]!;
}

/** The shards of all loaded sets. Vectors are scored as they are stored, by a scan over all of them. */
export class VectorStore {
  private readonly shards = new Map<string, Shard>();
  private pos: Map<string, [Shard, number]> | undefined;

  get size(): number {
    return this.shards.values().reduce((sum, { items }) => sum + items.length, 0);
  }

  /** Refuses a shard of another model. */
  put(key: string, shard: Shard): boolean {
    if (shard.modelKey !== MODEL_KEY) return false;
    if (this.shards.get(key) !== shard) this.pos = undefined;
    this.shards.set(key, shard);
    return true;
  }

  /** Removes the entry and those below it. */
  drop(key: string): void {
    for (const other of this.shards.keys()) {
      if (other !== key && !other.startsWith(`${key}/`)) continue;
      this.shards.delete(other);
      this.pos = undefined;
    }
  }

  dot(query: ArrayLike<number>, id: string): number | undefined {
    if (!this.pos) {
      this.pos = new Map();
      for (const shard of this.shards.values())
        for (const [row, item] of shard.items.entries()) this.pos.set(item.id, [shard, row]);
    }
    const [shard, row = 0] = this.pos.get(id) ?? [];
    return shard?.dim === query.length ? scoreRow(new Float64Array(query), shard, row) : undefined;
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

  scoreAll(query: ArrayLike<number>, filter?: Filter): Scored[] {
    const wide = new Float64Array(query);
    const scored: Scored[] = [];
    for (const shard of this.shards.values()) {
      if (shard.dim !== wide.length) continue;
      for (let row = 0; row < shard.items.length; row++) {
        const item = shard.items[row]!;
        if (!filter || filter(item)) scored.push({ item, score: scoreRow(wide, shard, row) });
      }
    }
    return scored;
  }

  search(query: ArrayLike<number>, k = 20, filter?: Filter): Scored[] {
    const scored = this.scoreAll(query, filter);
    const scores = scored.map(({ score }) => score);
    return bestOf(scores, k).map((at) => scored[at]!);
  }
}
