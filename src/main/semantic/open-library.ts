/*
 * Joins the parts that keep one library searchable: the index that follows its files, the passes
 * that embed its sets, and the pictures and documents these need. Changed paths enter through
 * `touch`, or are found by `catchUp`, and reach the index and the passes alike. Results and errors
 * go into the caller's `status` object, and `changed` tells that it is worth reading again.
 */
import { join } from 'node:path';
import type { SemStatus } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import type { SourceEntry } from '@lumivane/core/library';
import { gather } from '@lumivane/core/semantic';
import { type Documents, itemsOfDocument } from './documents.ts';
import type { EmbedHelper } from './embed-helper.ts';
import { createSetEmbedder } from './embed-set.ts';
import { lastingThread } from './lasting-thread.ts';
import { createPace, libraryFiles } from './library-files.ts';
import { createLibraryIndex } from './library-index.ts';
import { createOutsideChanges } from './outside-changes.ts';
import { createPasses } from './passes.ts';
import { createPictures } from './pictures.ts';

export interface LibraryPorts {
  /** The folder of the caches. */
  cache: string;
  /**
   * Owned by the caller but written here: `error`, `unreadable`, `indexing` and `stats.lastRun`.
   * Its switches are read at each use, so a change takes effect without opening the library again.
   */
  status: SemStatus;
  changed(): void;
  documents: Documents;
  helper: Pick<EmbedHelper, 'ensure' | 'texts' | 'images'>;
  device(): string;
  /** A shard or its manifest was written into the library. */
  wrote(path: string): void;
}

/** The index of the library at `root`, and the passes that embed it. */
export function openLibrary(root: string, { cache, status, changed, documents, helper, device, wrote }: LibraryPorts) {
  const [files, pace] = [libraryFiles(root), createPace()];
  // Reports a path only after the write has succeeded.
  const write = (path: string, content: string | Uint8Array) =>
    files.writeBinary(path, content).then(() => wrote(path));
  // Both ways of writing go through `write`, so neither can change the library unreported.
  const fs = { ...files, writeText: write, writeBinary: write };
  /** The set whose failure the status shows. */
  let failedSet: string | undefined;

  const readDocument = async (source: SourceEntry) => gather(await itemsOfDocument(documents, source, fs.place), pace);

  // The status has room for one error, so a later failure replaces an earlier one, and `failedSet`
  // with it.
  function failed(set: string, error: unknown): void {
    failedSet = set;
    status.error = tx('「{set}」建索引失败：{message}', { set, message: (error as Error).message });
    console.warn('[semantic]', status.error);
    changed();
  }

  function forgetFailure(): void {
    [failedSet, status.error] = [undefined, undefined];
  }

  const index = createLibraryIndex({
    fs,
    readDocument,
    wantsVectors: () => status.enabled,
    // May use `index` although it is just being created: the index calls this only after a load,
    // which starts later.
    changed() {
      status.unreadable = index.unreadable();
      changed();
    },
    failed,
    pace,
  });
  const pictures = createPictures({ helper, place: fs.place, renderPages: documents.renderPages });
  const embedSet = createSetEmbedder({
    fs,
    index,
    copies: join(cache, 'shards'),
    device,
    embedTexts: (texts) => helper.texts(texts),
    pictures: () => (status.images ? pictures : undefined),
    fileHash: documents.fileHash,
    progress(indexing) {
      status.indexing = indexing;
      changed();
    },
    pace,
  });
  const passes = createPasses({
    index,
    canEmbed: () => status.enabled && status.installed,
    async embedSet(set, control) {
      const done = await embedSet(set, control);
      // Only the set that failed can take its error back. If A failed and B succeeds, the error of
      // A stays.
      if (set === failedSet) forgetFailure();
      return done;
    },
    began: changed,
    failed,
    ended(run) {
      pictures.tidy();
      // It may have failed because it was deleted or renamed meanwhile.
      if (failedSet !== undefined && !index.contentOf(failedSet)) forgetFailure();
      if (run) status.stats.lastRun = run;
      changed();
    },
  });

  const lasting = lastingThread(root, cache);

  // For all paths that change while the library is open. The index must hear of them to read them
  // again, the passes to embed them.
  function touch(paths: readonly string[]): void {
    index.touch(paths);
    passes.touch(paths);
    lasting.touch(paths);
  }

  const outsideChanges = createOutsideChanges(files);
  let catchingUp: Promise<void> | undefined;

  /** Loads the library, with the cards that other programs have changed. Begins with the given set. */
  function catchUp(first?: string): Promise<void> {
    // Outside the shared promise, so that `first` is preferred even when a catch-up is already
    // running.
    void index.load(first);
    catchingUp ??= (async () => {
      // Asked before loading: in the first load all files are read fresh, so there is nothing to
      // compare afterwards.
      const wasLoaded = index.setIds().length > 0;
      await index.load();
      const paths = wasLoaded ? await outsideChanges(index.setIds()) : [];
      if (paths.length > 0) touch(paths);
      // Reads what was just touched; if nothing was, it resolves at once.
      await index.load();
    })().finally(() => {
      // Callers at the same time share one run, and the next call after it looks again.
      catchingUp = undefined;
    });
    return catchingUp;
  }

  return { root, index, lasting, passes, touch, catchUp };
}

export type OpenLibrary = ReturnType<typeof openLibrary>;
