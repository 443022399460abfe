/** All sound is made in blocks of this many frames. */
export const BLOCK = 128;

export interface Effect {
  /** Changes a whole block in place. `key` is the sound of the side chain. */
  process(left: Float32Array, right: Float32Array, keyLeft?: Float32Array, keyRight?: Float32Array): void;
  /** A parameter moves to its new value without a click. */
  set(param: string, value: number): void;
  /** How long it sounds on after its input has ended. */
  readonly tailSeconds: number;
  /** What a dynamics effect takes away at the moment, in dB. */
  readonly reductionDb?: number;
}

/** The share of the way that a value goes in one block to arrive within some 10 ms. */
const GLIDE = 0.35;

let arriving = false;

/** The blocks made in here take all that is on its way to its end: for where no sound is that it would change. */
export function arrive(makeBlock: () => void): void {
  const isInside = arriving;
  arriving = true;
  try {
    makeBlock();
  } finally {
    arriving = isInside;
  }
}

/** How far a fade over several blocks goes in one. */
export const fadeStep = (blocks: number): number => (arriving ? 1 : 1 / blocks);

/** Moves a value on its way by one block, and lets it arrive. */
export function glide(value: number, target: number): number {
  if (arriving) return target;
  const next = value + (target - value) * GLIDE;
  return Math.abs(target - next) <= 1e-5 * Math.abs(target) + 1e-9 ? target : next;
}
