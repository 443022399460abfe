/*
 * Runs one engine for several client ports: it greets them, passes their requests on, returns the
 * answers and spreads the engine's events. A message enters at `receive`, which wants a hello
 * first; `dispatch` answers some methods itself and gives the rest to the engine. The handle of
 * such a request is kept in the client's `pending` and in the shared `owners`, so that
 * cancellations and answers find their way. `held` knows the open projects and their holders. Once
 * no port is left, an idle timer leads to `shutdown`, which runs its steps a single time.
 */
import { realpath } from 'node:fs/promises';
import {
  ENGINE_ERRORS,
  type EngineEvent,
  type EngineInfo,
  type HostOptions,
  type LibraryReply,
  type LibraryVerbs,
  REFUSALS,
  type Reply,
  TessikError,
} from '@lumivane/core/music';
import { type PortMessage, PROTOCOL_VERSION, wrapPort } from '../wire/index.ts';
import { type ClientPort, createClientPort } from './client-port.ts';
import { createRouter } from './events.ts';
import { createHolding } from './holding.ts';
import { isWithinRoot, normaliseHostPath, PATH_PARAMS } from './paths.ts';

/** The engine, as the host drives it; `packages/tessik-engine` and a native module are such. */
export interface HostedEngine {
  info: EngineInfo;
  clockMs(): number;
  /** Answers once, never before it has returned. The number cancels. */
  request(method: string, params: object, reply: (answer: Reply) => void): number;
  cancel(handle: number): void;
  shutdown(done: () => void): void;
}

export interface EngineHostOptions {
  makeEngine(emit: (event: EngineEvent, bin?: Uint8Array) => void): HostedEngine;
  options: HostOptions;
  gen: number;
  /** Where the engine may keep a project's cache, and which folders hold its sounds: never what a client says. */
  openingOf(path: string): { cacheDir: string; assetRoots: string[] };
  log(line: string): void;
  onStopping(reason: string): void;
  onExit(): void;
}

type Params = Record<string, unknown>;

const DEFAULT_IDLE_MS = 60_000;
/** On a busy machine the page for which the process was started may take long to reach it. */
const FIRST_CLIENT_MS = 30_000;
/**
 * The two limits bound `shutdown`: 3000 ms for saving, 8000 ms for the engine and 20 ms for the
 * last message make about 11 seconds at worst.
 */
const SAVE_LIMIT_MS = 3000;
const ENGINE_LIMIT_MS = 8000;
const CLOSING_MS = 50;
const LAST_WORDS_MS = 20;

const sleep = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms));
/**
 * '/songs/a.json' gives '/songs'. For '/a.json' the slice is empty, and the root stands in.
 */
const folderOf = (path: string) => path.slice(0, path.lastIndexOf('/')) || '/';
/**
 * Links are resolved, so two paths to one file count as the same. A path that can't be resolved,
 * as when the file is gone, is compared as written.
 */
const sameFile = async (one: string, other: string) => {
  const places = await Promise.all([one, other].map((path) => realpath(path).catch(() => path)));
  return places[0] === places[1];
};

/** Joins the engine to its clients: who may ask for what, who holds which project, and who hears of what happens. */
export function createEngineHost({ makeEngine, options, gen, openingOf, log, onStopping, onExit }: EngineHostOptions) {
  const clients = new Set<ClientPort>();
  /** Whose request the engine's handle is. */
  const owners = new Map<number, [ClientPort, number]>();
  let stopping = false;
  let idle: NodeJS.Timeout | undefined;
  // The least wait before an idle exit, until the first port joins and sets it to 0. With an
  // `idleExitMs` of 5000 the host waits 30000 ms at first and 5000 ms later on; an `idleExitMs` of
  // 0 means the default of 60000.
  let shortestIdle = FIRST_CLIENT_MS;

  const router = createRouter(clients, (handle) => owners.get(handle));
  // `held` is a constant made further down, so the engine must not report a closed project while
  // `makeEngine` is still running.
  const engine = makeEngine((event, bin) => {
    router.tell(event, bin);
    if (event.ev === 'project' && event.state === 'closed') held.forget(event.project);
  });

  const text = (zh: string, en: string) => (options.lang === 'en' ? en : zh);
  const refuse = (code: string, zh: string, en: string) => new TessikError(code, text(zh, en));

  /** A request of the host's own. */
  const ask = (method: string, params: object) =>
    new Promise<unknown>((resolve, reject) => {
      // The handle goes into no map, so `owners` has no client for these requests and a departing
      // client doesn't cancel them.
      engine.request(method, params, (answer) => {
        if (answer.ok) resolve(answer.result);
        else reject(TessikError.from(answer.error));
      });
    });

  /** Instruments go on arriving when nobody looks. */
  async function isDownloading(): Promise<boolean> {
    // A failed query counts as no download, so it can't keep the host alive.
    const reply = (await ask('library.jobs', { args: {} }).catch(() => undefined)) as
      | LibraryReply<LibraryVerbs['jobs'][1]>
      | undefined;
    return (
      !!reply?.ok && reply.result.jobs.some(({ state }) => ['queued', 'downloading', 'installing'].includes(state))
    );
  }

  const held = createHolding({ clients, ask, isStopping: () => stopping, forgotten: router.forget, log });

  function watchIdle(): void {
    // The old timer goes before the test, so a port that has just joined stops a countdown under
    // way.
    clearTimeout(idle);
    if (clients.size > 0 || stopping) return;
    idle = setTimeout(
      async () => {
        // A failed save or a running download starts the wait anew. Both checks take time in which
        // a client may join, so the number of clients is looked at once more, last of all.
        const saves = await Promise.allSettled(held.all().map(({ project }) => ask('project.save', { project })));
        // It would be lost with the process.
        if (saves.some(({ status }) => status === 'rejected') || (await isDownloading())) watchIdle();
        else if (clients.size === 0) void shutdown('idle');
      },
      Math.max(shortestIdle, options.idleExitMs || DEFAULT_IDLE_MS),
    );
  }

  function pathParam(client: ClientPort, method: string, params: Params): Params {
    const name = PATH_PARAMS[method];
    if (!name) return params;
    const path = normaliseHostPath(params[name]);
    if (path === '') throw refuse(REFUSALS.pathRefused, '路径不是绝对路径', 'The path is not absolute');
    // The comparison below ignores case: 'Song.TESSIK.JSON' passes.
    const ending = method === 'project.importUstx' ? '.ustx' : '.tessik.json';
    if (method.startsWith('project.') && !path.toLowerCase().endsWith(ending))
      throw refuse(REFUSALS.pathRefused, `文件名要以 ${ending} 结尾`, `The file's name must end in ${ending}`);
    // For a project at '/songs/a/x.tessik.json' the folder is '/songs/a'. A client whose `trusted`
    // is false may then export to '/songs/a/mix.wav' but not to '/songs/b/mix.wav'.
    const folder = folderOf(normaliseHostPath(held.pathOf(String(params.project))));
    if (!client.trusted && !method.startsWith('project.') && !isWithinRoot(path, folder))
      throw refuse(REFUSALS.pathRefused, '只能导出到工程文件夹里', "Exports go into the project's folder only");
    const isOpening = method === 'project.open' || method === 'project.create';
    // `openingOf` is spread last, so its `cacheDir` and `assetRoots` replace whatever the client
    // sent under those names.
    return { ...params, [name]: path, ...(isOpening && openingOf(path)) };
  }

  function subscribe(client: ClientPort, { project, topics }: Params, wanted: boolean): void {
    const known = client.topics.get(String(project)) ?? new Set();
    client.topics.set(String(project), known);
    for (const topic of Array.isArray(topics) ? topics : []) {
      if (wanted) known.add(topic);
      else known.delete(topic);
    }
    // What asks now, such as a mixer that has just opened, doesn't know the strips yet.
    if (Array.isArray(topics) && topics.includes('meters')) client.metersLayout.delete(String(project));
  }

  const answer = (client: ClientPort, id: number, reply: Reply) => {
    // The engine also answers requests whose client has gone, and those answers end here.
    if (!clients.has(client)) return;
    if (!reply.ok) client.port.post({ t: 'res', id, ok: false, error: reply.error });
    else client.port.post({ t: 'res', id, ok: true, result: reply.result, ...(reply.bin && { bin: reply.bin }) });
  };

  /** The answer at once, or nothing when it comes from the engine. */
  function dispatch(client: ClientPort, id: number, method: string, given: Params): object | undefined {
    if (method === 'host.ping') return { clockMs: engine.clockMs() };
    if (method === 'debug.crash' && options.allowCrash) process.kill(process.pid, 'SIGKILL');
    const { project } = given;
    // The client must hold the project itself; that another client has it open is not enough.
    // Requests that name no project pass.
    if (project !== undefined && !client.projects.has(String(project)))
      throw refuse(ENGINE_ERRORS.notOpen, '这个工程没有打开', 'This project is not open');
    if (method === 'host.subscribe' || method === 'host.unsubscribe') {
      subscribe(client, given, method === 'host.subscribe');
      return {};
    }
    if (method === 'project.close') {
      // With two holders, the first to close gets `{}` at once and the project stays open for the
      // other. The second is answered when `closeUnheld` settles, and `undefined` tells `receive`
      // to post nothing yet.
      held.letGo(client, String(project));
      if (held.isHeld(String(project))) return {};
      held.closeUnheld(String(project)).then(
        () => answer(client, id, { ok: true, result: {} }),
        ({ code, message }) => answer(client, id, { ok: false, error: { code, message } }),
      );
      return undefined;
    }
    if (method === 'library.subscribe') client.feeds.add('library');
    if (method === 'separate.subscribe') client.feeds.add('separate');
    const params = pathParam(client, method, given);
    const isOpening = method === 'project.open' || method === 'project.create';
    // Comes after `pathParam`, so a refused path never counts as an opening. `opened` is told of
    // failures too, since `save` and `closeProject` wait for openings to be done.
    if (isOpening) held.beginOpening();
    // The callback reads `handle`, which has no value until `request` returns; an engine that
    // answered sooner would break this.
    const handle = engine.request(method, params, (reply) => {
      owners.delete(handle);
      client.pending.delete(id);
      if (isOpening) held.opened(client, reply);
      answer(client, id, reply);
    });
    // Ids are the client's own and two clients may use the same one, so `pending` belongs to a
    // client, while `owners` leads from the engine's handle back to client and id.
    client.pending.set(id, handle);
    owners.set(handle, [client, id]);
    return undefined;
  }

  function receive(client: ClientPort, message: PortMessage): void {
    if (typeof message !== 'object' || message === null) return;
    if (message.t === 'hello') {
      const { protocol, clientId } = message;
      if (protocol !== PROTOCOL_VERSION) {
        const text = `协议版本对不上：客户端 ${protocol}，引擎 ${PROTOCOL_VERSION}`;
        client.port.post({ t: 'reject', error: { code: ENGINE_ERRORS.protocol, message: text } });
        // The client leaves the set at once, but its port stays open for another 50 ms so that the
        // rejection can still get out.
        drop(client);
        setTimeout(() => client.port.close(), CLOSING_MS);
        return;
      }
      client.ready = true;
      if (typeof clientId === 'string' && clientId !== '') client.id = clientId;
      const clockMs = engine.clockMs();
      client.port.post({ t: 'welcome', protocol, gen, engine: { ...engine.info, clockMs }, clockMs });
    } else if (message.t === 'req') {
      const { id, method, params } = message;
      try {
        if (!client.ready) throw new TessikError(ENGINE_ERRORS.protocol, '先发 hello');
        // The copy turns missing parameters into an empty object, which `dispatch` can take apart.
        const result = dispatch(client, id, String(method), { ...params });
        if (result) answer(client, id, { ok: true, result });
      } catch (error) {
        const { code = 'engine.failed', message: text, issues = [] } = error as TessikError;
        answer(client, id, { ok: false, error: { code, message: text, issues } });
      }
    } else if (message.t === 'cancel' && client.ready) {
      // An id that is unknown or already answered is ignored. The entry stays after a
      // cancellation, because the engine's one answer removes it.
      const handle = client.pending.get(message.id);
      if (handle !== undefined) engine.cancel(handle);
    }
  }

  function drop(client: ClientPort): void {
    // A port turned away for its protocol is dropped here and may be again when it closes; only
    // the first time counts.
    if (!clients.delete(client)) return;
    for (const handle of client.pending.values()) engine.cancel(handle);
    for (const project of client.projects) held.expectHolder(project);
    log(
      text(
        `端口 ${client.id} 断开，还剩 ${clients.size} 个`,
        `Port ${client.id} has closed, and ${clients.size} remain open`,
      ),
    );
    watchIdle();
  }

  /** Saves what is open, as far as that goes in a moment. */
  async function save(): Promise<void> {
    // Waiting for openings first brings projects that are just being opened into the list. The
    // race only ends the waiting: saves still under way are not stopped.
    const saveAll = async () => {
      await held.openingsDone();
      await Promise.allSettled(held.all().map(({ project }) => ask('project.save', { project })));
    };
    await Promise.race([saveAll(), sleep(SAVE_LIMIT_MS)]);
  }

  async function shutdown(reason = 'shutdown'): Promise<void> {
    if (stopping) return;
    // Set before the first `await`, so a second call returns at once, and from here on no port is
    // accepted and no idle timer starts.
    stopping = true;
    clearTimeout(idle);
    onStopping(reason);
    router.tell({ ev: 'engine', state: 'stopping' });
    await save();
    held.keepAll();
    // An engine that throws counts as ended, so the remaining steps still run and `onExit` is
    // reached.
    const ended = new Promise<void>((done) => {
      try {
        engine.shutdown(done);
      } catch (error) {
        log(text('关引擎出错：', 'The engine could not be shut down: ') + error);
        done();
      }
    });
    await Promise.race([ended, sleep(ENGINE_LIMIT_MS)]);
    router.tell({ ev: 'engine', state: 'stopped' });
    await sleep(LAST_WORDS_MS);
    // The set is emptied before the ports close, so `drop` finds nobody and neither logs nor
    // cancels anything.
    const ports = [...clients];
    clients.clear();
    for (const { port } of ports) port.close();
    held.clear();
    onExit();
  }

  watchIdle();
  return {
    info: engine.info,
    save,
    shutdown,

    /** False when the host is about to end; the port is closed then. */
    addPort(given: object, clientId = '', trusted = false): boolean {
      const port = wrapPort(given);
      if (stopping) {
        port.close();
        return false;
      }
      const client = createClientPort(port, clientId, trusted);
      // The client must be in the set before the handlers are attached, as `drop` and `answer`
      // ignore a client that isn't there.
      clients.add(client);
      shortestIdle = 0;
      watchIdle();
      port.onClose(() => drop(client));
      port.onMessage((message) => receive(client, message));
      return true;
    },

    /** Saves and closes a project for everybody, before its file is taken away. */
    async closeProject(path: string): Promise<void> {
      // A project still being opened would be missing from `held.all()`. A close that fails
      // rejects the whole call, so the caller learns that the file may still be in use.
      await held.openingsDone();
      for (const { project, path: own } of held.all()) {
        if (await sameFile(own, path)) await ask('project.close', { project });
      }
    },
  };
}

export type EngineHost = ReturnType<typeof createEngineHost>;
