import { join } from 'node:path';
import type { SemStatus } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { joinPath, type SourceEntry } from '@lumivane/core/library';
import { gather, noteItems, pageItems } from '@lumivane/core/semantic';
import type { Documents } from './documents.ts';
import type { EmbedHelper } from './embed-helper.ts';
import { createSetEmbedder } from './embed-set.ts';
import { createPace, libraryFiles, type SaveFile } from './library-files.ts';
import { createLibraryIndex } from './library-index.ts';
import { createOutsideChanges } from './outside-changes.ts';
import { createPasses } from './passes.ts';
import { createPictures } from './pictures.ts';

export type SearchSettings = Pick<SemStatus, 'enabled' | 'installed' | 'images'>;
export type LibraryNews = Partial<Pick<SemStatus, 'error' | 'unreadable' | 'indexing'>> &
  Pick<SemStatus['stats'], 'lastRun'>;

export interface LibraryPorts {
  /** The folder of the caches. */
  cache: string;
  /** Those of this moment. */
  settings: Readonly<SearchSettings>;
  report(news: LibraryNews): void;
  documents: Documents;
  helper: Pick<EmbedHelper, 'ensure' | 'texts' | 'images'>;
  device(): string | Promise<string>;
  save: SaveFile;
  /** A shard or its manifest was written into the library. */
  wrote(path: string): void;
}

/** The index of the library at `root`, and the passes that embed it. */
export function openLibrary(root: string, ports: LibraryPorts) {
  const { cache, settings, report, documents, helper, device, save, wrote } = ports;
  const [files, pace] = [libraryFiles(root, save), createPace()];
  const write = (path: string, content: string | Uint8Array) =>
    files.writeBinary(path, content).then(() => wrote(path));
  const fs = { ...files, writeText: write, writeBinary: write };
  /** The set whose failure the status shows. */
  let failedSet: string | undefined;

  async function readDocument(source: SourceEntry) {
    const path = joinPath(source.set, source.path);
    const items =
      source.kind === 'pdf'
        ? pageItems(source, await documents.pdfPages(path, fs.place(path)))
        : noteItems(source, await documents.documentText(path, fs.place(path)));
    return gather(items, pace);
  }

  function failed(set: string, error: unknown): void {
    failedSet = set;
    const text = tx('「{set}」建索引失败：{message}', { set, message: (error as Error).message });
    console.warn('[semantic]', text);
    report({ error: text });
  }

  function forgetFailure(): void {
    failedSet = undefined;
    report({ error: undefined });
  }

  const index = createLibraryIndex({
    fs,
    readDocument,
    wantsVectors: () => settings.enabled,
    changed: () => report({ unreadable: index.unreadable() }),
    failed,
    pace,
  });
  const pictures = createPictures({ helper, place: fs.place, renderPages: documents.renderPages });
  const embedSet = createSetEmbedder({
    fs,
    index,
    copies: join(cache, 'shards'),
    device,
    save,
    embedTexts: (texts) => helper.texts(texts),
    pictures: () => (settings.images ? pictures : undefined),
    fileHash: documents.fileHash,
    progress: (indexing) => report({ indexing }),
    pace,
  });
  const passes = createPasses({
    index,
    canEmbed: () => settings.enabled && settings.installed,
    async embedSet(set, control) {
      const done = await embedSet(set, control);
      if (set === failedSet) forgetFailure();
      return done;
    },
    began: () => report({}),
    failed,
    ended(run) {
      pictures.tidy();
      // It may have failed because it was deleted or renamed meanwhile.
      if (failedSet !== undefined && !index.contentOf(failedSet)) forgetFailure();
      report(run ? { lastRun: run } : {});
    },
  });

  function touch(paths: readonly string[]): void {
    index.touch(paths);
    passes.touch(paths);
  }

  const outsideChanges = createOutsideChanges(files);
  let catchingUp: Promise<void> | undefined;

  /** Loads the library, with the cards that other programs have changed. */
  function catchUp(): Promise<void> {
    catchingUp ??= (async () => {
      const wasLoaded = index.setIds().length > 0;
      await index.load();
      const paths = wasLoaded ? await outsideChanges(index.setIds()) : [];
      if (paths.length > 0) touch(paths);
      await index.load();
    })().finally(() => {
      catchingUp = undefined;
    });
    return catchingUp;
  }

  return { root, index, passes, touch, catchUp };
}

export type OpenLibrary = ReturnType<typeof openLibrary>;
