/** Between samples, by a cubic through four of them (Catmull-Rom). */
export function sampleAt(sound: Float32Array, place: number): number {
  const index = Math.floor(place);
  if (index < 1 || index + 2 >= sound.length) return 0;
  const t = place - index;
  const a = sound[index - 1];
  const b = sound[index];
  const c = sound[index + 1];
  const d = sound[index + 2];
  return b + 0.5 * t * (c - a + t * (2 * a - 5 * b + 4 * c - d + t * (3 * (b - c) + d - a)));
}

const STEPS = 2048;
/** Half a Hann window, from its middle to its edge. */
const WINDOW = Float32Array.from({ length: STEPS + 1 }, (_, step) => 0.5 + 0.5 * Math.cos((Math.PI * step) / STEPS));

/** One period of a recording, with half of each neighbour: sound is put together from such. */
export interface Grain {
  sound: Float32Array;
  /** Its middle in the recording. */
  mark: number;
  /** Samples of the recording for each one of the result. */
  step: number;
  /** To its edge, in samples of the result. */
  reach: number;
}

/** Adds a grain at its exact place: whole samples would be off by some cents. */
export function addGrain(
  target: Float32Array,
  centre: number,
  { sound, mark, step, reach }: Grain,
  level: number,
): void {
  const last = Math.min(target.length - 1, Math.floor(centre + reach));
  for (let i = Math.max(0, Math.ceil(centre - reach)); i <= last; i++) {
    const distance = i - centre;
    const window = WINDOW[Math.floor((Math.abs(distance) / reach) * STEPS)];
    target[i] += level * window * sampleAt(sound, mark + distance * step);
  }
}

/** The mark nearest to a place. */
export function markAt(marks: Float64Array, place: number): number {
  let from = 0;
  let to = marks.length - 1;
  while (to - from > 1) {
    const middle = (from + to) >> 1;
    if (marks[middle] < place) from = middle;
    else to = middle;
  }
  return place - marks[from] < marks[to] - place ? marks[from] : marks[to];
}
