import type { Material } from '../material/index.ts';

/** A sample on a range of keys, as an instrument's file tells of it. */
export interface ZoneSource {
  path: string;
  /** What the sample is called where keys are named. */
  name?: string;
  rootKey: number;
  /** Cents. */
  tune?: number;
  lowKey: number;
  highKey: number;
  lowVelocity?: number;
  highVelocity?: number;
  /** Places in the sample, in its frames or in seconds. */
  unit: 'frames' | 'seconds';
  start?: number;
  end?: number;
  loop?: { start: number; end: number; untilRelease?: boolean };
  /** The loop that stands in the sample's own file goes before `loop`. */
  ownLoop?: boolean;
  /** Sounds to its end, however short the note is. */
  oneShot?: boolean;
  gainDb?: number;
  /** -1 to 1 */
  pan?: number;
  /** Seconds. */
  attack?: number;
  hold?: number;
  decay?: number;
  /** Share of the full level. */
  sustain?: number;
  release?: number;
  /** Sounds of one class end each other. */
  choke?: number;
  /** Sounds alike on every key. */
  fixedPitch?: boolean;
  /** A low-pass. */
  cutoffHz?: number;
  resonanceDb?: number;
}

/** A zone whose sample is decoded, at its own rate; places are frames. */
export interface Zone extends Omit<ZoneSource, 'path' | 'name' | 'unit' | 'start' | 'end'> {
  material: Material;
  start: number;
  end: number;
}

/** An instrument made of samples. Equal keys mean equal sound. */
export interface Sampled {
  key: string;
  zones: Zone[];
  /** Files of zones that can't sound. */
  missing?: string[];
}
