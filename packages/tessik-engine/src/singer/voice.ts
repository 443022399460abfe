import type { Curves, SungPhrase } from './phrase.ts';
import type { Reading } from './syllable.ts';

/** A note was sung otherwise than it was written, or its syllable has no stress, which matters on a strong beat. */
export interface SingingIssue {
  note: number;
  kind: 'unread' | 'near' | 'silent' | 'outOfRange' | 'unstressed';
  /** What was sung instead. */
  as?: string;
  /** The note with the main stress of the same word. */
  stressed?: number;
}

/**
 * What every voice does: mono sound at `sampleRate` that begins `LEAD` before the phrase's first note. `readings` has
 * one entry for each note.
 */
export type Sing = (
  phrase: SungPhrase,
  readings: Reading[],
  curves: Curves,
  sampleRate: number,
) => Float32Array | Promise<Float32Array>;

export interface Voice {
  /** The semitone at which it is at ease: words are spoken a little below. */
  centre: number;
  sing: Sing;
}
