import { joinPath, type VaultFS } from '../library/index.ts';
import type { Pace } from './engine.ts';
import type { IndexItem } from './items.ts';
import { documentInput, itemHash, MODEL_KEY } from './model.ts';
import {
  encodeShard,
  type Manifest,
  manifestPath,
  quantise,
  type Row,
  readManifest,
  rowOf,
  type Shard,
  type ShardItem,
  shardOf,
  shardPath,
} from './shard.ts';
import { placeOf, snippet } from './snippet.ts';

export type ImageRequest = { image: string } | { pdf: string; page: number };

export interface IndexOptions {
  chunks: readonly IndexItem[];
  /** Sources that could not be read this time keep the vectors they had. */
  unread: ReadonlySet<string>;
  /** This computer's name, and whether it writes the shard into the library. */
  writer: string;
  write: boolean;
  /** Shards whose vectors are reused; the library's own comes first. */
  old: (Shard | null)[];
  signal: { aborted: boolean };
  /** Absent while pictures are off. `next` is the batch to come. */
  embedImages?(batch: ImageRequest[], next: ImageRequest[]): Promise<(Float32Array | null)[]>;
  /** SHA-256 of a picture's file; null when it is empty or can't be read. */
  imageKey(path: string): Promise<string | null>;
  /** Hashes of the pictures that failed. */
  skip: Set<string>;
  shouldYield(): boolean;
  onPartial(shard: Shard): Promise<void>;
  /** A total of 0 ends the display. */
  onProgress(done: number, total: number, phase: 'text' | 'image'): void;
  pace: Pace;
}

interface Entry {
  item: IndexItem;
  row: ShardItem;
}

type ShardFS = Pick<VaultFS, 'readText' | 'writeText' | 'writeBinary'>;

const TEXTS_AT_ONCE = 16;
const IMAGES_AT_ONCE = 4;
/** Milliseconds of work that a crash may cost. */
const SAVE_EVERY = 30_000;

const requestOf = ({ item }: Entry): ImageRequest =>
  item.image ? { image: item.image } : { pdf: joinPath(item.set, item.source!), page: item.page! };

const sameRows = (a: Shard, b: Shard): boolean =>
  a.items.length === b.items.length &&
  a.items.every(
    ({ id, hash, title }, at) => id === b.items[at]!.id && hash === b.items[at]!.hash && title === b.items[at]!.title,
  );

async function entriesOf({ chunks, embedImages, imageKey, pace }: IndexOptions): Promise<Entry[]> {
  const entries: Entry[] = [];
  for (const chunk of chunks) {
    if (chunk.modality === 'image' && !embedImages) continue;
    const key = chunk.image ? await imageKey(chunk.image) : undefined;
    if (key === null) continue;
    const item = key ? { ...chunk, key } : chunk;
    entries.push({ item, row: { id: item.id, hash: itemHash(item), ...placeOf(item), preview: snippet(item) } });
    await pace();
  }
  return entries;
}

/** Brings a set's vectors up to date: texts first, then pictures. What is done is kept, however the work ends. */
export async function indexSet(
  fs: ShardFS,
  set: string,
  embed: (texts: string[]) => Promise<Float32Array[]>,
  options: IndexOptions,
) {
  const { writer, write, old, signal, embedImages, skip, onProgress, pace } = options;
  const vectors = new Map<string, Row>();
  for (const shard of old) {
    if (shard?.modelKey !== MODEL_KEY) continue;
    for (const [row, { hash }] of shard.items.entries()) vectors.set(hash, rowOf(shard, row));
    await pace();
  }
  const entries = await entriesOf(options);
  const kept = (old[0]?.items ?? []).filter(({ source = '' }) => options.unread.has(source));
  const rows = [...entries.map(({ row }) => row), ...kept];
  const lacking = entries.filter(({ row }) => !vectors.has(row.hash));
  const distinct = [...new Map(lacking.map((entry) => [entry.row.hash, entry])).values()];
  const texts = distinct.filter(({ item }) => item.modality !== 'image');
  const images = distinct.filter(({ item, row }) => item.modality === 'image' && !skip.has(row.hash));
  let stored = (await readManifest(fs, set))?.writer === writer ? old[0] : null;
  let [embedded, more, savedAt] = [0, false, Date.now()];

  async function save(): Promise<Shard> {
    savedAt = Date.now();
    const shard = shardOf(rows.flatMap((row) => (vectors.has(row.hash) ? [[row, vectors.get(row.hash)!]] : [])));
    // An unchanged shard would be uploaded again by sync, and an empty set needs none.
    if (!write || (stored ? sameRows(stored, shard) : shard.items.length === 0 && !old[0])) return shard;
    await pace();
    const manifest: Manifest = { writer, modelKey: MODEL_KEY, updated: new Date().toISOString() };
    await fs.writeBinary(shardPath(set), encodeShard(shard));
    await fs.writeText(manifestPath(set), `${JSON.stringify(manifest, null, 2)}\n`);
    stored = shard;
    return shard;
  }

  async function work(
    phase: 'text' | 'image',
    waiting: Entry[],
    size: number,
    compute: (batch: Entry[], next: Entry[]) => Promise<(Float32Array | null)[]>,
  ): Promise<void> {
    for (let done = 0; done < waiting.length && !signal.aborted; done += size) {
      more = phase === 'image' && options.shouldYield();
      if (more) return;
      onProgress(done, waiting.length, phase);
      const batch = waiting.slice(done, done + size);
      const computed = await compute(batch, waiting.slice(done + size, done + 2 * size)).catch((error) => {
        // A picture that brings the model down would do so each time, and keep all after it from being indexed.
        if (phase === 'image' && !signal.aborted) for (const { row } of batch) skip.add(row.hash);
        throw error;
      });
      for (const [at, { row }] of batch.entries()) {
        const vector = computed[at];
        if (vector) vectors.set(row.hash, quantise(vector));
        else skip.add(row.hash);
        if (vector) embedded++;
      }
      if (Date.now() - savedAt > SAVE_EVERY) await options.onPartial(await save());
    }
  }

  try {
    await work('text', texts, TEXTS_AT_ONCE, (batch) => embed(batch.map(({ item }) => documentInput(item))));
    if (embedded > 0 && images.length > 0) await options.onPartial(await save());
    if (embedImages)
      await work('image', images, IMAGES_AT_ONCE, (batch, next) =>
        embedImages(batch.map(requestOf), next.map(requestOf)),
      );
  } catch (error) {
    if (embedded > 0) await options.onPartial(await save());
    throw error;
  } finally {
    onProgress(0, 0, 'text');
  }
  return { shard: await save(), more, embedded, reused: entries.length - lacking.length };
}
