import { existsSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { SemCfg, SemStatus } from '@lumivane/core/channels';
import { getLang, tx } from '@lumivane/core/i18n';
import { getFolder, onApp } from '@lumivane/runtime';
import { broadcast } from '../channels/index.ts';
import { loadConfig, saveConfig } from '../config/index.ts';
import { broadcastChanged, onLibraryChange, onLibraryChosen, resolvedVaultRoot } from '../library/index.ts';
import { thisDevice } from '../sync/index.ts';
import { EmbedHelper } from './embed-helper.ts';
import { type OpenLibrary, startLibrary } from './library-thread.ts';
import { bytesOnDisk, downloadAll, downloadSize, fileOk, modelFiles, removeOldFiles } from './model-files.ts';
import { createPdfWindow } from './pdf-window.ts';
import { createSearch } from './search.ts';

const PUSH_AFTER = 150;
const helperPath = join(import.meta.dirname, 'helper/lumivane-embed.ts');

const settings = (): SemCfg => loadConfig().semantic ?? {};

/** The search of the running application: its settings, its model and the index of the open library. */
export function createSemanticService() {
  const folder = join(getFolder('userData'), 'semantic');
  const files = modelFiles();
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
  let hadLibrary = false;
  let downloading: { control: AbortController; ended: Promise<void> } | undefined;
  let isPushing = false;
  let isOwnChange = false;

  async function current(): Promise<SemStatus> {
    const none = { chunks: 0, vectors: 0, queued: 0 };
    return Object.assign(status, (await open?.ask('counts').catch(() => none)) ?? none);
  }

  function changed(): void {
    if (isPushing) return;
    isPushing = true;
    setTimeout(async () => {
      isPushing = false;
      broadcast('semantic:status', await current());
    }, PUSH_AFTER).unref();
  }

  /** What the library's thread knows of the settings. */
  const inThread = () => ({ enabled: status.enabled, installed: status.installed, images: status.images });
  const configure = () => open?.tell('configure', inThread());

  function store(change: SemCfg): void {
    saveConfig({ ...loadConfig(), semantic: { ...settings(), ...change } });
    Object.assign(status, change);
    configure();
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

  /** Sync must hear of a shard, but it is no change to index. */
  function wrote(root: string, path: string): void {
    isOwnChange = true;
    if (root === open?.root) broadcastChanged([path]);
    isOwnChange = false;
  }

  function closeLibrary(): void {
    open?.close();
    pdfWindow.close();
  }

  function library(): OpenLibrary {
    const root = resolvedVaultRoot();
    if (open?.root === root) return open;
    closeLibrary();
    // The next thread may fail to start, and this one answers no more.
    open = undefined;
    Object.assign(status, { unreadable: [], indexing: null });
    const start = { root, data: getFolder('userData'), cache: join(folder, 'cache'), lang: getLang() };
    const started = startLibrary(
      { ...start, settings: inThread() },
      {
        report({ lastRun, ...news }) {
          if (open !== started) return;
          Object.assign(status, news);
          if (lastRun) status.stats.lastRun = lastRun;
          changed();
        },
        device: thisDevice,
        wrote: (path) => wrote(root, path),
        read: pdfWindow.run,
        ensure: (mode) => indexHelper.ensure(mode),
        texts: (inputs) => indexHelper.texts(inputs),
        images: (inputs, budget) => indexHelper.images(inputs, budget),
        lost() {
          // Indexing may have exhausted its memory, and would do so at each search.
          [open, hadLibrary] = [undefined, false];
          status.indexing = null;
          changed();
        },
      },
    );
    open = started;
    // The first is indexed some time after the start.
    if (hadLibrary && status.enabled) open.tell('indexAll');
    hadLibrary = true;
    return open;
  }

  async function examine(): Promise<SemStatus> {
    const present = await Promise.all(files.map((file) => fileOk(folder, file)));
    status.installed = status.supported && present.every(Boolean);
    configure();
    status.onDisk = await bytesOnDisk(folder, files);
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
      if (!signal.aborted) status.error = (error as Error).message;
    }
    await examine();
    [downloading, status.download] = [undefined, null];
    if (status.installed && status.enabled) library().tell('indexAll');
    changed();
  }

  function download(): void {
    const control = new AbortController();
    downloading ??= { control, ended: install(control.signal) };
  }

  async function cancel(): Promise<void> {
    downloading?.control.abort();
    await downloading?.ended;
  }

  function stopModel(): void {
    open?.tell('abort');
    indexHelper.stop();
    queryHelper.stop();
  }

  /** Indexes everything, or first gets the model. */
  async function resume(delay?: number): Promise<SemStatus> {
    await examine();
    if (status.enabled && status.installed) library().tell('indexAll', delay);
    else if (status.enabled) download();
    return current();
  }

  onLibraryChange(({ paths }) => {
    if (open && !isOwnChange) library().tell('touch', [...paths]);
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

    async enable(enabled: boolean): Promise<SemStatus> {
      store({ enabled });
      status.error = undefined;
      if (!enabled) stopModel();
      open?.tell('touchAll', false);
      open?.tell('load');
      if (!enabled) await cancel();
      return resume();
    },

    setImages(images: boolean): Promise<SemStatus> {
      store({ images });
      if (!images) open?.tell('abort');
      if (status.enabled && status.installed) library().tell('indexAll');
      return current();
    },

    reindex(): void {
      const { tell } = library();
      tell('touchAll', true);
      tell('indexAll', 0);
    },

    /** Deletes the model and the caches. The shards in the library stay. */
    async remove(): Promise<SemStatus> {
      await cancel();
      status.installed = false;
      configure();
      stopModel();
      await open?.ask('forgetDocuments').catch(() => {});
      await rm(folder, { recursive: true, force: true, maxRetries: 5 });
      changed();
      return examine();
    },
  };
}

export type SemanticService = ReturnType<typeof createSemanticService>;
