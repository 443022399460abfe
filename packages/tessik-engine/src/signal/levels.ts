/** Faders at or below this are closed. */
export const SILENCE_DB = -144;

export const gainOf = (db: number): number => (db <= SILENCE_DB ? 0 : 10 ** (db / 20));

export const decibelsOf = (gain: number): number => (gain > 0 ? 20 * Math.log10(gain) : Number.NEGATIVE_INFINITY);
