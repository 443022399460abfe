import { randomBytes } from 'node:crypto';
import { readdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { cancelled, fitOf, isProjector } from '@lumivane/ai/local-models';
import type { LocalBackend, LocalModel } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { createLmStudio, type LoadReport } from './lm-studio.ts';
import { GB, inGb, memory, processMemory } from './memory.ts';
import { createMlx, needsAppleSilicon, needsMlxEngine, readWeights } from './mlx.ts';
import { baseUrlOf, freePort, HOST, KEY_VARIABLE, OwnServer, type ServerCommand } from './own-server.ts';
import { findBin, isMac } from './programs.ts';

export interface EngineState {
  key: string;
  /** The model's path, which stays when a neighbour in the folder changes its key. */
  path: string;
  backend: LocalBackend;
  baseUrl: string;
  /** Without it the engine answers nobody: web pages and other users of the computer reach its port too. */
  apiKey?: string;
  ctx: number;
  pid?: number;
  /** The application loaded it into LM Studio, and so unloads it. */
  ownedLms?: boolean;
}

export interface EngineLoading {
  key: string;
  name: string;
  since: number;
  pct: number | null;
}

export interface EngineDeps {
  userData(): string;
  modelsDir(): string;
  contextLength(): number;
  /** The requests in flight for a model, those included that still wait in `ensure`. */
  requests(key: string): number;
  onStatus?(line: string): void;
  lmsPath?: string;
  /** Where the search for a free port begins. */
  firstPort?: number;
  /** Whether MLX runs here; by default what the computer says. */
  mlxSupported?: boolean;
}

export interface EnsureOptions {
  /** The request carries pictures. */
  vision?: boolean;
  signal?: AbortSignal;
}

const needsGgufEngine = () => tx('运行 GGUF 模型需要 llama.cpp（llama-server）或 LM Studio');
const reasonOf = ({ reason }: AbortSignal): Error => (reason instanceof Error ? reason : cancelled());

async function checkMemory({ name, size }: LocalModel): Promise<void> {
  const { gpuLimit, available } = await memory();
  const facts = { name, size: inGb(size), free: inGb(available) };
  if (fitOf(size, gpuLimit) === 'no') {
    throw new Error(tx('这台电脑的内存放不下 {name}（{size} GB），换一个小一点的版本', facts));
  }
  if (size > available + GB / 2) {
    throw new Error(tx('内存不够：{name} 要 {size} GB，现在空闲 {free} GB，先关掉一些程序再试', facts));
  }
}

/** Keeps at most one model loaded, and serves it on the loopback interface. */
export class LocalEngine {
  /** What it is doing, for the user; empty when nothing. */
  busy = '';
  readonly mlx: ReturnType<typeof createMlx>;
  readonly #deps: EngineDeps;
  readonly #folder: string;
  readonly #lmStudio: ReturnType<typeof createLmStudio>;
  /** The calls of `ensure` that have no answer yet. */
  readonly #waiting = new Set<{ key: string }>();
  #queue: Promise<unknown> = Promise.resolve();
  #server?: OwnServer;
  #state?: EngineState;
  #load?: { shown: EngineLoading; controller: AbortController };

  constructor(deps: EngineDeps) {
    this.#deps = deps;
    this.#folder = join(deps.userData(), 'local-engine');
    this.mlx = createMlx(this.#folder, deps.mlxSupported);
    this.#lmStudio = createLmStudio(deps.lmsPath);
  }

  llamaServer = () => findBin('llama-server');
  lms = () => this.#lmStudio.lms();
  canRun = ({ format }: LocalModel) => format === 'gguf' || this.mlx.supported;
  visionBackend = ({ format }: LocalModel) => format === 'gguf' || Boolean(this.lms());
  current = () => this.#state;
  baseUrl = () => this.#state?.baseUrl;
  loading = (): EngineLoading | null => (this.#load ? { ...this.#load.shown } : null);
  cancelLoad = () => this.#load?.controller.abort(cancelled());
  usage = async () => (this.#server?.pid ? processMemory(this.#server.pid) : 0);
  unload = () => this.#inTurn(() => this.#stopNow());
  killSync = () => this.#server?.kill();

  backendFor(model: LocalModel, vision = false): LocalBackend | { error: string } {
    const orLmStudio = (error: string) => (this.lms() ? 'lmstudio' : { error });
    if (model.format === 'gguf') return this.llamaServer() ? 'llama' : orLmStudio(needsGgufEngine());
    if (!isMac && !this.mlx.supported) return { error: needsAppleSilicon() };
    // mlx-lm reads text only.
    if (vision && model.vision && this.lms()) return 'lmstudio';
    return this.mlx.python() ? 'mlx' : orLmStudio(needsMlxEngine());
  }

  /** Resolves once the model serves. One that is answering is not replaced before its requests have ended. */
  async ensure(model: LocalModel, { vision, signal = new AbortController().signal }: EnsureOptions = {}) {
    const call = { key: model.key };
    this.#waiting.add(call);
    try {
      for (;;) {
        const state = await this.#inTurn(async () => {
          const served = await this.#serve(model, vision, signal);
          if (served) this.#waiting.delete(call);
          return served;
        }, signal);
        if (state) return state;
        // Outside the queue, so that the loaded model's own requests and an unload get through.
        await sleep(100, undefined, { signal });
      }
    } catch (error) {
      throw signal.aborted ? reasonOf(signal) : error;
    } finally {
      this.#waiting.delete(call);
    }
  }

  /** Runs after all earlier steps. An abort before its turn takes it out of the queue. */
  #inTurn<T>(step: () => Promise<T>, signal?: AbortSignal): Promise<T> {
    return new Promise((resolve, reject) => {
      signal?.throwIfAborted();
      const leave = () => reject(signal?.reason);
      signal?.addEventListener('abort', leave);
      this.#queue = this.#queue.then(() => {
        signal?.removeEventListener('abort', leave);
        return signal?.aborted ? undefined : step().then(resolve, reject);
      });
    });
  }

  #isAnswering({ key }: EngineState): boolean {
    return this.#deps.requests(key) > [...this.#waiting].filter((call) => call.key === key).length;
  }

  /** Nothing while another model is answering. */
  async #serve(model: LocalModel, vision: boolean | undefined, signal: AbortSignal): Promise<EngineState | undefined> {
    const backend = this.backendFor(model, vision);
    if (typeof backend !== 'string') throw new Error(backend.error);
    const state = this.#state;
    if (state?.key === model.key && state.path === model.path && state.backend === backend) return state;
    if (state && this.#isAnswering(state)) return undefined;
    await this.#stopNow();
    await checkMemory(model);
    signal.throwIfAborted();
    return this.#loadModel(model, backend, signal);
  }

  async #loadModel(model: LocalModel, backend: LocalBackend, callerSignal: AbortSignal): Promise<EngineState> {
    const { key, name, path, size } = model;
    const ctx = Math.min(this.#deps.contextLength(), model.maxContext || Number.POSITIVE_INFINITY);
    const controller = new AbortController();
    const shown: EngineLoading = { key, name, since: Date.now(), pct: null };
    const report: LoadReport = {
      signal: AbortSignal.any([callerSignal, controller.signal]),
      status: (line) => this.#setStatus(line),
      progress: (percent) => {
        const pct = Math.round(Math.min(99, Math.max(0, percent)));
        if (pct === shown.pct) return;
        shown.pct = pct;
        this.#setStatus(this.busy);
      },
    };
    const start = {
      llama: () => this.#startLlama(model, ctx, report.signal),
      mlx: () => this.#startMlx(model, report.signal),
      lmstudio: () => this.#lmStudio.loadLms(model, ctx, report),
    };
    this.#load = { shown, controller };
    report.status(tx('正在加载 {name}…', { name }));
    const estimate = () => this.usage().then((used) => used && report.progress((used / size) * 100));
    const timer = backend !== 'lmstudio' && size > GB ? setInterval(estimate, 1500) : undefined;
    try {
      this.#state = { key, path, backend, ctx, ...(await start[backend]()) };
      return this.#state;
    } catch (error) {
      await this.#stopNow();
      throw report.signal.aborted ? reasonOf(report.signal) : error;
    } finally {
      clearInterval(timer);
      this.#load = undefined;
      report.status('');
    }
  }

  async #startLlama({ path, vision }: LocalModel, ctx: number, signal: AbortSignal) {
    const command = this.llamaServer();
    if (!command) throw new Error(needsGgufEngine());
    const file = join(this.#deps.modelsDir(), path);
    const names = vision ? await readdir(dirname(file)) : [];
    const projector = names.sort().findLast((name) => isProjector(name) && /\.gguf$/i.test(name));
    const args = (port: number) => [
      ...['-m', file, '--host', HOST, '--port', String(port), '-c', String(ctx), '--jinja'],
      ...(projector ? ['--mmproj', join(dirname(file), projector)] : []),
    ];
    return this.#startServer({ command, args, patienceMs: 600_000 }, signal);
  }

  async #startMlx({ key, path }: LocalModel, signal: AbortSignal) {
    const started = await this.#startServer(await this.mlx.serverCommand(join(this.#deps.modelsDir(), path)), signal);
    await readWeights(started, key, signal);
    return started;
  }

  async #startServer(command: ServerCommand, signal: AbortSignal) {
    const apiKey = randomBytes(32).toString('hex');
    // Other users can read a command line, but not an environment.
    const secured = { ...command, env: { ...command.env, [KEY_VARIABLE]: apiKey } };
    const server = new OwnServer(secured, await freePort(this.#deps.firstPort), join(this.#folder, 'engine.log'));
    this.#server = server;
    void server.exited.then(() => {
      // One that was stopped may exit after its successor has started.
      if (this.#server !== server) return;
      this.#server = undefined;
      this.#state = undefined;
      this.#setStatus(this.busy);
    });
    await server.healthy(signal);
    return { baseUrl: baseUrlOf(server.port), apiKey, pid: server.pid };
  }

  async #stopNow(): Promise<void> {
    const state = this.#state;
    this.#state = undefined;
    if (state?.ownedLms) await this.#lmStudio.unload(state.key);
    await this.#server?.stop();
    this.#server = undefined;
  }

  #setStatus(line: string): void {
    this.busy = line;
    this.#deps.onStatus?.(line);
  }
}
