// The selection of a segmented control flies on springs. A flight is computed ahead, and played by the compositor.
import { clamp, constantsOf, type SpringPair } from '../motion/index.ts';

export interface Slot {
  /** Its centre and its width. */
  c: number;
  w: number;
}

/** With its squeeze `n`, its lift `u`, and the speed of each. */
export type PillState = Record<'c' | 'w' | 'n' | 'u' | 'cv' | 'wv' | 'nv' | 'uv', number>;

export const STANDARD: SpringPair = [0.36, 0.78];
const STEP = 1 / 360;
const EVERY = 6;
export const FRAME_MS = STEP * EVERY * 1000;

export const restAt = ({ c, w }: Slot): PillState => ({ c, w, n: 0, u: 0, cv: 0, wv: 0, nv: 0, uv: 0 });

export const squeezeAt = (speed: number): number => Math.min(0.16, 0.00024 * Math.abs(speed));

export function simulatePillFlight(from: PillState, goal: Slot, still: boolean): PillState[] {
  const state = { ...from };
  const pull = (key: 'c' | 'w' | 'n' | 'u', target: number, pair: SpringPair) => {
    const { k, c } = constantsOf(pair);
    state[`${key}v`] += (-k * (state[key] - target) - c * state[`${key}v`]) * STEP;
    state[key] += state[`${key}v`] * STEP;
  };
  const frames: PillState[] = [];
  for (let step = 0; step < 1080; step++) {
    if (step % EVERY === 0) frames.push({ ...state });
    pull('n', still ? 0 : squeezeAt(state.cv), [0.22, 0.7]);
    pull('c', goal.c, still ? [0.28, 1] : STANDARD);
    pull('w', goal.w, still ? [0.28, 1] : STANDARD);
    pull('u', 0, still ? [0.25, 1] : [0.32, 0.7]);
    const { c, cv, w, n, nv, u, uv } = state;
    const rests = [(c - goal.c) / 0.04, cv / 2, (w - goal.w) / 0.04, n / 0.002, nv / 0.1, u / 0.004, uv / 0.08];
    if (rests.every((share) => Math.abs(share) < 1)) break;
  }
  return [...frames, restAt(goal)];
}

/** The sizes of a track: its slots and their height, and how much wider and how high the lifted lens is. */
export interface Track {
  slots: Slot[];
  h: number;
  wide: number;
  lh: number;
}

/** Until it is lifted, the pill stays inside its track. */
export function pillGeometry({ slots, h, wide, lh }: Track, { c, w, n, u }: PillState) {
  const W = (u >= 0 ? w + wide * u : w - 6 * u) * (1 - n);
  const H = (u >= 0 ? h + (lh - h) * u : h + 8 * u) * (1 + 0.15 * n);
  const [first, last] = [slots[0]!, slots.at(-1)!];
  const [left, right] = [first.c - first.w / 2, last.c + last.w / 2];
  const over = Math.max(left - (c - W / 2), c + W / 2 - right, 0) * clamp(1 - u / 0.2);
  return over > 0 ? { c: clamp(c, left + (W - over) / 2, right - (W - over) / 2), W: W - over, H } : { c, W, H };
}
