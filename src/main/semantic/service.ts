/*
 * Ties together the settings, the model files, two helper processes and the index of the open
 * library, and reports on them through one `status`. Calls that need a library go through
 * `library`, which opens another one when the root has changed. Once the model is found complete,
 * passes are scheduled; if it is missing while the search is enabled, `resume` downloads it first.
 */
import { existsSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { SemCfg, SemStatus } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { getFolder, onApp } from '@lumivane/runtime';
import { broadcast } from '../channels/index.ts';
import { loadConfig, saveConfig } from '../config/index.ts';
import { broadcastChanged, onLibraryChange, onLibraryChosen, resolvedVaultRoot } from '../library/index.ts';
import { thisDevice } from '../sync/index.ts';
import { createDocuments } from './documents.ts';
import { EmbedHelper } from './embed-helper.ts';
import { bytesOnDisk, downloadAll, downloadSize, fileOk, modelFiles, removeOldFiles } from './model-files.ts';
import { type OpenLibrary, openLibrary } from './open-library.ts';
import { createPdfWindow } from './pdf-window.ts';
import { createSearch } from './search.ts';

/**
 * Milliseconds. Changes that come within this time of the first share one broadcast, which carries
 * the state at its end.
 */
const PUSH_AFTER = 150;
const helperPath = fileURLToPath(new URL('./helper/lumivane-embed.ts', import.meta.url));

const settings = (): SemCfg => loadConfig().semantic ?? {};

/** The search of the running application: its settings, its model and the index of the open library. */
export function createSemanticService() {
  const folder = join(getFolder('userData'), 'semantic');
  const files = modelFiles();
  // The search and the open library hold this same object, so it is changed in place and never
  // replaced.
  const status: SemStatus = {
    enabled: settings().enabled === true,
    images: settings().images !== false,
    supported: existsSync(helperPath),
    installed: false,
    size: downloadSize(files),
    onDisk: 0,
    download: null,
    indexing: null,
    queued: 0,
    chunks: 0,
    vectors: 0,
    unreadable: [],
    stats: {},
  };
  let open: OpenLibrary | undefined;
  let downloading: { control: AbortController; ended: Promise<void> } | undefined;
  let isPushing = false;
  // Raised just while `broadcastChanged` runs, so it covers listeners that are called before that
  // returns.
  let isOwnChange = false;

  function current(): SemStatus {
    const { size = 0, vectors = 0 } = open?.index.engine ?? {};
    return Object.assign(status, { chunks: size, vectors, queued: open?.passes.queued() ?? 0 });
  }

  function changed(): void {
    if (isPushing) return;
    isPushing = true;
    setTimeout(() => {
      isPushing = false;
      broadcast('semantic:status', current());
    }, PUSH_AFTER).unref();
  }

  function store(change: SemCfg): void {
    // Merged over what is stored: `{ enabled: true }` leaves the choice about images as it was.
    saveConfig({ ...loadConfig(), semantic: { ...settings(), ...change } });
    Object.assign(status, change);
    changed();
  }

  // Two, so that a search never waits behind the work on pictures.
  const [indexHelper, queryHelper] = [8192, 2048].map(
    (ctx) =>
      new EmbedHelper({
        program: helperPath,
        text: join(folder, files[0].path),
        media: join(folder, files[1].path),
        ctx,
        onStart: ({ ms, gpu }) => Object.assign(status.stats, { loadMs: ms, gpu }),
      }),
  ) as [EmbedHelper, EmbedHelper];
  const pdfWindow = createPdfWindow();
  const documents = createDocuments(join(folder, 'cache/pdf'), pdfWindow.run);

  /** Sync must hear of a shard, but it is no change to index. */
  function wrote(root: string, path: string): void {
    isOwnChange = true;
    // A shard that is finished after the switch to another library is not announced, as its path
    // would be taken for one in the new root.
    if (root === open?.root) broadcastChanged([path]);
    isOwnChange = false;
  }

  // Leaves `open` as it is; `library` overwrites it when the next one has been opened. Closing the
  // PDF window rejects the jobs that the former library still waits for.
  function closeLibrary(): void {
    open?.passes.abort();
    open?.index.close();
    void open?.lasting.close();
    pdfWindow.close();
  }

  function library(): OpenLibrary {
    const root = resolvedVaultRoot();
    // The root is compared at each call, so callers should ask here again rather than keep the
    // result across a change of library.
    if (open?.root === root) return open;
    const isAnother = open !== undefined;
    closeLibrary();
    status.unreadable = [];
    const ports = { cache: join(folder, 'cache'), status, changed, documents, helper: indexHelper };
    open = openLibrary(root, { ...ports, device: thisDevice, wrote: (path) => wrote(root, path) });
    // Only a switch schedules a full pass here. For the first library opened, that is left to
    // `resume` and the other callers.
    if (isAnother && status.enabled) open.passes.indexAll();
    return open;
  }

  async function examine(): Promise<SemStatus> {
    const present = await Promise.all(files.map((file) => fileOk(folder, file)));
    status.installed = status.supported && present.every(Boolean);
    status.onDisk = await bytesOnDisk(folder, files);
    // Older files go only when the present model is complete.
    if (status.installed) await removeOldFiles(folder).catch(console.warn);
    return current();
  }

  async function install(signal: AbortSignal): Promise<void> {
    status.error = undefined;
    status.download = { done: status.onDisk, total: status.size, file: files[0].path };
    changed();
    try {
      if (!status.supported) throw new Error(tx('这台电脑的系统暂不支持'));
      await downloadAll(folder, files, signal, (progress) => {
        status.download = progress;
        changed();
      });
    } catch (error) {
      // A download that was cancelled is no error to show. Others end up in `status.error`, so
      // callers of `download` need not catch them.
      if (!signal.aborted) status.error = (error as Error).message;
    }
    await examine();
    // Cleared only after the files have been examined. Until then a call of `download` starts no
    // second one beside it.
    [downloading, status.download] = [undefined, null];
    if (status.installed && status.enabled) library().passes.indexAll();
    changed();
  }

  function download(): void {
    const control = new AbortController();
    downloading ??= { control, ended: install(control.signal) };
  }

  // Resolves when the download has really ended, so that `remove` does not delete the folder while
  // files are still written to it.
  async function cancel(): Promise<void> {
    downloading?.control.abort();
    await downloading?.ended;
  }

  function stopModel(): void {
    open?.passes.abort();
    indexHelper.stop();
    queryHelper.stop();
  }

  /** Indexes everything, or first gets the model. */
  async function resume(delay?: number): Promise<SemStatus> {
    await examine();
    if (status.enabled && status.installed) library().passes.indexAll(delay);
    else if (status.enabled) download();
    return current();
  }

  onLibraryChange(({ paths }) => {
    // A change does not open a library that nobody has used yet.
    if (open && !isOwnChange) library().touch(paths);
  });
  onLibraryChosen(() => open && library());
  onApp('willQuit', () => {
    closeLibrary();
    stopModel();
  });

  // Hashing the model takes seconds, which a search by keywords has no reason to spend.
  const examined = status.enabled ? examine() : Promise.resolve();
  return {
    ...createSearch({ library, helper: queryHelper, status, examined, changed }),
    status: examine,
    resume,
    download,
    cancel,
    pdfDone: pdfWindow.answered,

    // The setting is stored before anything else, because `resume` goes by `status.enabled` to
    // choose between indexing, downloading and merely examining. Switching off also waits for a
    // running download to end.
    async enable(enabled: boolean): Promise<SemStatus> {
      store({ enabled });
      status.error = undefined;
      if (!enabled) stopModel();
      open?.index.touchAll();
      void open?.index.load();
      if (!enabled) await cancel();
      return resume();
    },

    setImages(images: boolean): SemStatus {
      store({ images });
      // Must come before `indexAll`, since an abort clears the timer that `indexAll` sets.
      if (!images) open?.passes.abort();
      if (status.enabled && status.installed) library().passes.indexAll();
      return current();
    },

    /** Something has come into the library's trash, or has gone from it. */
    trashed: (paths: readonly string[]): void => library().lasting.touch(paths),

    reindex(): void {
      const { index, passes } = library();
      index.touchAll(true);
      // No delay for a full pass that was asked for. If one is running, the timer tries again
      // every two seconds.
      passes.indexAll(0);
    },

    /** Deletes the model and the caches. The shards in the library stay. */
    async remove(): Promise<SemStatus> {
      // The order matters: the download ends first, then the model counts as missing, so that no
      // search turns to it, and the helpers stop. The lasting index is closed before the folder
      // goes, because the library's cache lies in it.
      await cancel();
      status.installed = false;
      stopModel();
      documents.forget();
      await open?.lasting.close();
      await rm(folder, { recursive: true, force: true, maxRetries: 5 });
      changed();
      return examine();
    },
  };
}

export type SemanticService = ReturnType<typeof createSemanticService>;
