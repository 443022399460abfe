import type { TrackRow } from '@lumivane/core/music';
import type { Effort } from '../phrase.ts';

const STEPS = 20;

/** Steps and liveliness as a track has them. Songs come from strangers, and a million steps would take days. */
export function effortOf(vocal: TrackRow['vocal']): Effort {
  const { steps, predictorSteps, pitchExpr } = vocal?.diffsinger ?? {};
  const within = (value: unknown, least: number, most: number, usual: number) =>
    typeof value === 'number' && value >= least && value <= most ? value : usual;
  const soundSteps = Math.round(within(steps, 1, 1000, STEPS));
  return {
    soundSteps,
    pitchSteps: Math.round(within(predictorSteps, 1, 100, Math.min(soundSteps, STEPS))),
    expression: within(pitchExpr, 0, 2, 1),
  };
}
