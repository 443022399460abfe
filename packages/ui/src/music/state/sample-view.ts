import type { ReferenceComparison, ReferenceFacts, ReferenceListening, SamplerFacts } from '@lumivane/core/music';

export interface Slicing {
  clipId: string;
  by: 'transient' | 'beat';
  sensitivity: number;
  /** Cuts in a beat. */
  grid: number;
  /** The clip's stretch of its source, in seconds; the points lie inside. */
  range: { start: number; end: number };
  points: number[];
  sel: number;
  sourceBpm: number | null;
  /** The points were changed by hand. */
  edited: boolean;
  busy: boolean;
  error: string | null;
}

export interface SamplerParameters {
  start: number;
  end: number;
  rootKey: number;
  tuneCents: number;
  pitchTrack: boolean;
  oneShot: boolean;
  loop: 'auto' | 'points' | 'off';
  loopStart: number;
  loopEnd: number;
  /** Milliseconds; the sustained level in percent. */
  attack: number;
  decay: number;
  sustain: number;
  release: number;
  filter: boolean;
  cutoffHz: number;
  resonanceDb: number;
  gainDb: number;
  name: string;
}

export interface Sampling {
  clipId: string;
  /** The track that gets the instrument; a new one without it. */
  trackId?: string;
  range: { start: number; end: number };
  busy: boolean;
  error: string | null;
  info: SamplerFacts | null;
  p: SamplerParameters;
}

/** Where the mix is taken: behind the master's effects, or before them. */
export type MixTap = 'post_master' | 'pre_master';

export interface ReferenceAb {
  ref: string | null;
  region: string | null;
  matchBy: 'integrated' | 'region' | 'off';
  /** `mix`, or the reference that is heard. */
  listening: string;
  tap: MixTap;
  last: ReferenceListening | null;
}

/** What is made of recordings, and what the mix is measured against. */
export interface SampleView {
  previewing: { id: string; state: 'rendering' | 'playing' } | null;
  loopCursor: string | null;
  tempoCands: Record<string, { bpm: number }[]>;
  slice: Slicing | null;
  sampler: Sampling | null;
  /** A clip is dragged over the sampler. */
  samplerDrop: boolean;
  refSel: string | null;
  refInfo: Record<string, ReferenceFacts>;
  comparing: boolean;
  /** With the reference that the mix was measured against. */
  compare: (ReferenceComparison & { referenceId: string }) | null;
  compareTap: MixTap;
  compareBars: { startBar: number; endBar: number } | null;
  ab: ReferenceAb;
}

export const FRESH_SAMPLES: SampleView = {
  previewing: null,
  loopCursor: null,
  tempoCands: {},
  slice: null,
  sampler: null,
  samplerDrop: false,
  refSel: null,
  refInfo: {},
  comparing: false,
  compare: null,
  compareTap: 'post_master',
  compareBars: null,
  ab: { ref: null, region: null, matchBy: 'integrated', listening: 'mix', tap: 'post_master', last: null },
};
