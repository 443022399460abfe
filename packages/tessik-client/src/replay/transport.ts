/*
 * Computes where a song would be while it plays, without any audio. `step` moves the sample by the
 * elapsed time; once `set` has been called, it also wraps loops, stops at the song's end and
 * reports through the callback, at most once per step. Ticks and samples are converted with maps
 * built from the snapshot's timeline.
 */
import {
  barStartTick,
  buildBarMap,
  buildTimeMap,
  type PositionEvent,
  PROJECT_ROW,
  type ProjectSnapshot,
  sampleOfTick,
  type TimeMap,
  tickOfSample,
} from '@lumivane/core/music';

export type Region = [number, number];

const PLAYING_MS = 1000 / 60;
const STOPPED_MS = 500;

/** Plays a song without its sound. */
export class SimulatedTransport {
  /** Somebody has asked it to play, stop or move; before that the recorded positions show. */
  driven = false;
  playing = false;
  sample = 0;
  loopTicks: Region | null = null;
  metronome = { on: false, gainDb: 0 };
  /**
   * Rises at each seek and loop wrap, so a listener can tell a jump from playing on.
   */
  jumpGen = 0;
  readonly sampleRate: number;
  readonly #map: TimeMap;
  readonly #bars: ReturnType<typeof buildBarMap>;
  readonly #end: number;
  readonly #report: () => void;
  #sinceReport = 0;

  constructor({ tables }: ProjectSnapshot, report: () => void) {
    const { timelineMap, metadata } = tables.project[PROJECT_ROW];
    this.sampleRate = metadata.sampleRate || 48_000;
    // The time map needs the bars, and `sampleOf` needs the time map, so this order matters.
    this.#bars = buildBarMap(timelineMap, metadata.ppq);
    this.#map = buildTimeMap(timelineMap, this.#bars, this.sampleRate);
    this.#end = this.sampleOf(barStartTick(this.#bars, this.#bars.totalBars + 1));
    this.#report = report;
  }

  sampleOf = (tick: number): number => sampleOfTick(this.#map, tick);
  /**
   * An arrow field keeps its `this` when the function is handed to `map`.
   */
  tickOfBar = (bar: number): number => barStartTick(this.#bars, bar);

  get loop(): Region | null {
    return this.loopTicks && [this.sampleOf(this.loopTicks[0]), this.sampleOf(this.loopTicks[1])];
  }

  set(change: Partial<Pick<SimulatedTransport, 'playing' | 'sample' | 'loopTicks'>>): void {
    Object.assign(this, change);
    this.driven = true;
    if (change.sample !== undefined) this.jumpGen++;
    this.#tell();
  }

  step(ms: number): void {
    if (this.playing) this.sample += (ms / 1000) * this.sampleRate;
    // Until then the recorded positions are shown, so it neither reports nor loops.
    if (!this.driven) return;
    this.#sinceReport += ms;
    if (!this.playing) {
      if (this.#sinceReport >= STOPPED_MS) this.#tell();
      return;
    }
    const { loop } = this;
    if (loop && this.sample >= loop[1]) {
      const [start, end] = loop;
      // The overshoot is kept: in a loop from 1000 to 5000, sample 5100 becomes 1100. The lower
      // bound of 1 keeps an empty loop from giving NaN.
      this.sample = start + ((this.sample - end) % Math.max(1, end - start));
      this.jumpGen++;
      this.#tell();
    } else if (this.sample >= this.#end) {
      this.sample = this.#end;
      this.playing = false;
      this.#tell();
    } else if (this.#sinceReport >= PLAYING_MS) this.#tell();
  }

  position(): Omit<PositionEvent, 'tMs' | 'version' | 'project'> {
    const { sample, sampleRate, playing, jumpGen, loop, loopTicks } = this;
    return {
      ev: 'position',
      sample: Math.round(sample),
      tick: tickOfSample(this.#map, sample),
      jumpGen,
      playing,
      rate: playing ? 1 : 0,
      sampleRate,
      loop,
      loopTicks,
      realtime: true,
      lateMaxMs: 0,
    };
  }

  #tell(): void {
    this.#sinceReport = 0;
    this.#report();
  }
}
