/*
 * Carries requests, answers and events between a program and the engine over a message port that
 * can be replaced. `attachPort` runs the whole sequence: drop the old port, shake hands, sync the
 * clock, reopen the projects, then announce `ready`. A request gets its number in `callRaw` and
 * waits in `#pending` until `#receive` finds its answer or `#drop` rejects it. Events pass through
 * `#route` to the projects with the matching handle, then to the general listeners. `#port` says
 * which connection counts: steps that had to wait compare their own port with it and stand back
 * once it has been replaced.
 */
import { fromEnglish, tx } from '@lumivane/core/i18n';
import {
  DEFAULT_PPQ,
  ENGINE_ERRORS,
  type EngineEvent,
  type EngineInfo,
  type ErrorRecord,
  type LibraryReply,
  type LibraryVerb,
  type LibraryVerbs,
  type NeutralMessage,
  type OpenProject,
  type Params,
  REFUSALS,
  TessikError,
} from '@lumivane/core/music';
import { type Port, type PortMessage, PROTOCOL_VERSION, wrapPort } from '../wire/index.ts';
import { ClockSync } from './clock.ts';
import { Listeners } from './listeners.ts';
import { type AnyMethod, type CallOptions, isUnsupportedMethod, type ParamsOf, type ResultOf } from './methods.ts';
import { ProjectClient, type ReopenParams } from './project-client.ts';

export type ConnectionState = 'idle' | 'connecting' | 'ready' | 'restarting' | 'failed' | 'closed';

export interface EngineClientOptions {
  role?: 'renderer' | 'main';
  clientId?: string;
  /** In milliseconds; only differences count. */
  now?(): number;
  /** 0 for never. */
  clockResyncMs?: number;
  /** 0 for no limit. */
  handshakeTimeoutMs?: number;
}

/**
 * A request in flight, kept under its id until the answer comes or the port is dropped; progress
 * events leave it in place.
 */
interface Pending {
  resolve(answer: { result: unknown; bin?: Uint8Array }): void;
  reject(error: TessikError): void;
  onProgress?: CallOptions['onProgress'];
}

type DropReason = 'restarting' | 'failed' | 'closed';
type Library = Extract<EngineEvent, { ev: 'library' }>['event'];
type Separation = Extract<EngineEvent, { ev: 'separate' }>['event'];
export type CreateParams = ReopenParams & Pick<Params<'project.create'>, 'new' | 'overwrite'>;

/**
 * Pings at connection time, of which `ClockSync` favours the quickest. Sent at 100 and back at 110
 * with an engine clock of 5000, a ping gives an offset of 5000 - 105 = 4895.
 */
const CLOCK_SAMPLES = 5;
const PARTS = 10;
/**
 * Functions rather than strings, so the text is looked up when a drop happens and not once when
 * the module loads.
 */
const DROPPED: Record<DropReason, () => string> = {
  closed: () => tx('客户端已关闭'),
  failed: () => tx('引擎连不上'),
  restarting: () => tx('引擎断开了（重启中）'),
};

const disconnected = (message: string) => new TessikError(ENGINE_ERRORS.disconnected, message);
const randomId = () => `c${Array.from({ length: 8 }, () => Math.floor(Math.random() * 36).toString(36)).join('')}`;

/**
 * One connection to the music engine. It outlives its port: with the next one it is given, it opens its projects again
 * where they were.
 */
export class EngineClient {
  state: ConnectionState = 'idle';
  /** Of the engine's process; each restart has its own. */
  gen = 0;
  /** As of the last handshake; stays while the engine restarts. */
  engine: EngineInfo | null = null;
  lastError: TessikError | null = null;
  readonly clock: ClockSync;

  readonly #options: Required<EngineClientOptions>;
  #port: Port | null = null;
  /**
   * Not set back when the port changes, so an answer can't be matched to a newer request with the
   * same number.
   */
  #nextId = 1;
  readonly #pending = new Map<number, Pending>();
  readonly #projects = new Set<ProjectClient>();
  /**
   * Methods that the engine refused as unknown and doesn't list itself. Emptied by a `welcome`,
   * since the next engine may know them.
   */
  readonly #unsupported = new Set<string>();
  #clockTimer: ReturnType<typeof setInterval> | undefined;
  /**
   * The subscription made on `port`; if another port is current, it has to be made again.
   */
  #separation: { port: Port; done: Promise<void> } | null = null;

  /**
   * These come before `onState` and `onEvent`, whose initialisers read `add` from them.
   */
  readonly #states = new Listeners<[ConnectionState]>();
  readonly #events = new Listeners<[EngineEvent, Uint8Array | undefined]>();
  readonly #library = new Listeners<[Library]>();
  readonly #separate = new Listeners<[Separation]>();

  constructor({
    role = 'renderer',
    clientId = randomId(),
    now = () => performance.now(),
    clockResyncMs = 10_000,
    handshakeTimeoutMs = 5000,
  }: EngineClientOptions = {}) {
    this.#options = { role, clientId, now, clockResyncMs, handshakeTimeoutMs };
    this.clock = new ClockSync(now);
  }

  onState = this.#states.add;
  /** Hears every event of the engine, after the projects have taken theirs. */
  onEvent = this.#events.add;

  /** Connects on a port, in place of any other; resolves when everything is open again. */
  async attachPort(given: object, gen?: number): Promise<void> {
    // `closed` is final: neither a new port nor `markFailed` leads out of it.
    if (this.state === 'closed') throw disconnected(DROPPED.closed());
    // Without a port this changes no state, so a first connection goes from `idle` straight to
    // `connecting`.
    this.#drop('restarting');
    const port = wrapPort(given);
    this.#port = port;
    this.#setState('connecting');
    try {
      await this.#shakeHands(port, gen);
      await this.syncClock(CLOCK_SAMPLES);
    } catch (error) {
      // If the port closed during the handshake, `#drop` has already cleared `#port` and the state
      // stays `restarting`. A failure on the port still in use makes it `failed`.
      if (this.#port === port) {
        this.lastError = error as TessikError;
        this.#drop('failed');
      }
      throw error;
    }
    this.lastError = null;
    // Runs while still `connecting`, which `callRaw` lets through. `_reconnect` keeps a failure to
    // its own project, so one song that can't be opened doesn't hold up the connection.
    await Promise.all([...this.#projects].map((project) => project._reconnect()));
    // `_reconnect` swallows a disconnection, so the loss of the port has to be noticed here,
    // before `ready` is announced.
    if (this.#port !== port) throw disconnected(tx('重连途中引擎又断开了'));
    this.#setState('ready');
    // Listeners outlive the port, so the new one is subscribed for those that are already there.
    if (this.#library.size > 0) this.#subscribeLibrary();
    if (this.#separate.size > 0) void this._subscribeSeparation();
    this.#keepClock();
  }

  markFailed(message = tx('引擎起不来了')): void {
    if (this.state === 'closed') return;
    // Set before the drop, because `whenReady` throws it once it sees `failed`. A later
    // `attachPort` can still bring the client back.
    this.lastError = disconnected(message);
    this.#drop('failed');
  }

  close(): void {
    // Done before the drop, so that whoever waits for a version is told that the project is
    // closed, not that the line broke. The copy is needed because `_closed` takes projects out of
    // the set.
    for (const project of [...this.#projects]) project._closed();
    this.#drop('closed');
  }

  /**
   * Waits through `idle`, `connecting` and `restarting` for as long as they last, without a
   * timeout; rejects on `failed` and `closed`.
   */
  async whenReady(): Promise<void> {
    const isOver = () => this.state === 'failed' || this.state === 'closed';
    // Checked anew after each wait, because the state can change again between the listener's call
    // and the moment this function goes on.
    while (this.state !== 'ready') {
      if (isOver()) throw this.lastError ?? disconnected(tx('连接已关闭'));
      await new Promise<void>((resolve) => {
        const stop = this.onState((state) => {
          if (state !== 'ready' && !isOver()) return;
          stop();
          resolve();
        });
      });
    }
  }

  /** One request with the bytes of its answer. */
  callRaw(
    method: string,
    params: object = {},
    { signal, onProgress }: CallOptions = {},
  ): Promise<{ result: unknown; bin?: Uint8Array }> {
    const port = this.#port;
    // `connecting` is let through because the clock's pings and the reopening of projects are sent
    // before `ready`.
    if (!port || (this.state !== 'ready' && this.state !== 'connecting')) {
      return Promise.reject(disconnected(this.state === 'restarting' ? tx('引擎重启中') : tx('引擎没连上')));
    }
    if (signal?.aborted) return Promise.reject(new TessikError(REFUSALS.cancelled, tx('已取消')));
    const id = this.#nextId++;
    // Asks the engine to stop, no more: the promise stays open until an answer or a drop settles
    // it, so a cancelled request can still succeed.
    const cancel = () => port.post({ t: 'cancel', id });
    const answer = new Promise<{ result: unknown; bin?: Uint8Array }>((resolve, reject) => {
      this.#pending.set(id, { resolve, reject, onProgress });
    });
    signal?.addEventListener('abort', cancel, { once: true });
    port.post({ t: 'req', id, method, params });
    // A signal may serve many requests; without this it would gather listeners and send cancels
    // for finished ones.
    return answer.finally(() => signal?.removeEventListener('abort', cancel));
  }

  async call<M extends AnyMethod>(method: M, params: ParamsOf<M>, options?: CallOptions): Promise<ResultOf<M>> {
    try {
      const { result } = await this.callRaw(method, params, options);
      this.#unsupported.delete(method);
      return result as ResultOf<M>;
    } catch (error) {
      // The engine's own list outranks the wording of an error: a method it lists isn't marked as
      // missing.
      if (isUnsupportedMethod(error, method) && !this.engine?.methods?.includes(method)) this.#unsupported.add(method);
      throw error;
    }
  }

  /** Whether the engine answers a method, as far as is known. */
  supports(method: string): boolean {
    if (this.#unsupported.has(method)) return false;
    const { methods, tools } = this.engine ?? {};
    // As long as the engine has given no list, a method counts as supported unless it was refused
    // before. `host.` methods aren't looked up in the list at all.
    if (!methods || method.startsWith('host.')) return true;
    return method.startsWith('library.') ? tools?.includes('tessik_library') === true : methods.includes(method);
  }

  hasFeature = (flag: string): boolean => this.engine?.features?.includes(flag) === true;

  get ppq(): number {
    return this.engine?.ppq ?? DEFAULT_PPQ;
  }

  async syncClock(samples: number): Promise<void> {
    // One after another, so that no ping is measured while it queues behind the others.
    for (let n = 0; n < samples; n++) await this.clock.sample(() => this.call('host.ping', {}));
  }

  toolSpecs = (lang?: string) => this.call('engine.toolSpecs', { lang });
  setLang = (lang: string) => this.call('engine.setLang', { lang });
  agentSpecs = (lang?: string) => this.call('agent.specs', { lang });
  briefSchema = () => this.call('agent.briefSchema', {});
  validateBrief = (brief: object, assets?: unknown) =>
    this.call('agent.validateBrief', { brief, ...(assets !== undefined && { assets }) });
  briefSeed = (analysis: unknown, extra?: object) => this.call('agent.briefSeed', { analysis, ...extra });
  historyView = (messages: NeutralMessage[], extra?: { keep?: number; apply?: boolean }) =>
    this.call('agent.historyView', { messages, ...extra });
  /** What the model is shown of a tool's result. */
  view = (tool: string, result: unknown, { args, round, project, voiceNotes, lean }: ViewOptions = {}) =>
    this.call('agent.view', {
      ...{ tool, result, args, round, project },
      ...(voiceNotes !== undefined && { prefs: { voiceNotes } }),
      ...(lean && { lean }),
    });

  /**
   * `onOutline` may get the song earlier, without its notes; it is closed if the rest can't be read. Who closes it before
   * that gets it back closed.
   */
  async openProject(params: ReopenParams, onOutline?: (project: ProjectClient) => void): Promise<ProjectClient> {
    if (!onOutline) return this.#adopt(await this.call('project.open', params), params);
    let early: ProjectClient | undefined;
    const onProgress: CallOptions['onProgress'] = ({ outline }) => {
      // Plain progress has no outline, and a second outline must not make a second project.
      if (!outline || early) return;
      early = new ProjectClient(this, outline, params);
      early._takeOutline(outline);
      onOutline(early);
    };
    try {
      const opened = await this.call('project.open', { ...params, outline: true }, { onProgress });
      // If its owner closed it while the rest was being read, it is neither registered nor loaded.
      return early?.status === 'closed' ? early : await this.#adopt(opened, params, early);
    } catch (error) {
      early?.close();
      throw error;
    }
  }

  async createProject(params: CreateParams): Promise<ProjectClient> {
    // Both are kept out of the reopening parameters: after a restart the song is opened, not
    // created again.
    const { new: _settings, overwrite: _overwrite, ...reopen } = params;
    return this.#adopt(await this.call('project.create', params), reopen);
  }

  /** A request to the instrument library. It never rejects: a failure is an answer too. */
  async library<Verb extends LibraryVerb>(
    verb: Verb,
    args: LibraryVerbs[Verb][0],
    { lang, project, actor }: { lang?: string; project?: string; actor?: string } = {},
  ): Promise<LibraryReply<LibraryVerbs[Verb][1]>> {
    try {
      // Unlike `call`, this waits for a connection that is still being made.
      await this.whenReady();
      // `args` is spread after the option, so a `lang` of its own wins.
      const { result } = await this.callRaw(`library.${verb}`, {
        args: { ...(lang && { lang }), ...args },
        ...(project && { project }),
        ...(actor && { actor }),
      });
      return result as LibraryReply<LibraryVerbs[Verb][1]>;
    } catch (error) {
      const { code = 'engine', message } = error as TessikError;
      return { ok: false, error: { code, message } };
    }
  }

  onLibrary(listener: (event: Library) => void): () => void {
    const stop = this.#library.add(listener);
    // The first listener subscribes; those that came before `ready` are served by `attachPort`.
    if (this.#library.size === 1 && this.state === 'ready') this.#subscribeLibrary();
    return stop;
  }

  onSeparate(listener: (event: Separation) => void): () => void {
    const stop = this.#separate.add(listener);
    if (this.state === 'ready') void this._subscribeSeparation();
    return stop;
  }

  /** Once for each port; a failure is tried again by the next who asks. */
  _subscribeSeparation(): Promise<void> {
    const port = this.#port;
    if (!port) return Promise.resolve();
    if (this.#separation?.port !== port) {
      // Both outcomes resolve, so callers can wait without a catch. A failure removes the entry,
      // unless a newer port's has replaced it, and the next call then asks again.
      const done = this.callRaw('separate.subscribe').then(
        () => {},
        () => {
          if (this.#separation?.port === port) this.#separation = null;
        },
      );
      this.#separation = { port, done };
    }
    return this.#separation.done;
  }

  /** Whether nobody else here holds the engine's project any more. */
  _forget(project: ProjectClient): boolean {
    this.#projects.delete(project);
    // Several project clients can carry the same handle; `close` uses this to leave the engine's
    // project open while another still holds it.
    return ![...this.#projects].some(({ handle }) => handle === project.handle);
  }

  async #adopt(opened: OpenProject, reopen: ReopenParams, early?: ProjectClient): Promise<ProjectClient> {
    const project = early ?? new ProjectClient(this, opened, reopen);
    // Registered before the load, so that `#route` delivers the patches that come while the
    // snapshot is on its way.
    this.#projects.add(project);
    await project.resync();
    // `resync` reports a failure through the status, not by rejecting. An early project that its
    // owner closed is a valid result; anything else short of `ready` is closed here and thrown.
    if (project.status === 'ready' || (early && project.status === 'closed')) return project;
    const error = project.lastError ?? new Error('Project disconnected before its first snapshot');
    project.close();
    throw error;
  }

  #subscribeLibrary(): void {
    this.callRaw('library.subscribe').catch(() => {});
  }

  #keepClock(): void {
    clearInterval(this.#clockTimer);
    if (this.#options.clockResyncMs === 0) return;
    this.#clockTimer = setInterval(() => this.syncClock(1).catch(() => {}), this.#options.clockResyncMs);
    // A program must be able to end meanwhile; in a page the timer is a mere number.
    (this.#clockTimer as { unref?(): void }).unref?.();
  }

  async #shakeHands(port: Port, gen?: number): Promise<void> {
    const { promise, resolve, reject } = Promise.withResolvers<void>();
    const { role, clientId, handshakeTimeoutMs } = this.#options;
    port.onMessage((message) => {
      // A replaced port may still deliver, and its messages must not touch the new connection.
      if (this.#port !== port) return;
      if (message.t === 'welcome') {
        this.gen = gen ?? message.gen;
        this.engine = message.engine;
        this.#unsupported.clear();
        resolve();
      } else if (message.t === 'reject') {
        reject(TessikError.from(message.error));
      } else {
        this.#receive(message);
      }
    });
    port.onClose(() => {
      // Has no effect once the handshake is settled.
      reject(disconnected(tx('握手时引擎断开了')));
      if (this.#port === port) this.#drop('restarting');
    });
    port.post({ t: 'hello', protocol: PROTOCOL_VERSION, role, clientId });
    const late = () =>
      reject(
        new TessikError(ENGINE_ERRORS.timeout, tx('握手超时：引擎 {ms} 毫秒没有回应', { ms: handshakeTimeoutMs })),
      );
    // Counted in parts: a page that was held up finds its timer due before it gets to the engine's answer.
    let parts = 0;
    // With 5000 ms and 10 parts it ticks every 500 ms and rejects at the tenth tick. A timeout of
    // 0 starts no timer.
    const count = () => ++parts === PARTS && late();
    const timer = handshakeTimeoutMs > 0 ? setInterval(count, handshakeTimeoutMs / PARTS) : undefined;
    try {
      await promise;
    } finally {
      clearInterval(timer);
    }
  }

  #receive(message: PortMessage): void {
    if (message.t === 'ev') this.#route(message);
    if (message.t !== 'res') return;
    // There may be no entry, as when `#drop` has already rejected the request; such an answer is
    // ignored.
    const pending = this.#pending.get(message.id);
    this.#pending.delete(message.id);
    if (message.ok) pending?.resolve({ result: message.result, bin: message.bin });
    else pending?.reject(this.#errorOf(message.error));
  }

  /** People read it in their language, also in one that the engine lacks; models are told its own words. */
  #errorOf({ code, message, issues }: ErrorRecord): TessikError {
    if (this.#options.role === 'main') return new TessikError(code, message, issues);
    const told = issues?.map((issue) => ({ ...issue, message: fromEnglish(issue.message) }));
    return new TessikError(code, fromEnglish(message), told);
  }

  #route(event: EngineEvent & { bin?: Uint8Array }): void {
    if (event.ev === 'progress') this.#pending.get(event.id)?.onProgress?.(event);
    else if (event.ev === 'library') this.#library.tell(event.event);
    else if (event.ev === 'separate') this.#separate.tell(event.event);
    else if ('project' in event) {
      // The filter makes a new array, so a project that closes on this event can leave the set
      // during the loop.
      const concerned = [...this.#projects].filter(({ handle }) => handle === event.project);
      for (const project of concerned) project._event(event, event.bin);
    }
    this.#events.tell(event, event.bin);
  }

  #drop(reason: DropReason): void {
    const port = this.#port;
    // Cleared before `port.close()`, so that a close handler finds the port no longer current and
    // doesn't drop a second time.
    this.#port = null;
    clearInterval(this.#clockTimer);
    const error = disconnected(DROPPED[reason]());
    const pending = [...this.#pending.values()];
    this.#pending.clear();
    // The handlers of these rejections run after this method has ended. By then `_offline` has
    // called off the projects' loads, which therefore don't end as errors.
    for (const { reject } of pending) reject(error);
    if (port) {
      port.close();
      for (const project of [...this.#projects]) project._offline();
      this.clock.reset();
    }
    // Told last, so that listeners find requests, projects and clock already reset.
    if (port || reason !== 'restarting') this.#setState(reason);
  }

  #setState(state: ConnectionState): void {
    if (state === this.state) return;
    this.state = state;
    this.#states.tell(state);
  }
}

export interface ViewOptions {
  args?: Record<string, unknown>;
  round?: string;
  project?: string;
  /**
   * Sent as `prefs.voiceNotes`, and left out when undefined.
   */
  voiceNotes?: unknown;
  lean?: boolean;
}
