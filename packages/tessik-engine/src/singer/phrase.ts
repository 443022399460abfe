import type { CurvePoint, VocalMode } from '@lumivane/core/music';

/** One sung note. Times are seconds from the first note of its phrase. */
export interface SungNote {
  on: number;
  off: number;
  /** A semitone of the keyboard; spoken words have none. */
  pitch?: number;
  text: string;
  lang?: string;
  velocity: number;
  mode: VocalMode;
  /** Of a spoken word: 0 weak, 1 secondary, 2 strong. */
  stress?: number;
  phonemes?: string[];
  /** Seconds from the note's start to each phoneme's. */
  phonemeOffsets?: number[];
}

/** Points of an automation lane, with seconds from the phrase's first note in the place of ticks. */
export type PhraseLane = Pick<CurvePoint, 'value' | 'interp'> & { seconds: number };

/** What the user sets of a singer of trained networks. */
export interface Effort {
  /** More steps take longer and sound finer. */
  soundSteps: number;
  pitchSteps: number;
  /** How lively the pitch is, from 0 to 2. */
  expression: number;
}

/** What is sung in one breath: it holds all that its sound depends on, and nothing of its place in the song. */
export interface SungPhrase {
  /** The folder of a recorded voice; without one the engine's own sings. */
  bank?: string;
  speaker?: string;
  effort?: Effort;
  /** Of words that don't name their own. */
  language?: string;
  notes: SungNote[];
  lanes: Record<string, PhraseLane[]>;
  /** Seconds of silence before the first note, in which its consonant can sound. */
  room: number;
}

/** Seconds of sound before a phrase's first note. */
export const LEAD = 0.6;

/** Seconds of sound behind its last one. */
export const TAIL = 0.3;

/** The semitone of words that nobody gave one, for voices that were never measured. */
export const MIDDLE = 60;

/** Seconds between two values of a curve. */
export const HOP = 0.002;

/** How a phrase is sung at each moment, from `LEAD` before its first note on, one value each `HOP`. */
export interface Curves {
  /** In semitones. */
  pitch: Float32Array;
  /** Each from -1 to 1; 0 changes nothing. */
  loudness: Float32Array;
  tension: Float32Array;
  gender: Float32Array;
  breathiness: Float32Array;
  voicing: Float32Array;
}

const HOLDS = /^[-_~〜～＿—–ーｰ+]+$/;

/** Whether a text only says that the sound before it goes on. */
export const isHold = (text: string): boolean => HOLDS.test(text.trim());

/** Whether a note goes on with the sound of the one before it. */
export const holdsSound = ({ text, phonemes }: Pick<SungNote, 'text' | 'phonemes'>): boolean =>
  !phonemes?.length && isHold(text);
