import { pitchName } from '@lumivane/core/music';
import { decibelsOf, type PitchTrack } from '../../signal/index.ts';
import { middlePitch } from './notes.ts';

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

/** What lies between two steps of the track. The same file always gives the same names. */
export function blobOf({ level, stepSeconds }: PitchTrack, kind: Blob['kind'], first: number, last: number): Blob {
  const power = level.subarray(first, last).reduce((sum, value) => sum + value * value, 0) / (last - first);
  const secondsOf = (step: number) => Math.round(step * stepSeconds * 1000) / 1000;
  const levelDb = Math.round(10 * decibelsOf(Math.sqrt(power))) / 10;
  return { id: `b${first}`, kind, startSeconds: secondsOf(first), endSeconds: secondsOf(last), levelDb };
}

/** A note from one step of the track to another. Without any pitch in between it is none. */
export function noteOf(track: PitchTrack, first: number, last: number, middle?: number): Blob {
  const { cents, stepSeconds } = track;
  const own = cents.subarray(first, last);
  const heard = own.filter((value) => !Number.isNaN(value)).sort();
  if (heard.length === 0) return blobOf(track, 'unvoiced', first, last);
  const center = middle ?? middlePitch(own);
  const vibrato = vibratoOf(own, center, stepSeconds);
  return {
    ...blobOf(track, 'note', first, last),
    centerCents: Math.round(center),
    note: pitchName(Math.round(center / 100)),
    driftRangeCents: Math.round(heard[Math.floor(heard.length * 0.9)] - heard[Math.floor(heard.length * 0.1)]),
    ...(vibrato && { vibrato }),
  };
}
