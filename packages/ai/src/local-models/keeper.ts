import type { MemInfo } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';

export const TICK_MS = 15_000;
/** How long a model stays after the last conversation has let go of it. */
export const DESELECT_MS = 60_000;
export const DEFAULT_IDLE_MIN = 10;
/** In minutes; 0 is never. */
export const IDLE_CHOICES = [5, 10, 15, 30, 0];

export type UnloadReason = 'idle' | 'deselected' | 'memory';

export interface KeeperDeps {
  current(): { key: string; name: string } | undefined;
  loading(): boolean;
  unload(): Promise<void>;
  ensure(key: string, signal: AbortSignal): Promise<unknown>;
  now(): number;
  /** 0 is never. */
  idleMs(): number;
  memory(): Promise<Pick<MemInfo, 'total' | 'available' | 'pressure'>>;
  notify(text: string): void;
}

export const cancelled = (): Error => Object.assign(new Error(tx('已取消')), { name: 'AbortError' });
export const isCancellation = (error: unknown): boolean => (error as Error | undefined)?.name === 'AbortError';

/** Decides when the loaded model leaves memory, and loads a model as soon as it is picked. */
export class LocalKeeper {
  readonly #deps: KeeperDeps;
  readonly #requests = new Set<{ key: string }>();
  /** Model keys by owner. */
  readonly #selections = new Map<string, string>();
  #lastUse: number;
  #loadedKey?: string;
  #selectedWhileLoaded = false;
  #warmUp?: AbortController;

  constructor(deps: KeeperDeps) {
    this.#deps = deps;
    this.#lastUse = deps.now();
  }

  /** Counts a request to that model as in flight until the returned function is called. */
  hold(key: string): () => void {
    const request = { key };
    this.#requests.add(request);
    return () => {
      if (this.#requests.delete(request)) this.#lastUse = this.#deps.now();
    };
  }

  requests(key: string): number {
    return [...this.#requests].filter((request) => request.key === key).length;
  }

  busy(): boolean {
    return this.#requests.size > 0;
  }

  touch(): void {
    this.#lastUse = this.#deps.now();
    this.#checkModel();
  }

  select(owner: string, key: string | null): void {
    if (key) this.#selections.set(owner, key);
    else this.#selections.delete(owner);
    this.#checkModel();
  }

  dropOwners(prefix: string): void {
    for (const owner of this.#selections.keys()) if (owner.startsWith(prefix)) this.#selections.delete(owner);
  }

  selected(key: string): boolean {
    return [...this.#selections.values()].includes(key);
  }

  /** Cancels the warm-up that runs, which then rejects, and starts one for `key`. */
  async warm(key: string | null): Promise<void> {
    this.#warmUp?.abort(cancelled());
    this.#warmUp = undefined;
    if (!key) return;
    const warmUp = new AbortController();
    this.#warmUp = warmUp;
    try {
      await this.#deps.ensure(key, warmUp.signal);
      this.touch();
    } finally {
      if (this.#warmUp === warmUp) this.#warmUp = undefined;
    }
  }

  /** Unloads the model when that is due. */
  async tick(): Promise<UnloadReason | undefined> {
    const deps = this.#deps;
    this.#checkModel();
    const model = deps.current();
    const isIdle = () => deps.current()?.key === model?.key && !deps.loading() && !this.busy();
    if (!model || !isIdle()) return undefined;
    const memory = await deps.memory().catch(() => undefined);
    // A request can have begun during the reading.
    if (!isIdle()) return undefined;
    if (memory && (memory.available < memory.total * 0.05 || memory.pressure === 'critical')) {
      await deps.unload();
      deps.notify(tx('内存紧张，已卸载 {name}', { name: model.name }));
      return 'memory';
    }
    const limit = deps.idleMs() || Number.POSITIVE_INFINITY;
    const deselected = this.#selectedWhileLoaded && !this.selected(model.key) && DESELECT_MS < limit;
    if (deps.now() - this.#lastUse < (deselected ? DESELECT_MS : limit)) return undefined;
    await deps.unload();
    return deselected ? 'deselected' : 'idle';
  }

  #checkModel(): void {
    const key = this.#deps.current()?.key;
    if (key !== this.#loadedKey) {
      this.#loadedKey = key;
      this.#selectedWhileLoaded = false;
      if (key) this.#lastUse = this.#deps.now();
    }
    if (key && this.selected(key)) this.#selectedWhileLoaded = true;
  }
}
