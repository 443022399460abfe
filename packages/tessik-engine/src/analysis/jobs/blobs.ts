import { pitchName } from '@lumivane/core/music';
import { decibelsOf, findPitch } from '../../signal/index.ts';
import { attacksOf, heldNotes } from './notes.ts';
import { monoOf, type Sound } from './read.ts';

/** A stretch of a recorded voice: one sung note, a hiss, or sound without a pitch. Times count from the file's start. */
export interface Blob {
  id: string;
  kind: 'note' | 'sibilant' | 'unvoiced';
  startSeconds: number;
  endSeconds: number;
  centerCents?: number;
  note?: string;
  driftRangeCents?: number;
  vibrato?: { rateHz: number; depthCents: number };
  levelDb: number;
}

export interface VoiceFacts {
  seconds: number;
  stepSeconds: number;
  /** NaN where nothing has a pitch. */
  cents: Float32Array;
  blobs: Blob[];
}

const SHORTEST_STEPS = 4;

/** Steady waves around the middle pitch, three to nine a second. */
function vibratoOf(heard: Float32Array, center: number, stepSeconds: number): Blob['vibrato'] {
  const seconds = heard.length * stepSeconds;
  // The slides at both ends don't count.
  const cents = heard.map((value) => (Math.abs(value - center) < 200 ? value : Number.NaN));
  if (seconds < 0.35) return undefined;
  const around = cents.map((value, step) => {
    const near = cents.subarray(Math.max(0, step - 12), step + 13).filter((one) => !Number.isNaN(one));
    return value - near.reduce((sum, one) => sum + one, 0) / (near.length || 1);
  });
  const voiced = around.filter((value) => !Number.isNaN(value));
  let crossings = 0;
  for (let i = 1; i < voiced.length; i++) if (voiced[i] >= 0 !== voiced[i - 1] >= 0) crossings++;
  const rateHz = crossings / 2 / seconds;
  const depthCents = Math.SQRT2 * Math.sqrt(voiced.reduce((sum, value) => sum + value * value, 0) / voiced.length);
  if (rateHz < 3 || rateHz > 9 || depthCents < 12) return undefined;
  return { rateHz: Math.round(rateHz * 10) / 10, depthCents: Math.round(depthCents) };
}

/** Cuts a recorded voice into notes and what lies between them. */
export function voiceFactsOf({ channels, sampleRate, seconds }: Sound): VoiceFacts {
  const mono = monoOf(channels);
  const track = findPitch(mono, sampleRate);
  const { cents, level, stepSeconds } = track;
  const loudest = level.reduce((most, value) => Math.max(most, value), 1e-6);
  const blobs: Blob[] = [];
  const put = (kind: Blob['kind'], first: number, last: number, more: Partial<Blob> = {}) => {
    const power = level.subarray(first, last).reduce((sum, value) => sum + value * value, 0) / (last - first);
    const levelDb = Math.round(10 * decibelsOf(Math.sqrt(power))) / 10;
    const secondsOf = (step: number) => Math.round(step * stepSeconds * 1000) / 1000;
    const startSeconds = secondsOf(first);
    // The same file always gives the same names.
    blobs.push({ id: `b${first}`, kind, startSeconds, endSeconds: secondsOf(last), levelDb, ...more });
  };

  const notes = heldNotes(track, attacksOf(mono, sampleRate, track));
  for (const { first, last, cents: center } of notes) {
    const own = cents.subarray(first, last);
    const heard = own.filter((value) => !Number.isNaN(value)).sort();
    const vibrato = vibratoOf(own, center, stepSeconds);
    put('note', first, last, {
      centerCents: Math.round(center),
      note: pitchName(Math.round(center / 100)),
      driftRangeCents: Math.round(heard[Math.floor(heard.length * 0.9)] - heard[Math.floor(heard.length * 0.1)]),
      ...(vibrato && { vibrato }),
    });
  }

  const isSung = new Uint8Array(cents.length);
  for (const { first, last } of notes) isSung.fill(1, first, last);
  const stepFrames = stepSeconds * sampleRate;
  /** Hiss changes its sign far more often than a voice. */
  const isHiss = (step: number) => {
    const from = Math.round(step * stepFrames);
    const to = Math.min(mono.length, Math.round((step + 1) * stepFrames));
    let crossings = 0;
    for (let i = from + 1; i < to; i++) if (mono[i] >= 0 !== mono[i - 1] >= 0) crossings++;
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
    if (end - step >= SHORTEST_STEPS) put(hisses ? 'sibilant' : 'unvoiced', step, end);
    step = end;
  }
  blobs.sort((a, b) => a.startSeconds - b.startSeconds);
  return { seconds, stepSeconds, cents, blobs };
}
