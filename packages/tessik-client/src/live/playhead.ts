/*
 * Works out a playhead position for moments between reports. `feed` keeps the newest report and
 * learns from two of them how many ticks go to a sample; `read` runs on from that report and
 * smooths the step from the position shown before. Each `read` stores what it returned as the
 * start of the next smoothing, so all readers share one playhead and should read at rising times.
 */
import type { PositionEvent } from '@lumivane/core/music';

export interface PlayheadReading {
  sample: number;
  tick: number;
  seconds: number;
  playing: boolean;
  /** Grows at every jump. */
  jumpGen: number;
  /** How long ago the engine has reported. */
  ageMs: number;
}

export interface PlayheadOptions {
  /** The engine's clock, in milliseconds. */
  now(): number;
  /** Without news the playhead runs on for so long. */
  maxExtrapolateMs?: number;
  /** Larger corrections are shown at once, smaller ones over `smoothMs`. */
  snapMs?: number;
  smoothMs?: number;
}

/** Where the playhead stands at every moment between the engine's reports. */
export class PlayheadClock {
  latest: PositionEvent | null = null;
  readonly #options: Required<PlayheadOptions>;
  readonly #listeners = new Set<() => void>();
  #ticksPerSample = 0;
  readonly #shown = { sample: 0, at: 0, jumpGen: -1 };

  constructor({ now, maxExtrapolateMs = 500, snapMs = 60, smoothMs = 120 }: PlayheadOptions) {
    this.#options = { now, maxExtrapolateMs, snapMs, smoothMs };
  }

  feed(event: PositionEvent): void {
    const last = this.latest;
    const isSameRun = last?.jumpGen === event.jumpGen;
    // Within one run a late report must not replace a newer one. After a jump the times are not
    // compared.
    if (last && isSameRun && last.tMs > event.tMs) return;
    if (last && isSameRun && event.sample > last.sample) {
      // 1,920 ticks over 48,000 samples make 0.04 ticks per sample. Until two reports of a run
      // have moved forward, the tick stays at that of the report.
      this.#ticksPerSample = (event.tick - last.tick) / (event.sample - last.sample);
    }
    this.latest = event;
    this.#tell();
  }

  reset(): void {
    this.latest = null;
    // Makes the next `read` take the reported position directly instead of gliding there from the
    // old one.
    this.#shown.jumpGen = -1;
    this.#tell();
  }

  subscribe(listener: () => void): () => void {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  /** How fast the playhead moves now. */
  get ticksPerSecond(): number {
    const event = this.latest;
    return event?.playing ? this.#ticksPerSample * event.sampleRate * event.rate : 0;
  }

  read(at: number = this.#options.now()): PlayheadReading {
    const event = this.latest;
    if (!event) {
      return { sample: 0, tick: 0, seconds: 0, playing: false, jumpGen: 0, ageMs: Number.POSITIVE_INFINITY };
    }
    const { playing, jumpGen, sampleRate } = event;
    const sample = this.#sampleAt(at, event);
    this.#shown.sample = sample;
    this.#shown.at = at;
    this.#shown.jumpGen = jumpGen;
    const tick = event.tick + (sample - event.sample) * this.#ticksPerSample;
    return { sample, tick, seconds: sample / sampleRate, playing, jumpGen, ageMs: at - event.tMs };
  }

  /** Closes small gaps to the engine's playhead bit by bit, and never steps back for one. */
  #sampleAt(at: number, event: PositionEvent): number {
    const { snapMs, smoothMs } = this.#options;
    const { rate, sampleRate, loop } = event;
    const shown = this.#shown;
    const target = this.#targetAt(at, event);
    const elapsed = at - shown.at;
    if (!event.playing || shown.jumpGen !== event.jumpGen || elapsed <= 0) return target;
    // Far behind what was shown means that the loop has begun again. In a loop from 0 to 96,000,
    // going from 95,900 to 100 is a step back of 95,800, more than half, and is taken at once.
    if (loop && shown.sample - target > (loop[1] - loop[0]) / 2) return target;

    const speed = (rate * sampleRate) / 1000;
    const predicted = shown.sample + elapsed * speed;
    const error = target - predicted;
    if (Math.abs(error) > snapMs * (speed || sampleRate / 1000)) return target;
    // Shown 48,000, 12 ms later at 48 samples per ms: predicted 48,576. With a target of 48,816
    // the error is 240, of which 12/120 is closed now, giving 48,600.
    return Math.max(shown.sample, predicted + error * Math.min(1, elapsed / smoothMs));
  }

  #targetAt(at: number, { playing, rate, sample, sampleRate, tMs, loop }: PositionEvent): number {
    if (!playing || rate === 0) return sample;
    // A report stamped ahead of `at` counts as just arrived, and without news the position stops
    // after `maxExtrapolateMs`.
    const elapsed = Math.min(Math.max(0, at - tMs), this.#options.maxExtrapolateMs);
    const target = sample + (elapsed * rate * sampleRate) / 1000;
    if (!loop) return target;
    const [start, end] = loop;
    // In a loop from 1,000 to 5,000 a target of 5,200 becomes 1,200. A playhead reported at or
    // past the end is not in the loop and runs on.
    return end > start && sample < end && target >= end ? start + ((target - start) % (end - start)) : target;
  }

  #tell(): void {
    for (const listener of [...this.#listeners]) listener();
  }
}
