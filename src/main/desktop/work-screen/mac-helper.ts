// `lumivane-desktop serve`: its displays exist while it runs.
import { spawn } from 'node:child_process';
import { createInterface } from 'node:readline';
import type { WindowHits } from '@lumivane/ai/desktop';
import type { Rect } from '@lumivane/core/channels';
import { programCommand } from '../paths.ts';
import { createResident } from '../resident.ts';

export interface MacScreenOptions {
  /** Added to the application's own. */
  env?: Record<string, string>;
  idleMs?: number;
  log?(...values: unknown[]): void;
}

export interface ServeDisplay {
  id: number;
  bounds: Rect;
  main: boolean;
  virtual: boolean;
  /** The helper has made it. */
  ours: boolean;
  scale: number;
}

export class MacScreenError extends Error {
  readonly code: string;
  constructor(code: string, message: string) {
    super(message);
    this.code = code;
  }
}

type Event = 'displays-changed' | 'exit';

/**
 * Milliseconds to wait for an answer. A command that is not in this table gets TIMEOUT.
 */
const TIMEOUTS: Record<string, number> = { create: 20_000, destroy: 8000 };
const TIMEOUT = 5000;
const MOST_CRASHES = 2;
const LONGEST_LINE = 300;

const failed = (what: string) => new MacScreenError('CREATE_FAILED', `lumivane-desktop serve ${what}`);

/** Starts the helper when it is asked something. It ends by itself when idle, unless it holds a display. */
export function createMacScreen(helper: string, { env, idleMs = 20_000, log = () => {} }: MacScreenOptions = {}) {
  const subscribers = new Set<(event: Event) => void>();
  const tell = (event: Event) => subscribers.forEach((subscriber) => void subscriber(event));
  let crashes = 0;
  // Creates that were answered, less destroys that were answered. Above zero it marks the helper
  // as needed, which keeps it from ending when idle.
  let displays = 0;

  function launch() {
    // Counts unexpected exits only. After the second one every launch throws here, and with it
    // whatever was asked, until reset() is called.
    if (crashes >= MOST_CRASHES) throw failed('crashed twice');
    // The command may consist of several words: the first is the program, and the others go before
    // 'serve'.
    const [program, ...args] = [...programCommand(helper), 'serve'];
    const child = spawn(program!, args, { env: { ...process.env, ...env }, windowsHide: true });
    createInterface({ input: child.stderr }).on('line', (line) => {
      if (line.trim()) log('serve', line.slice(0, LONGEST_LINE));
    });
    return child;
  }

  const resident = createResident({
    launch,
    idleMs,
    isNeeded: () => displays > 0,
    force: [
      { afterMs: 3000, end: (child) => void child.kill() },
      { afterMs: 5000, end: (child) => void child.kill('SIGKILL') },
    ],
    errors: {
      // The defaults fill in for a refusal that names no code or message, or that brings no
      // details at all.
      refused: ({ code = 'CREATE_FAILED', message = 'lumivane-desktop serve failed' } = {}) =>
        new MacScreenError(code, message),
      // The failure's message comes first, then the exit code, then the signal: a helper that ends
      // with code 9 gives "exited (9)".
      exited: ({ code, signal, failure }) => failed(`exited (${failure?.message ?? code ?? signal})`),
      unready: () => failed('failed'),
    },
    onEvent: ({ event }) => event === 'displays-changed' && tell(event),
    onExit({ code, signal, failure }, isExpected) {
      // The displays went with the process, so the count falls to zero even when the exit was
      // expected. Otherwise the next helper would count as needed without holding anything.
      displays = 0;
      if (failure) log('serve-error', failure.message);
      // A stop that was asked for is neither counted as a crash nor told to the subscribers.
      if (isExpected) return;
      crashes += 1;
      log('serve-exit', code ?? signal);
      tell('exit');
    },
  });

  const ask = (cmd: string, args: object = {}) =>
    resident.ask(
      { cmd, ...args },
      TIMEOUTS[cmd] ?? TIMEOUT,
      () => new MacScreenError('TIMEOUT', `lumivane-desktop serve: ${cmd} did not answer`),
    );

  return {
    ping: () => ask('ping') as Promise<{ version: number; api: boolean }>,
    async create(display: { name: string; width: number; height: number; hidpi: boolean }) {
      const made = (await ask('create', display)) as { displayId: number; bounds: Rect; scale: number };
      // Counted after the answer, so that a create which fails does not keep the helper alive.
      displays += 1;
      return made;
    },
    async destroy(displayId: number): Promise<void> {
      await ask('destroy', { displayId });
      // When the destroy fails, the count stays and the helper is still needed; its exit sets the
      // count to zero.
      displays -= 1;
    },
    displays: () => ask('displays') as Promise<ServeDisplay[]>,
    windowAt: (x: number, y: number, skip?: string) =>
      ask('windowAt', { x, y, ...(skip && { skip }) }) as Promise<WindowHits>,
    // Answers with a function that ends the subscription. Subscribers live in a set, so the same
    // function given twice is called once.
    on(subscriber: (event: Event) => void): () => void {
      subscribers.add(subscriber);
      return () => void subscribers.delete(subscriber);
    },
    running: resident.running,
    stop: resident.stop,
    /** Lets it start again after two crashes. */
    reset(): void {
      crashes = 0;
    },
  };
}

export type MacScreen = ReturnType<typeof createMacScreen>;
