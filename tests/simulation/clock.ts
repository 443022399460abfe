/**
 * Keeps a time that moves only while `pass` runs. `createClock` holds one list of timers, sorted
 * by when they are due, for all programs together. `createLife` gives a program its own timer
 * functions and `Date` on top of that clock, and `end` takes its waiting timers off the list and
 * lets no new ones on.
 */
interface Timer {
  at: number;
  order: number;
  run(): void;
}

/**
 * Months count from 0, so this is 5 January 2026, 9:00 UTC. As it is fixed, each run sees the same
 * times.
 */
const START = Date.UTC(2026, 0, 5, 9);

/** Time that passes only when it is told to, the same for all programs of a simulation. */
export function createClock() {
  let now = START;
  let count = 0;
  const timers: Timer[] = [];

  function add(ms: number, run: () => void): Timer {
    // A delay that is missing, negative or not a number counts as 0.
    const timer = { at: now + Math.max(0, Number(ms) || 0), order: ++count, run };
    // Finds the first timer that is due later. Equal times count as earlier, so they run in the
    // order they were added: with timers at 5, 10 and 10, a new one for 10 goes to the end.
    let [low, high] = [0, timers.length];
    while (low < high) {
      const middle = (low + high) >> 1;
      if (timers[middle]!.at <= timer.at) low = middle + 1;
      else high = middle;
    }
    timers.splice(low, 0, timer);
    return timer;
  }

  function drop(timer: Timer): void {
    const index = timers.indexOf(timer);
    if (index >= 0) timers.splice(index, 1);
  }

  return {
    now: () => now,
    add,
    drop,
    /** Whatever follows at once from what has happened is done when it resolves. */
    async pass(ms: number): Promise<void> {
      const end = now + ms;
      // Promises still under way may add timers that belong in this span.
      await settled();
      // Looks at the list anew each round, so timers set meanwhile run too: in `pass(10)`, one due
      // at 4 that sets another for 3 ms has that run at 7.
      while (timers[0] && timers[0].at <= end) {
        const timer = timers.shift()!;
        now = Math.max(now, timer.at);
        timer.run();
        await settled();
      }
      now = end;
    },
  };
}

export type Clock = ReturnType<typeof createClock>;

const realImmediate = setImmediate;
/**
 * Node runs an immediate after the waiting promise callbacks, including those they add, so chains
 * of promises are worked off by then.
 */
const settled = () => new Promise<void>((resolve) => void realImmediate(resolve));

/** The timers of one program, none of which outlives it. */
export function createLife(clock: Clock) {
  const timers = new Set<Timer>();
  let isOver = false;

  function start(ms: number, work: () => void, repeats: boolean) {
    const begin = () => {
      const timer = clock.add(ms, () => {
        timers.delete(timer);
        // Set before the work runs, so that the work can clear its own interval. The handle stays
        // the same while its timer changes each round.
        if (repeats) handle.timer = begin();
        work();
      });
      timers.add(timer);
      return timer;
    };
    const handle = {
      timer: undefined as Timer | undefined,
      unref: () => handle,
      ref: () => handle,
      hasRef: () => true,
    };
    // After the end the caller still gets a handle, but nothing will run.
    if (!isOver) handle.timer = begin();
    return handle;
  }
  type Handle = ReturnType<typeof start>;

  function clear(handle?: Handle): void {
    if (!handle?.timer) return;
    timers.delete(handle.timer);
    clock.drop(handle.timer);
    handle.timer = undefined;
  }

  class SimulatedDate extends Date {
    constructor(...args: []) {
      // Without arguments it is the simulated now; with some it behaves as any `Date`.
      super(...(args.length > 0 ? args : ([clock.now()] as unknown as [])));
    }
    static override now = clock.now;
  }

  return {
    isOver: () => isOver,
    end(): void {
      isOver = true;
      for (const timer of timers) clock.drop(timer);
      timers.clear();
    },
    /** Later by so many milliseconds, unless the program has ended by then. */
    later: (ms: number, work: () => void) => start(ms, work, false),
    globals: {
      setTimeout: (work: (...args: unknown[]) => void, ms = 0, ...args: unknown[]) =>
        start(ms, () => work(...args), false),
      // At least 1 ms, since a repeat after 0 ms would keep `pass` at one moment forever.
      setInterval: (work: (...args: unknown[]) => void, ms = 0, ...args: unknown[]) =>
        start(Math.max(1, ms), () => work(...args), true),
      setImmediate: (work: (...args: unknown[]) => void, ...args: unknown[]) => start(0, () => work(...args), false),
      clearTimeout: clear,
      clearInterval: clear,
      clearImmediate: clear,
      Date: SimulatedDate,
      performance: { now: () => clock.now() - START, timeOrigin: START, mark() {}, measure() {} },
    },
  };
}

export type Life = ReturnType<typeof createLife>;

/** A console that `hear` alone can read. */
export function consoleOf(hear?: (text: string) => void) {
  const print = (...parts: unknown[]) =>
    hear?.(parts.map((part) => (part instanceof Error ? part.stack : String(part))).join(' '));
  return { log: print, info: print, warn: print, error: print, debug: print, assert() {} };
}
