export interface RunningFrame {
  /** It is near the viewport now. */
  visible: boolean;
  /** When it last was. */
  seen: number;
  evict: () => void;
}

/** Keeps the number of running frames at a cap, as far as that takes none from the reader's view. */
export class WidgetRunLimiter {
  readonly #running = new Set<RunningFrame>();
  readonly #cap: () => number;

  constructor(cap: () => number) {
    this.#cap = cap;
  }

  get size(): number {
    return this.#running.size;
  }

  claim(entry: RunningFrame): void {
    this.#running.add(entry);
    const unseen = [...this.#running].filter((other) => other !== entry && !other.visible);
    const surplus = Math.max(0, this.size - this.#cap());
    for (const other of unseen.sort((a, b) => a.seen - b.seen).slice(0, surplus)) {
      this.#running.delete(other);
      other.evict();
    }
  }

  release(entry: RunningFrame): void {
    this.#running.delete(entry);
  }
}

export interface WatchedFrame {
  /** The frame sets this to zero whenever it answers. */
  missedPings: number;
  ping: () => void;
  stop: () => void;
}

const PING_MS = 1000;
/** Well over the two seconds that the loop guard allows. Counted, not timed, since the computer may sleep. */
const MOST_MISSED_PINGS = 8;
/** A frame that starts before the browser has ended the stuck process would join it. */
const RECOVERY_MS = 2000;

const watched = new Set<WatchedFrame>();
let timer: ReturnType<typeof setInterval> | undefined;
let recoveredAt = 0;

function pingAll(): void {
  if (document.hidden) return;
  const frames = [...watched];
  const silent = frames.filter(({ missedPings }) => missedPings >= MOST_MISSED_PINGS);
  // All frames share one process: when none answers, it is stuck, and ends only with the last of them.
  const stuck = silent.length > 0 && frames.every(({ missedPings }) => missedPings > 0);
  if (stuck) recoveredAt = performance.now() + RECOVERY_MS;
  for (const frame of frames) {
    if (stuck || silent.includes(frame)) frame.stop();
    else {
      frame.missedPings++;
      frame.ping();
    }
  }
}

/** Stops the frame when it no longer answers. Gives the function that ends the watch. */
export function watchFrame(frame: WatchedFrame): () => void {
  watched.add(frame);
  timer ??= setInterval(pingAll, PING_MS);
  return () => {
    watched.delete(frame);
    if (watched.size > 0) return;
    clearInterval(timer);
    timer = undefined;
  };
}

/** Milliseconds until new frames may start. */
export const recoveryDelay = (): number => Math.max(0, recoveredAt - performance.now());
