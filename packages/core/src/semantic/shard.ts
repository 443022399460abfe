import { isRecord } from '../formats/index.ts';
import { joinPath, type VaultFS } from '../library/index.ts';
import type { ItemPlace } from './items.ts';
import { MODEL_KEY } from './model.ts';

/** It holds what a hit shows, since a phone has the shard but not the text of PDFs. */
export interface ShardItem extends ItemPlace {
  id: string;
  hash: string;
  preview: string;
}

/** One set's vectors. Component j of item i is `vectors[i * dim + j] * scales[i]`. */
export interface Shard {
  modelKey: string;
  dim: number;
  items: ShardItem[];
  scales: Float32Array;
  vectors: Int8Array;
}

export interface Manifest {
  /** The name of the computer that writes the shard. */
  writer: string;
  modelKey: string;
  updated: string;
}

/** One vector, quantised. */
export interface Row {
  q: Int8Array;
  scale: number;
}

const MAGIC = 'LVSHARD1';
const HEADER_AT = MAGIC.length + 4;

export const SHARD_FOLDER = '.semantic';
export const shardPath = (set: string): string => joinPath(set, SHARD_FOLDER, 'index.bin');
export const manifestPath = (set: string): string => joinPath(set, SHARD_FOLDER, 'manifest.json');

/** Magic, length of the header, the header as JSON padded to a multiple of 4, the scales, the vectors. */
export function encodeShard({ modelKey, dim, items, scales, vectors }: Shard): Uint8Array {
  const json = new TextEncoder().encode(JSON.stringify({ modelKey, dim, items }));
  const scalesAt = Math.ceil((HEADER_AT + json.length) / 4) * 4;
  const vectorsAt = scalesAt + 4 * items.length;
  const bytes = new Uint8Array(vectorsAt + items.length * dim);
  const view = new DataView(bytes.buffer);
  bytes.set(new TextEncoder().encode(MAGIC));
  view.setUint32(MAGIC.length, scalesAt - HEADER_AT, true);
  bytes.fill(0x20, HEADER_AT, scalesAt).set(json, HEADER_AT);
  for (let row = 0; row < items.length; row++) view.setFloat32(scalesAt + 4 * row, scales[row]!, true);
  new Int8Array(bytes.buffer, vectorsAt).set(vectors.subarray(0, items.length * dim));
  return bytes;
}

/** Null for bytes of another kind; throws for a damaged shard. */
export function decodeShard(given: Uint8Array): Shard | null {
  if (new TextDecoder().decode(given.subarray(0, MAGIC.length)) !== MAGIC) return null;
  const bytes = new Uint8Array(given);
  const scalesAt = HEADER_AT + new DataView(bytes.buffer).getUint32(MAGIC.length, true);
  const header = JSON.parse(new TextDecoder().decode(bytes.subarray(HEADER_AT, scalesAt)));
  const count = header.items.length;
  return {
    ...header,
    scales: new Float32Array(bytes.buffer, scalesAt, count),
    vectors: new Int8Array(bytes.buffer, scalesAt + 4 * count, count * header.dim),
  };
}

const isItem = (item: unknown): boolean =>
  isRecord(item) &&
  [item.id, item.hash, item.set, item.title, item.preview].every((field) => typeof field === 'string');

/** The shard in these bytes if it is whole and of the running model. One wild scale would spoil every search. */
export function usableShard(bytes: Uint8Array | null): Shard | null {
  try {
    const shard = bytes && decodeShard(bytes);
    if (shard?.modelKey !== MODEL_KEY || !Number.isInteger(shard.dim)) return null;
    return shard.items.every(isItem) && shard.scales.every((scale) => Math.abs(scale) <= 1) ? shard : null;
  } catch {
    return null;
  }
}

export const readShard = async (fs: Pick<VaultFS, 'readBinary'>, set: string): Promise<Shard | null> =>
  usableShard(await fs.readBinary(shardPath(set)));

export async function readManifest(fs: Pick<VaultFS, 'readText'>, set: string): Promise<Manifest | null> {
  try {
    const manifest = JSON.parse((await fs.readText(manifestPath(set))) ?? '');
    return typeof manifest.writer === 'string' ? manifest : null;
  } catch {
    return null;
  }
}

export function quantise(vector: Float32Array): Row {
  const scale = vector.reduce((largest, value) => Math.max(largest, Math.abs(value) || 0), 0) / 127;
  return { q: new Int8Array(vector.map((value) => Math.round(value / (scale || 1)))), scale };
}

export const rowOf = ({ dim, vectors, scales }: Shard, row: number): Row => ({
  q: vectors.subarray(row * dim, (row + 1) * dim),
  scale: scales[row]!,
});

export function shardOf(entries: readonly (readonly [ShardItem, Row])[]): Shard {
  const dim = entries[0]?.[1].q.length ?? 0;
  const vectors = new Int8Array(entries.length * dim);
  for (const [row, [, { q }]] of entries.entries()) vectors.set(q, row * dim);
  const scales = Float32Array.from(entries, ([, { scale }]) => scale);
  return { modelKey: MODEL_KEY, dim, items: entries.map(([item]) => item), scales, vectors };
}
