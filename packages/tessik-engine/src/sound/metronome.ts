/*
 * Adds short clicks to a pair of buffers at planned beats, and works out the evenly spaced beats
 * of a count-in. `render` finds the first beat at or after its position by binary search, so
 * `beats.samples` must ascend, and then walks forward. The age of the tone outlives a call, so a
 * click cut off by the end of one buffer goes on in the next.
 */
import { gainOf } from '../signal/index.ts';
import type { BeatPlan } from './plan/index.ts';

const SECONDS = 0.04;

/** The beats of some bars that end where the playhead stands, in its tempo. The last entry is their end. */
export function clicksBefore({ samples, accents }: BeatPlan, position: number, bars: number): BeatPlan | undefined {
  const next = samples.findIndex((sample) => sample >= position);
  const first = accents.indexOf(1, Math.max(next, 0));
  const second = accents.indexOf(1, first + 1);
  // `first` needs its own check: when it is -1, the search for `second` starts at 0 and may still
  // succeed.
  if (next < 0 || first < 0 || second < 0) return undefined;
  const perBar = second - first;
  // Bar starts at 96,000 and 192,000, four entries apart, give beats of 24,000; two bars then make
  // eight clicks and an end at 192,000.
  const beat = (samples[second] - samples[first]) / perBar;
  const count = perBar * bars;
  return {
    samples: Float64Array.from({ length: count + 1 }, (_, index) => Math.round(index * beat)),
    accents: Uint8Array.from({ length: count + 1 }, (_, index) => (index % perBar === 0 ? 1 : 0)),
  };
}

/** A short tone at each beat, higher at the start of a bar. Heard, but never part of the mix. */
export class Metronome {
  on = false;
  gainDb = -12;
  beats: BeatPlan = { samples: new Float64Array(0), accents: new Uint8Array(0) };
  private readonly sampleRate: number;
  private age = Number.POSITIVE_INFINITY;
  private frequency = 0;

  constructor(sampleRate: number) {
    this.sampleRate = sampleRate;
  }

  private beatFrom(position: number): number {
    const { samples } = this.beats;
    let low = 0;
    let high = samples.length;
    while (low < high) {
      const middle = (low + high) >> 1;
      if (samples[middle] < position) low = middle + 1;
      else high = middle;
    }
    return low;
  }

  render(left: Float32Array, right: Float32Array, at: number, count: number, position: number): void {
    const length = SECONDS * this.sampleRate;
    // Switching off starts no new clicks, but one that is sounding is played out.
    if (!this.on && this.age >= length) return;
    let beat = this.on ? this.beatFrom(position) : Number.POSITIVE_INFINITY;
    const gain = gainOf(this.gainDb);
    for (let i = 0; i < count; i++) {
      // Only an exact match starts a click, so the position must be a whole frame like the beats.
      if (this.beats.samples[beat] === position + i) {
        this.age = 0;
        this.frequency = this.beats.accents[beat] ? 1760 : 1174.66;
        beat++;
      }
      if (this.age >= length) continue;
      const seconds = this.age++ / this.sampleRate;
      // Rises over one millisecond, decays, and is drawn down linearly to exactly 0 at its last
      // sample, so neither end cracks.
      const shape = Math.min(seconds * 1000, 1) * Math.exp(-seconds * 110) * (1 - this.age / length);
      const sample = gain * shape * Math.sin(2 * Math.PI * this.frequency * seconds);
      left[at + i] += sample;
      right[at + i] += sample;
    }
  }
}
