import type { Loudness, Spectrum } from '../../signal/index.ts';
import type { SongPlan, StripPlan } from '../plan/index.ts';

/** What is wanted of a strip: its sound in a file, as interleaved stereo floats, its loudness, or both. */
export interface Output {
  strip: string;
  /** `input`: what arrives there, before its effects. */
  tap: 'input' | 'pre' | 'post';
  file?: string;
  measure?: boolean;
  /** Watches how its power is spread, too. */
  spectrum?: boolean;
  /** As the master's effects and fader would make it, by itself. */
  throughMaster?: boolean;
}

export interface RenderJob {
  plan: SongPlan;
  /** In samples of the song. */
  from: number;
  to: number;
  /** How long echoes may sound on after `to`, at most; it ends as soon as they are gone. */
  tailSeconds: number;
  outputs: Output[];
}

/** A thread's share of a render. */
export interface Share extends RenderJob {
  master?: StripPlan;
  /** Where the sums for the strips that it only gathers go. */
  gives?: SumsBuffer;
  /** Sums that others have gathered for strips that are mixed here. */
  takes: SumsBuffer[];
}

/** Shared memory through which one thread hands its sums to another. */
export interface SumsBuffer {
  strips: string[];
  memory: SharedArrayBuffer;
}

export interface Measured {
  frames: number;
  /** One for each output; absent where none was asked for. */
  loudness: (Loudness | undefined)[];
  spectra: (Spectrum | undefined)[];
}

export type FromRenderer = { done: number } | { measured: Measured };
