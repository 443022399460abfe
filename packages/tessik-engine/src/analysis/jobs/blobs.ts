/*
 * Turns a recorded sound into facts about its voice: the pitch track, the attacks and a list of
 * blobs in order of time. Held notes are found first, and the audible steps they leave free are
 * then grouped into sibilant or unvoiced stretches.
 */
import { findPitch, type PitchTrack } from '../../signal/index.ts';
import { attackSteps, attacksOf, heldNotes } from './notes.ts';
import { monoOf, type Sound } from './read.ts';
import { type Blob, blobOf, noteOf } from './sung-note.ts';

export interface VoiceFacts extends PitchTrack {
  seconds: number;
  /** Seconds at which something clearly begins, more exact than the steps. */
  attacks: number[];
  blobs: Blob[];
}

const SHORTEST_STEPS = 4;

/** Cuts a recorded voice into notes and what lies between them. */
export function voiceFactsOf({ channels, sampleRate, seconds }: Sound): VoiceFacts {
  const mono = monoOf(channels);
  const track = findPitch(mono, sampleRate);
  const { cents, level, stepSeconds } = track;
  const loudest = level.reduce((most, value) => Math.max(most, value), 1e-6);
  const attacks = attacksOf(mono, sampleRate);
  const notes = heldNotes(track, attackSteps(attacks, track));
  const blobs = notes.map(({ first, last, cents: center }) => noteOf(track, first, last, center));

  // Marks the steps of notes, `last` excluded, so that no step lands in two blobs.
  const isSung = new Uint8Array(cents.length);
  for (const { first, last } of notes) isSung.fill(1, first, last);
  const stepFrames = stepSeconds * sampleRate;
  /** Hiss changes its sign far more often than a voice. */
  const isHiss = (step: number) => {
    const from = Math.round(step * stepFrames);
    const to = Math.min(mono.length, Math.round((step + 1) * stepFrames));
    let crossings = 0;
    for (let i = from + 1; i < to; i++) if (mono[i] >= 0 !== mono[i - 1] >= 0) crossings++;
    // Two crossings make one cycle: with steps of 10 ms, more than 60 crossings count as hiss.
    return crossings / 2 / stepSeconds > 3000;
  };
  for (let step = 0; step < cents.length; ) {
    const isHeard = (at: number) => !isSung[at] && level[at] > loudest * 0.01;
    if (!isHeard(step)) {
      step++;
      continue;
    }
    const hisses = isHiss(step);
    let end = step + 1;
    while (end < cents.length && isHeard(end) && isHiss(end) === hisses) end++;
    // Shorter runs are dropped, but `step` still moves past them.
    if (end - step >= SHORTEST_STEPS) blobs.push(blobOf(track, hisses ? 'sibilant' : 'unvoiced', step, end));
    step = end;
  }
  // Notes were put in first; `beginningsOf` walks the list backwards and needs it in order of
  // time.
  blobs.sort((a, b) => a.startSeconds - b.startSeconds);
  return { seconds, ...track, attacks, blobs };
}
