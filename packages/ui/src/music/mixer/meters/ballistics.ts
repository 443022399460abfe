import type { MeterKind } from '@lumivane/core/music';

export const FLOOR_DB = -120;
const HOLD_MS = 1500;
const HOLD_FALL = 24;
const FALL = 24;

/** One channel of a meter, at a moment of the engine's clock. */
export interface MeterState {
  level: number;
  /** Of kinds that gather: the mean amplitude, or the mean power. */
  acc: number;
  at: number;
  hold: number;
  holdAt: number;
}

interface Ballistics {
  tauMs?: number;
  power?: boolean;
  fallDbPerSec?: number;
}

const BALLISTICS: Partial<Record<MeterKind, Ballistics>> = {
  vu: { tauMs: 65 },
  k12: { tauMs: 300, power: true },
  k14: { tauMs: 300, power: true },
  k20: { tauMs: 300, power: true },
  lufs: { tauMs: 200, power: true },
  ppm_din: { fallDbPerSec: 13.3 },
  ppm_bbc: { fallDbPerSec: 8.6 },
  ppm_nordic: { fallDbPerSec: 11.8 },
  ppm_ebu: { fallDbPerSec: 8.6 },
};

const decibels = (amplitude: number) => Math.max(FLOOR_DB, 20 * Math.log10(amplitude));
const levelOf = (acc: number, power: boolean | undefined) => decibels(power ? Math.sqrt(acc) : acc);

export const restingMeter = (at: number): MeterState => ({ level: FLOOR_DB, acc: 0, at, hold: FLOOR_DB, holdAt: at });

/** A channel as it is seen at `now`. Nothing is changed. */
export function decayMeter(kind: MeterKind | null, state: MeterState, now: number, delay = 0): MeterState {
  const { tauMs, power, fallDbPerSec = FALL } = (kind && BALLISTICS[kind]) || {};
  const elapsed = Math.max(0, now - state.at - delay);
  const next = { ...state };
  if (tauMs === undefined) next.level = Math.max(FLOOR_DB, state.level - (fallDbPerSec * elapsed) / 1000);
  else if (elapsed > 0) {
    next.acc = state.acc * Math.exp(-elapsed / tauMs);
    next.level = levelOf(next.acc, power);
  }
  const sinceHold = Math.max(0, now - Math.max(state.at, state.holdAt + HOLD_MS));
  next.hold = Math.max(FLOOR_DB, state.hold - (HOLD_FALL * Math.min(elapsed, sinceHold)) / 1000);
  return next;
}

/** Takes over a level that the engine has measured. */
export function setLoudness(state: MeterState, amplitude: number): void {
  state.acc = amplitude ** 2;
  state.level = decibels(amplitude);
  state.hold = Math.max(state.hold, state.level);
}

/** The channel after a frame of the engine: its highest sample, and the root of its mean power. */
export function raiseMeter(
  kind: MeterKind | null,
  state: MeterState,
  { peak, rms }: { peak: number; rms: number },
  at: number,
): MeterState {
  const { tauMs, power } = (kind && BALLISTICS[kind]) || {};
  const next = { ...decayMeter(kind, state, at), at };
  const peakDb = decibels(peak);
  if (tauMs === undefined) next.level = Math.max(next.level, peakDb);
  else {
    // A sine reads what its peak is.
    const level = power ? 2 * rms ** 2 : Math.SQRT2 * rms;
    next.acc += level * (1 - Math.exp(-Math.max(0, at - state.at) / tauMs));
    next.level = levelOf(next.acc, power);
  }
  const held = tauMs === undefined ? peakDb : next.level;
  if (held >= next.hold) {
    next.hold = held;
    next.holdAt = at;
  }
  return next;
}
