import type { MixGoals } from '@lumivane/core/music';
import type { Song } from '../engine/index.ts';

const finite = (value: unknown) => (typeof value === 'number' && Number.isFinite(value) ? value : undefined);
const lines = (value: unknown) =>
  Array.isArray(value) ? value.filter((line) => typeof line === 'string').map((line) => line.slice(0, 500)) : undefined;

/** Only what a mix can be measured against, whoever has written it. */
function goalsOf(given: unknown): MixGoals {
  const { label, vocalRelLu, spectralTiltDbPerOct, lraLu, mixingNotes, masteringNotes } = (given ?? {}) as {
    [Name in keyof MixGoals]: unknown;
  };
  const goals: Record<keyof MixGoals, unknown> = {
    label: typeof label === 'string' ? label.slice(0, 200) : undefined,
    vocalRelLu: finite(vocalRelLu),
    spectralTiltDbPerOct: finite(spectralTiltDbPerOct),
    lraLu: finite(lraLu),
    mixingNotes: lines(mixingNotes),
    masteringNotes: lines(masteringNotes),
  };
  return Object.fromEntries(Object.entries(goals).filter(([, value]) => value !== undefined));
}

const NAME = 'mixGoals';

/** They hold for the song whether it is made in stages or not. */
export const goalsIn = (song: Song): MixGoals => goalsOf(song.record(NAME));
export const keepGoals = (song: Song, given: unknown): void => song.keep(NAME, goalsOf(given));

/** A voice is where it should be within so much of its goal. */
export const VOCAL_TOLERANCE_LU = 2;
