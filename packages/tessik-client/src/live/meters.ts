/*
 * Turns frames of linear amplitudes into levels in decibels that fall smoothly until the next
 * frame. `feed` lets a strip's former levels fall up to the frame's time and then raises them to
 * the new ones; `read` applies the same fall up to a later moment without storing the result, so
 * reading often or seldom gives the same levels. Values belong to strips by their place in the
 * current layout, and a frame of another layout counts only when it brings its own strips. Frames
 * and readers must go by one clock.
 */
import type { MeterKind, MetersEvent } from '@lumivane/core/music';

/** Left and right. */
type Pair = [number, number];

export interface MeterReading {
  peakDb: Pair;
  rmsDb: Pair;
  holdDb: Pair;
  /** Since the last `resetClip`. */
  clipped: boolean;
  /** By the strip's own kind of meter. */
  ballistic?: { kind: MeterKind | 'sample_peak'; value: Pair };
  /** Null for a strip without dynamics. */
  gainReductionDb?: number | null;
}

interface StripState {
  peak: Pair;
  rms: Pair;
  hold: Pair;
  /**
   * When each side last reached its hold. The hold begins to fall `holdMs` after this.
   */
  heldAt: Pair;
  at: number;
  clipped: boolean;
  ballistic?: Pair;
  gr?: number | null;
}

export interface MeterOptions {
  /** The engine's clock, in milliseconds. */
  now(): number;
  falloffDbPerSec?: number;
  holdMs?: number;
  floorDb?: number;
}

const both = (value: (side: 0 | 1) => number): Pair => [value(0), value(1)];

/** The levels of all strips, which fall between the engine's frames. */
export class MeterStore {
  readonly #options: Required<MeterOptions>;
  readonly #listeners = new Set<() => void>();
  readonly #states = new Map<string, StripState>();
  #strips: readonly string[] = [];
  #kinds: readonly MeterKind[] = [];
  #layout = -1;

  constructor({ now, falloffDbPerSec = 24, holdMs = 1500, floorDb = -120 }: MeterOptions) {
    this.#options = { now, falloffDbPerSec, holdMs, floorDb };
  }

  feed({ layout, strips, kinds, extra, tMs }: MetersEvent, values: Float32Array): void {
    if (strips && layout !== this.#layout) this.#adopt(strips, layout);
    // Without its list of strips a layout's values belong to nobody, so the frame is dropped.
    // After `reset` this lasts until a frame names its strips.
    if (layout !== this.#layout) return;
    const count = this.#strips.length;
    if (kinds?.length === count) this.#kinds = kinds;
    // Four values for each strip come first, then three more for each. With 2 strips the extras
    // begin at index 8 and 14 values are needed.
    const hasExtra = extra === 3 && values.length >= 7 * count;
    for (const [at, strip] of this.#strips.entries()) {
      // Strips beyond the end of a short frame get no new state; their levels just go on falling.
      if (4 * at + 3 >= values.length) break;
      const state = this.#decayed(this.#states.get(strip), tMs);
      this.#raise(state, values.subarray(4 * at, 4 * at + 4), tMs);
      if (hasExtra) {
        const [left, right, reduction] = values.subarray(4 * count + 3 * at);
        state.ballistic = [left, right];
        state.gr = Number.isNaN(reduction) ? null : reduction;
      }
      this.#states.set(strip, state);
    }
    this.#tell();
  }

  /** What the strip's meter shows; for the moment of its last frame, or a later one. */
  read(strip: string, at: number = this.#options.now()): MeterReading {
    const known = this.#states.get(strip);
    // The last frame may be stamped later than the moment asked for; levels are not reckoned back
    // to before it.
    const { peak, rms, hold, clipped, ballistic, gr } = this.#decayed(known, Math.max(at, known?.at ?? at));
    const reading: MeterReading = { peakDb: peak, rmsDb: rms, holdDb: hold, clipped };
    if (ballistic) {
      reading.ballistic = { kind: this.#kinds[this.#strips.indexOf(strip)] ?? 'sample_peak', value: ballistic };
    }
    if (gr !== undefined) reading.gainReductionDb = gr;
    return reading;
  }

  meterKinds = (): readonly MeterKind[] => this.#kinds;
  stripIds = (): readonly string[] => this.#strips;

  resetClip(strip?: string): void {
    for (const [id, state] of this.#states) if (strip === undefined || id === strip) state.clipped = false;
    this.#tell();
  }

  reset(): void {
    this.#adopt([], -1);
    this.#tell();
  }

  subscribe(listener: () => void): () => void {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  #adopt(strips: readonly string[], layout: number): void {
    this.#strips = strips;
    this.#layout = layout;
    // Kinds go by position, so those of the former layout would fit the wrong strips.
    this.#kinds = [];
    const kept = new Set(strips);
    // Strips found in both layouts keep their levels and their clip mark.
    for (const id of this.#states.keys()) if (!kept.has(id)) this.#states.delete(id);
  }

  /** Lifts the levels to those of a frame: peak left and right, then the mean left and right. */
  #raise(state: StripState, amplitudes: Float32Array, at: number): void {
    // An amplitude of 1 is 0 dB and 0.5 about -6 dB. Silence gives minus infinity, which becomes
    // the floor.
    const decibels = (amplitude: number) => Math.max(this.#options.floorDb, 20 * Math.log10(amplitude));
    for (const side of [0, 1] as const) {
      const peak = decibels(amplitudes[side]);
      state.peak[side] = Math.max(state.peak[side], peak);
      // An equal peak counts too, so a steady tone keeps renewing its hold.
      if (peak >= state.hold[side]) {
        state.hold[side] = peak;
        state.heldAt[side] = at;
      }
      state.rms[side] = Math.max(state.rms[side], decibels(amplitudes[2 + side]));
      if (amplitudes[side] >= 1) state.clipped = true;
    }
  }

  #decayed(state: StripState | undefined, at: number): StripState {
    const { floorDb, falloffDbPerSec, holdMs } = this.#options;
    if (!state) {
      const floor = () => both(() => floorDb);
      return { peak: floor(), rms: floor(), hold: floor(), heldAt: [at, at], at, clipped: false };
    }
    const elapsed = Math.max(0, at - state.at);
    const fallen = (level: number, ms: number) => Math.max(floorDb, level - (falloffDbPerSec * ms) / 1000);
    return {
      ...state,
      at,
      peak: both((side) => fallen(state.peak[side], elapsed)),
      rms: both((side) => fallen(state.rms[side], elapsed)),
      hold: both((side) => {
        // Only time after the hold has run out counts, and only the part since the last state.
        // Held at 0, last state at 1000, read at 2000 with 1500 ms of hold: 500 ms count, which is
        // 12 dB at 24 dB per second.
        const sinceHold = Math.max(0, at - state.heldAt[side] - holdMs);
        return fallen(state.hold[side], Math.min(elapsed, sinceHold));
      }),
      heldAt: [...state.heldAt],
    };
  }

  #tell(): void {
    for (const listener of [...this.#listeners]) listener();
  }
}
