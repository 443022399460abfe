/*
 * Keeps the stage record of a song under one fixed name and reads it back. Stored data counts as
 * unknown: recordOf rebuilds it field by field, and a damaged field falls back to its default,
 * while an unknown stage discards the whole record. The result is a fresh object, so a change to
 * it lasts only once it is passed to keepRecord.
 */
import {
  SINGING_VERDICTS,
  type SingingConclusion,
  STAGES,
  type StageName,
  type StagePolicy,
} from '@lumivane/core/music';
import type { Song } from '../engine/index.ts';

/** How far a song's production is, as its file keeps it. */
export interface StageRecord {
  stage: StageName;
  complete: boolean;
  policy: StagePolicy;
  forced: StageName[];
  takenOver?: { stage: StageName; from: StageName; reason?: string };
  /** How often agents have listened to the singers and changed how they sing. */
  singing: { diagnoses: number; edits: number; conclusion?: SingingConclusion };
  /** A master was exported since the last stage began. */
  mastered: boolean;
}

export const isFields = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

export const isStage = (value: unknown): value is StageName => (STAGES as readonly unknown[]).includes(value);

/**
 * Counts are never negative or broken: 7 stays 7, while -3, 2.5 and "7" all become 0.
 */
const countOf = (value: unknown) => (Number.isSafeInteger(value) ? Math.max(0, value as number) : 0);

function singingOf(stored: unknown): StageRecord['singing'] {
  const { diagnoses, edits, conclusion } = isFields(stored) ? stored : {};
  const counts = { diagnoses: countOf(diagnoses), edits: countOf(edits) };
  if (!isFields(conclusion)) return counts;
  const { note, by, version } = conclusion;
  // An unknown verdict drops the conclusion but not the counts, which are read before it.
  const verdict = SINGING_VERDICTS.find((one) => one === conclusion.verdict);
  if (!verdict || typeof note !== 'string' || typeof by !== 'string') return counts;
  return { ...counts, conclusion: { verdict, note, by, version: countOf(version) } };
}

const NAME = 'stages';

/** Undefined for a song whose stages haven't begun, or whose record can't be read. */
export function recordOf(song: Song): StageRecord | undefined {
  const stored = song.record(NAME);
  if (!isFields(stored) || !isStage(stored.stage)) return undefined;
  const { stage, complete, policy, forced, takenOver, singing, mastered } = stored;
  // Both stages have to be known, or the whole take-over is dropped and the song simply stays at
  // its stage.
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
    singing: singingOf(singing),
    mastered: mastered === true,
  };
}

/**
 * Built anew on each call, so that two songs never share one forced list or singing object.
 */
export const newRecord = (): StageRecord => ({
  stage: STAGES[0],
  complete: false,
  policy: { unattendedStall: false },
  forced: [],
  singing: { diagnoses: 0, edits: 0 },
  mastered: false,
});

export const keepRecord = (song: Song, record: StageRecord): void => song.keep(NAME, record);
