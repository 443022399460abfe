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
/** What `missedPings` starts from: on a busy computer it takes long until a frame's process can answer at all. */
export const PINGS_BEFORE_START = -22;
/** A frame that starts before the browser has ended the stuck process would join it. */
const RECOVERY_MS = 2000;

const watched = new Set<WatchedFrame>();
let timer: ReturnType<typeof setInterval> | undefined;
let recoveredAt = 0;

function pingAll(): void {
  if (document.hidden) return;
  const frames = [...watched];
  const silent = frames.filter(({ missedPings }) => missedPings >= MOST_MISSED_PINGS);
  // A browser short of memory has frames share a process: when none answers, it is stuck, and ends only with the last.
  const stuck = silent.length > 0 && frames.every(({ missedPings }) => missedPings !== 0);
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

/** About what the browser spends on delivering a message. */
const DELIVERY_MS = 0.2;
const MOST_MS_PER_SECOND = 400;
/** One long message may be a pause of the whole computer. */
const LONGEST_COUNTED_MS = 50;

/** Is told how long each message of a frame took, and answers whether they take too much of the chat's time. */
export function createLoadMeter(): (took: number) => boolean {
  let since = 0;
  let spent = 0;
  return (took) => {
    const now = performance.now();
    if (now - since > 1000) [since, spent] = [now, 0];
    spent += DELIVERY_MS + Math.min(took, LONGEST_COUNTED_MS);
    return spent > MOST_MS_PER_SECOND;
  };
}

/** Milliseconds until new frames may start. */
export const recoveryDelay = (): number => Math.max(0, recoveredAt - performance.now());
