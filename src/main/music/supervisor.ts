import { setTimeout as sleep } from 'node:timers/promises';
import type { MusicStatus } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import type { EngineInfo, HostOptions } from '@lumivane/core/music';
import type { AppWindow, PortEnding, startUtility, Utility, UtilityPort } from '@lumivane/runtime';
import type { FromHost, ToHost } from '@lumivane/tessik-client/host';

export interface EngineStatus {
  state: MusicStatus['state'];
  /** One more for every process. */
  gen: number;
  lastExit?: { message?: string };
  /** What the last process said of itself. */
  engine?: EngineInfo;
}

export interface SupervisorOptions {
  startUtility: typeof startUtility;
  hostEntry: string;
  serviceName: string;
  /** Asked at every start. */
  host(): HostOptions;
  env(): NodeJS.ProcessEnv;
  log(line: string): void;
  /** The engine has written a file. */
  saved(path: string): void;
  now?(): number;
  /** How often it is asked whether it still listens. */
  askMs?: number;
}

interface Host {
  utility: Utility;
  gen: number;
  /** It takes ports. */
  isReady: boolean;
  /** It was told to end, or does so by itself. */
  isLeaving: boolean;
  /** Resolves when it has begun to end. */
  leaving: Promise<void>;
}

/** Somebody who is to have a port, on every engine process anew. */
interface Link {
  open(host: Host): Promise<PortEnding>;
}

/** So many unexpected ends within so long, and the engine isn't started again until somebody asks for it. */
const MOST_ENDS = 3;
const ENDS_WITHIN_MS = 60_000;
const PAUSE_MS = 300;
const ASK_MS = 5000;
/** After so many questions without any word it is stuck. They are counted, since a computer that slept has a later clock. */
const MOST_UNANSWERED = 6;
/** So long a quit waits for an engine that says nothing. */
const SILENT_QUIT_MS = 10_000;

export const CHANNELS = { requestPort: 'tessik:request-port', port: 'tessik:port', state: 'tessik:state' } as const;

export type EngineSupervisor = ReturnType<typeof createEngineSupervisor>;

/** Starts the engine's process when somebody needs it, again when it dies, and gives everybody a port to it. */
export function createEngineSupervisor(options: SupervisorOptions) {
  const { hostEntry, serviceName, log, saved, now = Date.now, askMs = ASK_MS } = options;
  const listeners = new Set<(status: EngineStatus) => void>();
  const windows = new Map<AppWindow, Link>();
  const links = new Set<Link>();
  let status: EngineStatus = { state: 'stopped', gen: 0 };
  let host: Host | undefined;
  let starting: Promise<Host> | undefined;
  let ends: number[] = [];
  /** After `stop`, until somebody asks for the engine anew. */
  let isStopped = false;
  let resume = Promise.withResolvers<void>();
  const closings = new Map<number, (error?: string) => void>();
  let lastClosing = 0;

  function change(next: Partial<EngineStatus>): void {
    status = { ...status, ...next };
    for (const listener of [...listeners]) listener(status);
    for (const window of windows.keys()) if (!window.isDestroyed()) window.send(CHANNELS.state, status);
  }

  function hasEnded({ isLeaving }: Host, how: string, wasStuck: boolean): void {
    host = undefined;
    for (const done of closings.values()) done(how);
    closings.clear();
    if (isLeaving) {
      change({ state: 'stopped' });
      return;
    }
    log(how);
    ends = [...ends.filter((time) => time > now() - ENDS_WITHIN_MS), now()];
    const next = links.size > 0 ? 'restarting' : 'stopped';
    // Started anew, it would be given the same song and get stuck again.
    change({ state: ends.length < MOST_ENDS && !wasStuck ? next : 'failed', lastExit: { message: how } });
  }

  function launch(): Promise<Host> {
    const up = Promise.withResolvers<Host>();
    const gen = status.gen + 1;
    const leaving = Promise.withResolvers<void>();
    let message: string | undefined;
    let unanswered = 0;
    const isStuck = () => unanswered > MOST_UNANSWERED;

    const hear = (said: FromHost) => {
      unanswered = 0;
      if (said.t === 'ready') {
        started.isReady = true;
        change({ state: 'running', engine: said.engine });
        up.resolve(started);
      } else if (said.t === 'exiting') {
        started.isLeaving = true;
        leaving.resolve();
        change({ state: 'stopping' });
      } else if (said.t === 'fatal') message = said.error.message;
      else if (said.t === 'saved') saved(said.path);
      else if (said.t === 'closed') {
        closings.get(said.id)?.(said.error);
        closings.delete(said.id);
      }
    };
    const utility = options.startUtility(hostEntry, {
      name: serviceName,
      env: options.env(),
      hear: (said) => hear(said as FromHost),
      print: log,
    });
    const started: Host = { utility, gen, isReady: false, isLeaving: false, leaving: leaving.promise };
    host = started;
    change({ state: status.state === 'restarting' ? 'restarting' : 'starting', gen });
    utility.postMessage({ t: 'init', gen, options: options.host() } satisfies ToHost);
    const asking = setInterval(() => {
      if (!started.isReady) return;
      unanswered++;
      if (isStuck()) utility.kill('SIGKILL');
      else utility.postMessage({ t: 'ping' } satisfies ToHost);
    }, askMs).unref();
    utility.ended.then(({ code, signal }) => {
      clearInterval(asking);
      if (isStuck()) message = tx('音乐引擎卡住了，已经把它结束。它没答复的修改没有存下来');
      const how = message ?? tx('音乐引擎意外退出了（{code}）', { code: String(signal ?? code) });
      hasEnded(started, how, isStuck());
      up.reject(new Error(how));
    });
    return up.promise;
  }

  async function start(): Promise<Host> {
    await host?.utility.ended;
    for (;;) {
      if (status.state === 'failed') throw new Error(status.lastExit?.message);
      try {
        return await launch();
      } catch (error) {
        if (isStopped) throw error;
      }
    }
  }

  /** The process, once it takes ports. Rejects when it has failed too often. */
  function running(): Promise<Host> {
    if (host?.isReady && !host.isLeaving) return Promise.resolve(host);
    starting ??= start().finally(() => {
      starting = undefined;
    });
    return starting;
  }

  /** Lets those go on who wait for the engine since it was stopped or has failed. */
  function goOn(): void {
    isStopped = false;
    resume.resolve();
    resume = Promise.withResolvers();
  }

  async function serve(link: Link): Promise<void> {
    links.add(link);
    while (links.has(link)) {
      const again = resume.promise;
      const current = isStopped ? undefined : await running().catch(() => undefined);
      if (!links.has(link)) return;
      if (!current) {
        await again;
        continue;
      }
      const ending = await link.open(current);
      const isAlive = current === host && !current.isLeaving;
      // Whoever hears that the engine has died may close the port before its line is seen to be broken.
      if (ending === 'gone' || (ending === 'closed' && isAlive)) links.delete(link);
      else if (isAlive) await sleep(PAUSE_MS);
    }
  }

  return {
    status: () => status,
    onStatus(listener: (status: EngineStatus) => void): () => void {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },

    /** Starts it also after it has failed. */
    async start(): Promise<void> {
      if (status.state === 'failed') {
        ends = [];
        change({ state: 'stopped' });
      }
      goOn();
      await running();
    },

    /**
     * Lets it save and end; resolves when it has gone, or has worked on that for so long. One that doesn't even begin is
     * killed: nobody else would end it.
     */
    async stop(patience?: number): Promise<void> {
      isStopped = true;
      if (!host) return;
      const { utility, leaving } = host;
      host.isLeaving = true;
      utility.postMessage({ t: 'shutdown' } satisfies ToHost);
      const silent = setTimeout(() => utility.kill('SIGKILL'), SILENT_QUIT_MS);
      const begun = leaving.then(() => clearTimeout(silent));
      const ended = utility.ended.then(() => clearTimeout(silent));
      const late = patience === undefined ? ended : begun.then(() => sleep(patience, undefined, { ref: false }));
      await Promise.race([ended, late]);
    },

    /** Calls back with a port to the engine, and with another one whenever that is lost, until the result is called. */
    connect(receive: (port: UtilityPort, gen: number) => void, clientId: string): () => void {
      let last: UtilityPort | undefined;
      const link: Link = {
        open: ({ utility, gen }) =>
          new Promise((resolve) => {
            last = utility.openPort({ t: 'port', clientId, trusted: true } satisfies ToHost);
            last.on('close', () => resolve('lost'));
            receive(last, gen);
          }),
      };
      goOn();
      void serve(link);
      return () => {
        links.delete(link);
        last?.close();
      };
    },

    /** Gives a window's page a port to the engine, and another one whenever that is lost. */
    sendPort(window: AppWindow): void {
      const former = windows.get(window);
      if (former) links.delete(former);
      const link: Link = {
        open: ({ utility, gen }) =>
          window.sendPortTo(utility, CHANNELS.port, [{ gen }], {
            t: 'port',
            clientId: `window ${window.id}`,
            trusted: false,
          } satisfies ToHost),
      };
      windows.set(window, link);
      if (status.state === 'failed') window.send(CHANNELS.state, status);
      goOn();
      void serve(link).then(() => {
        if (windows.get(window) === link) windows.delete(window);
      });
    },

    /** Whether the window has a port, or gets one as soon as it can. */
    serves: (window: AppWindow): boolean => windows.has(window),

    /** Has a project saved and closed for everybody, unless no engine runs. */
    async closeProject(path: string): Promise<void> {
      if (!host) return;
      const id = ++lastClosing;
      const { promise, resolve } = Promise.withResolvers<string | undefined>();
      closings.set(id, resolve);
      host.utility.postMessage({ t: 'close', id, path } satisfies ToHost);
      const error = await promise;
      if (error) throw new Error(error);
    },
  };
}
