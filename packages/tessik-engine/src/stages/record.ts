import { type MixGoals, STAGES, type StageName, type StagePolicy } from '@lumivane/core/music';
import type { Song } from '../engine/index.ts';

/** How far a song's production is, as its file keeps it. */
export interface StageRecord {
  stage: StageName;
  complete: boolean;
  policy: StagePolicy;
  forced: StageName[];
  takenOver?: { stage: StageName; from: StageName; reason?: string };
  /** A master was exported since the last stage began. */
  mastered: boolean;
}

export const isFields = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

export const isStage = (value: unknown): value is StageName => (STAGES as readonly unknown[]).includes(value);

const NAME = 'stages';

const finite = (value: unknown) => (typeof value === 'number' && Number.isFinite(value) ? value : undefined);
const lines = (value: unknown) =>
  Array.isArray(value) ? value.filter((line) => typeof line === 'string').map((line) => line.slice(0, 500)) : undefined;

/** Only what a mix can be measured against, whoever has written it. */
function goalsOf(given: unknown): MixGoals {
  if (!isFields(given)) return {};
  const goals: Record<keyof MixGoals, unknown> = {
    label: typeof given.label === 'string' ? given.label.slice(0, 200) : undefined,
    vocalRelLu: finite(given.vocalRelLu),
    spectralTiltDbPerOct: finite(given.spectralTiltDbPerOct),
    lraLu: finite(given.lraLu),
    mixingNotes: lines(given.mixingNotes),
    masteringNotes: lines(given.masteringNotes),
  };
  return Object.fromEntries(Object.entries(goals).filter(([, value]) => value !== undefined));
}

const GOALS = 'mixGoals';

/** They hold for the song whether it is made in stages or not. */
export const goalsIn = (song: Song): MixGoals => goalsOf(song.record(GOALS));
export const keepGoals = (song: Song, given: unknown): void => song.keep(GOALS, goalsOf(given));

/** Undefined for a song whose stages haven't begun, or whose record can't be read. */
export function recordOf(song: Song): StageRecord | undefined {
  const stored = song.record(NAME);
  if (!isFields(stored) || !isStage(stored.stage)) return undefined;
  const { stage, complete, policy, forced, takenOver, mastered } = stored;
  const back = isFields(takenOver) && isStage(takenOver.stage) && isStage(takenOver.from) ? takenOver : undefined;
  return {
    stage,
    complete: complete === true,
    policy: { unattendedStall: isFields(policy) && policy.unattendedStall === true },
    forced: Array.isArray(forced) ? forced.filter(isStage) : [],
    ...(back && {
      takenOver: {
        stage: back.stage as StageName,
        from: back.from as StageName,
        ...(typeof back.reason === 'string' && { reason: back.reason }),
      },
    }),
    mastered: mastered === true,
  };
}

export const newRecord = (): StageRecord => ({
  stage: STAGES[0],
  complete: false,
  policy: { unattendedStall: false },
  forced: [],
  mastered: false,
});

export const keepRecord = (song: Song, record: StageRecord): void => song.keep(NAME, record);
