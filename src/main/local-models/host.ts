/*
 * Turns a model's key into a running server, and reports the whole state to the windows. A request
 * goes from the key through a recent scan to the engine, which loads the model if necessary, while
 * a hold at the keeper marks it as in use. The engine compares these holds with its waiting calls,
 * so whoever calls `ensure` must hold the model first. `scanned` is replaced as a whole by each
 * scan and filtered when read.
 */
import { isDeepStrictEqual } from 'node:util';
import { LOCAL_PROVIDER, type LocalHost } from '@lumivane/ai/local-host';
import {
  createLocalHub,
  downloadPlan,
  fitOf,
  formatOf,
  type HubOptions,
  isCancellation,
  LocalKeeper,
  scanModels,
} from '@lumivane/ai/local-models';
import type { HubQuery, LocalLoading, LocalModel, LocalStatus } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { fetchOverProxy } from '@lumivane/downloads';
import type { broadcast } from '../channels/index.ts';
import { Downloads } from './downloads.ts';
import { type EnsureOptions, LocalEngine } from './engine.ts';
import { diskFree, modelsFolder, trashModel } from './folder.ts';
import { createInstallJob } from './install-job.ts';
import { GB, inGb, memory } from './memory.ts';
import { DEFAULT_DIR, localSettings } from './settings.ts';
import { bytesMissing } from './transfer.ts';

export interface HostPorts {
  dataFolder: string;
  hubAddress: string;
  broadcast: typeof broadcast;
  trash(path: string): Promise<void>;
  /**
   * Times the scans and the keeper. The time that a load has taken runs on the system clock
   * instead.
   */
  now(): number;
  firstPort?: number;
}

/**
 * The age up to which a scan is reused.
 */
const SCAN_MS = 5000;
/**
 * Changes within this time are told in one message.
 */
const PUSH_MS = 300;

const missing = (key: string) => new Error(tx('本地模型不见了：{key}', { key }));

/** Joins the models folder, the hub, the downloads, the engine and its keeper. */
export function createLocalModels({ dataFolder, hubAddress, broadcast, trash, now, firstPort }: HostPorts) {
  const settings = localSettings(dataFolder);
  const modelsDir = () => settings.read().dir;
  const contextLength = () => settings.read().ctx;
  let scanned: LocalModel[] = [];
  // `at` is when the scan began, and `done` also serves callers that arrive while it still runs.
  let scan: { at: number; done: Promise<void> } | undefined;
  let pushTimer: NodeJS.Timeout | undefined;

  // The limit of 20 seconds is for the hub's own queries. The downloads get only the address of a
  // file from here.
  const localHub = createLocalHub(hubAddress, (url) => fetchOverProxy(url, { signal: AbortSignal.timeout(20_000) }));
  const downloads = new Downloads({ fileUrl: localHub.fileUrl, onChange: push, onDone: pushWithRescan });
  // The engine asks the keeper for its requests, and the keeper asks the engine for its model.
  // Both do so through closures that run later, so `keeper` may still be unset while the engine is
  // constructed.
  const engine: LocalEngine = new LocalEngine({
    userData: () => dataFolder,
    modelsDir,
    contextLength,
    requests: (key) => keeper.requests(key),
    onStatus: push,
    firstPort,
  });
  const keeper = new LocalKeeper({
    current() {
      const key = engine.current()?.key;
      // A model that the last scan did not find can still be loaded; its key then stands in for
      // the name.
      return key ? { key, name: scanned.find((model) => model.key === key)?.name ?? key } : undefined;
    },
    loading: () => engine.loading() !== null,
    unload,
    ensure: load,
    now,
    // Read at each use, so a new setting counts without a reload: 10 minutes are 600,000 ms.
    idleMs: () => settings.read().idle * 60_000,
    memory,
    notify: (text) => broadcast('local:notice', text),
  });
  const installJob = createInstallJob({ install: engine.mlx.installMlx, onChange: push, onEnd: pushWithRescan });

  function push(): void {
    // The timer is not restarted by later calls, so a steady stream of changes still gets through
    // every 300 ms.
    if (pushTimer) return;
    // `unref` keeps a pending message from holding the process open.
    pushTimer = setTimeout(() => {
      pushTimer = undefined;
      broadcast('local:changed');
    }, PUSH_MS).unref();
  }

  /** Scans run in order, so that the latest one stands. Windows are told when it differs, or in any case. */
  function rescan(tellAnyway = false): Promise<void> {
    // Taken before `scan` is overwritten below; otherwise the run would wait for itself.
    const earlier = scan?.done;
    async function run(): Promise<void> {
      await earlier;
      // Read only after the wait, so that the comparison is with the result of the scan just
      // before.
      const before = scanned;
      scanned = await scanModels(modelsFolder(modelsDir()));
      // The first scan has nothing to be compared with and stays silent, unless the caller wants
      // it told.
      if (!tellAnyway && (!earlier || isDeepStrictEqual(before, scanned))) return;
      broadcast('ai:models-changed');
      push();
    }
    scan = { at: now(), done: run() };
    return scan.done;
  }

  function pushWithRescan(): Promise<void> {
    return rescan(true);
  }

  // At an age of 5000 ms the scan is still shared, at 5001 a new one starts.
  const freshScan = () => (scan && now() - scan.at <= SCAN_MS ? scan.done : rescan());

  /** Without those that are still being downloaded. */
  function known(): LocalModel[] {
    // Filtered on reading, because downloads begin and end between two scans.
    return scanned.filter(({ path }) => !downloads.isFetching(path));
  }

  const models = () => freshScan().then(known);
  const byKey = async (key: string) => (await models()).find((model) => model.key === key);

  /** The caller holds the model. */
  async function ensure(key: string, options?: EnsureOptions) {
    try {
      const model = await byKey(key);
      if (!model) throw missing(key);
      const { baseUrl, backend, apiKey } = await engine.ensure(model, options);
      keeper.touch();
      return { baseUrl, backend, apiKey };
    } finally {
      // Also after a failure, so that the windows stop showing a load that has ended.
      push();
    }
  }

  async function load(key: string, signal?: AbortSignal): Promise<void> {
    // `ensure` runs only to its first wait before `hold` is called, so the hold is in place before
    // the engine is asked. What `hold` returns is the release, which `finally` calls on success
    // and failure alike.
    await ensure(key, { signal }).finally(keeper.hold(key));
  }

  async function unload(): Promise<void> {
    await engine.unload();
    push();
  }

  // Keeps the promise and not its result, so that calls at the same time share one agent.
  let patience: Promise<object> | undefined;
  async function findPatience(): Promise<object> {
    const { Agent } = await import('undici');
    // Zero switches off undici's time limits, which a slow model could exceed before its first
    // word or between two parts of an answer.
    return { dispatcher: new Agent({ headersTimeout: 0, bodyTimeout: 0 }) };
  }

  const localHost: LocalHost = {
    patience: () => (patience ??= findPatience()),
    // Answers at once with what is known, which is nothing before the first scan has ended. The
    // scan it starts serves later calls.
    list() {
      void freshScan();
      return known();
    },
    contextLength,
    canRun: engine.canRun,
    visionBackend: engine.visionBackend,
    ensure,
    baseUrl: engine.baseUrl,
    toolsOff: (key) => settings.read().toolsOff.includes(key),
    hold: (key) => keeper.hold(key),
  };

  function loading(): LocalLoading | null {
    const load = engine.loading();
    return load && { key: load.key, name: load.name, elapsed: Date.now() - load.since, pct: load.pct };
  }

  async function status(): Promise<LocalStatus> {
    const { dir, ctx, idle, toolsOff } = settings.read();
    const [all, snapshot, disk, mem] = await Promise.all([models(), memory(), diskFree(dir), engine.usage()]);
    // Read after the waiting, so that it fits `busy` and `loading`, which are read in the same
    // step. A model may have been loaded or unloaded meanwhile.
    const state = engine.current();
    return {
      dir,
      defaultDir: DEFAULT_DIR,
      ctx,
      models: all.map((model) => {
        // Asked for text only; a request with pictures may get another backend.
        const backend = engine.backendFor(model);
        return {
          ...model,
          ...(typeof backend === 'string' ? { backend, error: null } : { backend: null, ...backend }),
          fit: fitOf(model.size, snapshot.gpuLimit),
          toolsOff: toolsOff.includes(model.key),
        };
      }),
      engine: state ? { key: state.key, backend: state.backend, ctx: state.ctx, pid: state.pid ?? null, mem } : null,
      busy: engine.busy,
      loading: loading(),
      idle,
      memory: snapshot,
      disk,
      engines: {
        mlxSupported: engine.mlx.supported,
        mlx: engine.mlx.python()?.source ?? null,
        llama: Boolean(engine.llamaServer()),
        lmstudio: Boolean(engine.lms()),
      },
      installing: installJob.status(),
      jobs: downloads.jobs(),
    };
  }

  async function hubOptions(): Promise<HubOptions> {
    // The first two parts of the path name the repository: `p/a/a.gguf` gives `p/a`.
    const repos = (await models()).map(({ path }) => path.split('/').slice(0, 2).join('/'));
    return { gpuLimit: (await memory()).gpuLimit, local: new Set(repos) };
  }

  async function download(repo: string, variant?: string | null): Promise<number> {
    const files = await localHub.repoFiles(repo);
    const plan = downloadPlan(repo, files, formatOf(files), variant);
    // Read once, so that the space is checked in the folder that the download then uses, even if
    // the setting changes meanwhile.
    const dir = modelsDir();
    const [need, free] = await Promise.all([bytesMissing(dir, plan.target, plan.files), diskFree(dir)]);
    // Leaves one GB free: with 5 GB to fetch, 6 must be there. Bytes already on the disk are not
    // counted as needed, and an unknown amount of free space does not stop the download.
    if (free !== null && need > free - GB) {
      throw new Error(tx('硬盘空间不够：要 {need} GB，剩 {free} GB', { need: inGb(need), free: inGb(free) }));
    }
    return downloads.add(dir, repo, plan);
  }

  async function remove(path: string): Promise<void> {
    const model = (await models()).find((each) => each.path === path);
    if (!model) throw missing(path);
    // Noted before the cancellation, after which the engine may no longer report the load.
    const isLoading = engine.loading()?.key === model.key;
    // The unload queues behind a running load, so without this it would wait until the model had
    // loaded.
    if (isLoading) engine.cancelLoad();
    if (isLoading || engine.current()?.path === path) await unload();
    // Scans again even after a failure, since some shards may already be gone.
    await trashModel(modelsDir(), model, trash).finally(pushWithRescan);
  }

  /** For settings that are fixed when a model loads. */
  async function changeAndUnload(change: () => void): Promise<void> {
    // The setting comes first, so that the next load finds the new value.
    change();
    await Promise.all([unload(), pushWithRescan()]);
  }

  /** A load that the user cancelled, or replaced by another pick, is no failure. */
  const unlessCancelled = (work: Promise<void>) =>
    work.catch((error) => (isCancellation(error) ? undefined : Promise.reject(error)));

  /** The hook by which a proxy has the model loaded that a request's body names, and holds it for the answer. */
  const localPrepare = (fallbackKey: string) => async (body: Uint8Array, signal: AbortSignal) => {
    // A body that is not JSON counts as one that names no model.
    const named = await new Response(Buffer.from(body)).json().catch(() => undefined);
    const key = (await byKey((named as { model: string } | undefined)?.model ?? ''))?.key ?? fallbackKey;
    // Held before the engine is asked, so that another model cannot take its place between the
    // load and the answer.
    const release = keeper.hold(key);
    try {
      const { baseUrl, apiKey } = await ensure(key, { signal });
      // From here on the caller owns the hold and must release it when the answer has ended.
      return { upstream: baseUrl, key: apiKey, release };
    } catch (error) {
      // The caller gets no `release` when this fails, so the hold has to end here.
      release();
      // An aborted request gets its error unchanged; other errors are put into a message for the
      // user.
      throw signal.aborted ? error : new Error(tx('本地模型没能加载：{e}', { e: (error as Error).message }));
    }
  };

  return {
    localHost,
    localPrepare,
    // Models of other providers need no preparation.
    prepareLocal: async ({ provider, id }: { provider: string; id: string }) =>
      provider === LOCAL_PROVIDER ? load(id) : undefined,
    downloads,
    installJob,
    keeper,
    models,
    modelsDir,
    status,
    loading,
    download,
    remove,
    unload,
    search: async (query: HubQuery) => localHub.searchModels(query, await hubOptions()),
    detail: async (repo: string) => localHub.repoDetail(repo, await hubOptions()),
    load: (key: string) => unlessCancelled(load(key)),
    warm: (key: string | null) => unlessCancelled(keeper.warm(key)),
    cancelLoad: engine.cancelLoad,
    setCtx: (tokens: number) => changeAndUnload(() => settings.setCtx(tokens)),
    // The default also applies when `undefined` is passed, which is how the folder is reset.
    setDir: (dir = DEFAULT_DIR) => changeAndUnload(() => settings.setDir(dir)),
    // The keeper reads this when it needs it, so the loaded model can stay.
    setIdle(minutes: number): void {
      settings.setIdle(minutes);
      push();
    },
    setTools(key: string, on: boolean): void {
      settings.setTools(key, on);
      push();
    },
    /** There is no time for an orderly stop. Partial files stay for the next start. */
    quit(): void {
      // Nothing here is awaited. `killSync` comes last and ends the server at once, where an
      // ordinary unload would first wait for its turn in the queue.
      downloads.stopAll();
      installJob.cancel();
      engine.cancelLoad();
      engine.killSync();
    },
  };
}
