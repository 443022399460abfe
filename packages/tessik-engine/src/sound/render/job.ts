import type { SongPlan } from '../plan/index.ts';

/** A strip's sound, and the file that it goes to, as interleaved stereo floats. */
export interface Output {
  strip: string;
  tap: 'pre' | 'post';
  file: string;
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

export type FromRenderer = { done: number } | { frames: number } | { error: string };
