/** Estimates the engine's clock from how long its answers take. */
export class ClockSync {
  #offset = 0;
  #bestRtt = Number.POSITIVE_INFINITY;
  #synced = false;
  readonly #now: () => number;

  constructor(now: () => number) {
    this.#now = now;
  }

  /** In milliseconds of the engine's clock. */
  engineNow = (): number => this.#now() + this.#offset;
  isSynced = (): boolean => this.#synced;
  offsetMs = (): number => this.#offset;

  /** The quickest answer tells most. Its mark fades, so that a clock that drifts is followed. */
  async sample(ping: () => Promise<{ clockMs: number }>): Promise<void> {
    const before = this.#now();
    const { clockMs } = await ping();
    const after = this.#now();
    const rtt = after - before;
    if (this.#synced && rtt > this.#bestRtt) {
      this.#bestRtt = this.#bestRtt * 1.05 + 0.01;
      return;
    }
    this.#bestRtt = rtt;
    this.#offset = clockMs - (before + after) / 2;
    this.#synced = true;
  }

  reset(): void {
    this.#synced = false;
    this.#bestRtt = Number.POSITIVE_INFINITY;
  }
}
