import { mkdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { SemStatus } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import {
  encodeShard,
  indexSet,
  type Manifest,
  MODEL_KEY,
  type Pace,
  readManifest,
  readShard,
  type Shard,
  usableShard,
} from '@lumivane/core/semantic';
import { saveFile } from '../save/index.ts';
import type { LibraryFiles } from './library-files.ts';
import type { LibraryIndex } from './library-index.ts';
import type { Pictures } from './pictures.ts';

export interface EmbedPorts {
  fs: LibraryFiles;
  index: LibraryIndex;
  /** The folder of the private copies. */
  copies: string;
  device(): string;
  embedTexts(texts: string[]): Promise<Float32Array[]>;
  /** Undefined while pictures are off. */
  pictures(): Pictures | undefined;
  fileHash(place: string): Promise<string>;
  progress(indexing: SemStatus['indexing']): void;
  pace: Pace;
}

export interface PassControl {
  signal: { aborted: boolean };
  shouldYield(): boolean;
}

const TAKEOVER_MS = 86_400_000;

/** Only one computer writes a set's shard, or sync would find conflicts; another takes over when it falls silent. */
const isOwn = (manifest: Manifest | null, device: string): boolean =>
  !manifest ||
  manifest.writer === device ||
  manifest.modelKey !== MODEL_KEY ||
  !(Date.now() - Date.parse(manifest.updated) <= TAKEOVER_MS);

/** Gives the function that brings one set's vectors up to date, in the library or in this computer's private copy. */
export function createSetEmbedder(ports: EmbedPorts) {
  const { fs, index, copies, pace } = ports;
  const skip = new Set<string>();

  return async (set: string, control: PassControl) => {
    const content = index.contentOf(set);
    if (!content) return { more: false, embedded: 0, reused: 0 };
    const copy = join(copies, `${encodeURIComponent(set)}.bin`);
    const [writer, pictures] = [ports.device(), ports.pictures()];
    const write = isOwn(await readManifest(fs, set), writer);
    // The copy also serves when a set is taken over.
    const old = [await readShard(fs, set), usableShard(await readFile(copy).catch(() => null))];

    async function keep(shard: Shard, isNew = true): Promise<void> {
      await index.showShard(set, shard);
      if (write || !isNew) return;
      await mkdir(copies, { recursive: true })
        .then(() => saveFile(copy, encodeShard(shard)))
        .catch((error) => console.warn(tx('[semantic] 本机索引副本写不了'), set, error.message));
    }

    const result = await indexSet(fs, set, ports.embedTexts, {
      ...control,
      chunks: content.items,
      unread: content.unread,
      writer,
      write,
      old,
      embedImages: pictures?.embedImages,
      imageKey: (path) => ports.fileHash(fs.place(path)).catch(() => null),
      skip,
      onPartial: keep,
      onProgress(done, total, phase) {
        const eta = phase === 'image' && { eta: pictures?.secondsFor(total - done) };
        ports.progress(total > 0 ? { set, done, total, phase, ...eta } : null);
      },
      pace,
    });
    await keep(result.shard, result.embedded > 0 || !old[1]);
    return result;
  };
}
