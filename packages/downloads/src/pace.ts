export interface Pace {
  done: number;
  /** Bytes per second, smoothed. */
  speed: number;
}

const REPORT_MS = 500;

/** Tells now and then how far a download is. To be called whenever bytes have arrived. */
export function paceOf(done: () => number, tell: (pace: Pace) => void): () => void {
  let last = { at: Date.now(), done: done(), speed: 0 };
  return () => {
    const at = Date.now();
    if (at - last.at < REPORT_MS) return;
    const current = (Math.max(0, done() - last.done) * 1000) / (at - last.at);
    last = { at, done: done(), speed: last.speed ? 0.7 * last.speed + 0.3 * current : current };
    tell({ done: last.done, speed: last.speed });
  };
}
