import type { ChildProcessWithoutNullStreams } from 'node:child_process';
import { createInterface } from 'node:readline';

type Child = ChildProcessWithoutNullStreams;

export interface ResidentExit {
  code: number | null;
  signal: NodeJS.Signals | null;
  /** The beginning of its standard error. */
  said: string;
  /** Why it never started. */
  failure?: Error;
}

export interface ResidentOptions {
  /** Spawns it with three pipes. What it throws, the request fails with. */
  launch(): Child;
  /** How long it may take to say `{"ready":true}`. Requests wait for that; without this they are written at once. */
  startMs?: number;
  /** It is stopped so long after the last answer, unless `isNeeded` says otherwise. */
  idleMs: number;
  isNeeded?(): boolean;
  /** A process that lets a request wait too long is ended, and all that wait on it fail the same. */
  endsWhenLate?: boolean;
  /** What is done to a process that lives on after its input was closed, and when. Only the last is done to a hung one. */
  force: { afterMs: number; end(child: Child): void }[];
  errors: {
    /** Its own answer. */
    refused(error: { code?: string; message?: string } | undefined): Error;
    exited(exit: ResidentExit): Error;
    unready(): Error;
  };
  /** Lines that answer nothing. */
  onEvent?(message: Record<string, unknown>): void;
  /** `isExpected` after `stop` and after it was ended for being late. */
  onExit?(exit: ResidentExit, isExpected: boolean): void;
}

export interface Resident {
  /** Starts the process when none runs. `late` makes the error after `timeoutMs` without an answer. */
  ask(fields: object, timeoutMs: number, late: () => Error): Promise<unknown>;
  running(): boolean;
  /** Closes its input and resolves when it has ended. A later request starts another. */
  stop(): Promise<void>;
}

interface Talk {
  child: Child;
  isReady: PromiseWithResolvers<void>;
  ended: PromiseWithResolvers<void>;
  waiting: Map<number, { resolve(data: unknown): void; reject(error: Error): void }>;
  isStopped: boolean;
}

const MOST_SAID = 8000;

function parse(line: string): Record<string, unknown> | undefined {
  try {
    const message: unknown = JSON.parse(line.replace(/^\uFEFF/, ''));
    return typeof message === 'object' && message !== null ? (message as Record<string, unknown>) : undefined;
  } catch {
    return undefined;
  }
}

/** A process that stays and speaks JSON lines: requests with an `id`, answers with the same one and `ok`. */
export function createResident(options: ResidentOptions): Resident {
  const { launch, startMs, idleMs, isNeeded = () => false, endsWhenLate, force, errors, onEvent, onExit } = options;
  let current: Talk | undefined;
  let requests = 0;
  let idle: NodeJS.Timeout | undefined;

  function stopWhenIdle(): void {
    clearTimeout(idle);
    idle = setTimeout(() => current?.waiting.size === 0 && !isNeeded() && void stop(), idleMs).unref();
  }

  const detach = (talk: Talk): void => {
    talk.isStopped = true;
    if (current === talk) current = undefined;
  };

  function failAll({ waiting, isReady }: Talk, error: Error): void {
    isReady.reject(error);
    for (const { reject } of waiting.values()) reject(error);
    waiting.clear();
  }

  /** Ends a process that answers no more. */
  function drop(talk: Talk, error: Error): void {
    detach(talk);
    failAll(talk, error);
    const { exitCode, signalCode } = talk.child;
    // Its number may belong to another process by now.
    if (exitCode === null && signalCode === null) force.at(-1)?.end(talk.child);
  }

  function receive(talk: Talk, line: string): void {
    const message = parse(line);
    const outcome = talk.waiting.get(Number(message?.id));
    if (message?.ready === true) talk.isReady.resolve();
    else if (outcome && message?.ok === true) outcome.resolve(message.data);
    else if (outcome) outcome.reject(errors.refused(Object(message?.error)));
    else if (message) onEvent?.(message);
  }

  function start(): Talk {
    const child = launch();
    const talk: Talk = {
      child,
      isReady: Promise.withResolvers(),
      ended: Promise.withResolvers(),
      waiting: new Map(),
      isStopped: false,
    };
    current = talk;
    let said = '';
    let hasEnded = false;
    const unready = startMs === undefined ? undefined : setTimeout(() => drop(talk, errors.unready()), startMs).unref();
    if (startMs === undefined) talk.isReady.resolve();
    talk.isReady.promise.then(
      () => clearTimeout(unready),
      () => clearTimeout(unready),
    );

    function end(exit: ResidentExit): void {
      if (hasEnded) return;
      hasEnded = true;
      const isExpected = talk.isStopped;
      detach(talk);
      failAll(talk, errors.exited(exit));
      onExit?.(exit, isExpected);
      talk.ended.resolve();
    }
    child.stdin.on('error', () => {});
    child.stderr.setEncoding('utf8').on('data', (text: string) => {
      if (said.length < MOST_SAID) said += text;
    });
    child.on('error', (failure) => {
      // Nothing closes that has never started.
      if (!child.pid) end({ code: null, signal: null, said, failure });
    });
    child.on('close', (code, signal) => end({ code, signal, said }));
    createInterface({ input: child.stdout }).on('line', (line) => receive(talk, line));
    return talk;
  }

  async function ask(fields: object, timeoutMs: number, late: () => Error): Promise<unknown> {
    clearTimeout(idle);
    const talk = current ?? start();
    await talk.isReady.promise;
    if (talk.isStopped) throw errors.exited({ code: talk.child.exitCode, signal: talk.child.signalCode, said: '' });
    requests += 1;
    const id = requests;
    const { promise, resolve, reject } = Promise.withResolvers<unknown>();
    talk.waiting.set(id, { resolve, reject });
    const timer = setTimeout(() => (endsWhenLate ? drop(talk, late()) : reject(late())), timeoutMs).unref();
    talk.child.stdin.write(`${JSON.stringify({ id, ...fields })}\n`);
    try {
      return await promise;
    } finally {
      clearTimeout(timer);
      talk.waiting.delete(id);
      if (current === talk && talk.waiting.size === 0) stopWhenIdle();
    }
  }

  async function stop(): Promise<void> {
    clearTimeout(idle);
    const talk = current;
    if (!talk) return;
    detach(talk);
    talk.child.stdin.end();
    const timers = force.map(({ afterMs, end }) => setTimeout(() => end(talk.child), afterMs).unref());
    await talk.ended.promise;
    timers.forEach(clearTimeout);
  }

  return { ask, stop, running: () => current !== undefined };
}
