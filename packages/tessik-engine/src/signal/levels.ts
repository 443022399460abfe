/** Faders at or below this are closed. */
const SILENCE_DB = -144;

export const gainOf = (db: number): number => (db <= SILENCE_DB ? 0 : 10 ** (db / 20));

export const decibelsOf = (gain: number): number => (gain > 0 ? 20 * Math.log10(gain) : Number.NEGATIVE_INFINITY);

/** Both channels as one. */
export function monoOf([left, right]: readonly Float32Array[]): Float32Array {
  return right ? left.map((value, index) => (value + right[index]) / 2) : left;
}

/** How long sound fades where it is cut, so that nobody hears it. */
export const EDGE_SECONDS = 0.003;
