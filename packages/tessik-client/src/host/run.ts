/*
 * Runs the engine host in its process and ties it to the main process by messages. `init` loads
 * the engine and makes the host; ports that come before that wait in `early`. An ordinary stop
 * goes through the host's shutdown, a fault through `fail`, which saves first, and both end in
 * `exit`. If the main process goes away, the same stop runs under a time limit.
 */
import type { EngineEvent, EngineInfo, ErrorRecord, HostOptions } from '@lumivane/core/music';
import { createEngineHost, type EngineHost, type EngineHostOptions, type HostedEngine } from './engine-host.ts';

/** From the main process. A `port` comes with its message. */
export type ToHost =
  | { t: 'init'; gen: number; options: HostOptions }
  | { t: 'port'; clientId: string; trusted: boolean }
  | { t: 'close'; id: number; path: string }
  /** Asks whether it still listens. */
  | { t: 'ping' }
  | { t: 'shutdown' };

/** To the main process. */
export type FromHost =
  | { t: 'ready'; gen: number; engine: EngineInfo; loadMs: number; initMs: number }
  | { t: 'pong' }
  | { t: 'exiting'; reason: string }
  | { t: 'refused'; clientId: string }
  | { t: 'saved'; path: string }
  /** The answer to `close`. */
  | { t: 'closed'; id: number; error?: string }
  | { t: 'fatal'; error: ErrorRecord };

export interface HostParent {
  postMessage(message: FromHost): void;
  hear(listener: (message: ToHost, port?: object) => void): void;
  /** The main process has ended. */
  gone: Promise<void>;
}

export interface HostProgram {
  parent: HostParent;
  load(options: HostOptions): Promise<(emit: (event: EngineEvent, bin?: Uint8Array) => void) => HostedEngine>;
  openingOf: EngineHostOptions['openingOf'];
}

/**
 * A killed process delivers nothing more, so the last message and log line get this long to leave.
 */
const LAST_WORDS_MS = 20;
/** What a host without its main process has left for saving. */
const ORPHAN_LIMIT_MS = 12_000;
const FATAL = 70;

const log = (line: string) => void process.stderr.write(`[tessik-host] ${line}\n`);

/** The program of the engine's process. */
export function runHost({ parent, load, openingOf }: HostProgram): void {
  let host: EngineHost | undefined;
  let hasBegun = false;
  let hasFailed = false;
  const early: { port: object; clientId: string; trusted: boolean }[] = [];

  // `code` counts only while there is no host, as after a failed load. A killed process has no
  // exit code.
  function exit(code: number): void {
    // An ordinary exit waits for the sound device's thread, which never ends once the sound server has crashed.
    if (host) process.kill(process.pid, 'SIGKILL');
    else process.exit(code);
  }
  const exitSoon = (code: number) => setTimeout(() => exit(code), LAST_WORDS_MS);

  async function fail(code: string, error: unknown): Promise<void> {
    const { message, stack } = error instanceof Error ? error : { message: String(error), stack: undefined };
    log(stack ?? message);
    // Later faults, also those during the save, are logged but neither reported nor saved for
    // again.
    if (hasFailed) return;
    hasFailed = true;
    parent.postMessage({ t: 'fatal', error: { code, message, issues: [] } });
    // Whatever broke, the songs are whole: an edit is done or it isn't.
    await host?.save().catch(() => {});
    exitSoon(FATAL);
  }
  for (const fault of ['uncaughtException', 'unhandledRejection'] as const)
    process.on(fault, (error) => fail('host.uncaught', error));

  function attach(port: object, clientId: string, trusted: boolean): void {
    if (!host?.addPort(port, clientId, trusted)) parent.postMessage({ t: 'refused', clientId });
  }

  async function init(gen: number, options: HostOptions): Promise<void> {
    const began = performance.now();
    const makeEngine = await load(options);
    const loadMs = performance.now() - began;
    host = createEngineHost({
      makeEngine,
      options,
      gen,
      openingOf,
      log,
      onStopping: (reason) => parent.postMessage({ t: 'exiting', reason }),
      onExit: () => exitSoon(0),
    });
    // `host` is set by now, so ports that come later are attached directly. `splice` empties the
    // list while handing it over.
    for (const { port, clientId, trusted } of early.splice(0)) attach(port, clientId, trusted);
    // Both times count from the same start: 300 ms of loading and 50 ms of making the host give a
    // `loadMs` of 300 and an `initMs` of 350.
    parent.postMessage({ t: 'ready', gen, engine: host.info, loadMs, initMs: performance.now() - began });
  }

  function stop(): void {
    // The process ends later, through `onExit`. Without a host no song can be open, so it ends at
    // once.
    if (host) void host.shutdown();
    else exit(0);
  }

  parent.hear((message, port) => {
    // `hasBegun` is set before the loading starts, so a second `init` is ignored even while the
    // first is under way.
    if (message.t === 'init' && !hasBegun) {
      hasBegun = true;
      init(message.gen, message.options).catch((error) =>
        fail(typeof error?.code === 'string' ? error.code : 'engine.load_failed', error),
      );
    } else if (message.t === 'port' && port) {
      const { clientId, trusted } = message;
      if (host) attach(port, clientId, trusted);
      else early.push({ port, clientId, trusted });
    } else if (message.t === 'close') {
      const { id, path } = message;
      // Before there is a host this resolves at once, and the path is reported as closed.
      Promise.resolve(host?.closeProject(path)).then(
        () => parent.postMessage({ t: 'closed', id }),
        (error) => parent.postMessage({ t: 'closed', id, error: error.message }),
      );
    } else if (message.t === 'ping') parent.postMessage({ t: 'pong' });
    else if (message.t === 'shutdown') stop();
  });
  process.on('SIGTERM', stop);
  parent.gone.then(() => {
    // Cuts off a shutdown that takes too long. Without `unref` the timer itself would keep the
    // process alive.
    setTimeout(() => exit(1), ORPHAN_LIMIT_MS).unref();
    stop();
  });
}
