/*
 * Reads a goal out of an untyped value, and gives null unless it has a text objective and a known
 * status.
 */
import type { KvGoal } from '@lumivane/core/channels';
import { numberOf, recordOf } from '../../streams/index.ts';

/** Codex starts no turn by itself for a goal in one of these. */
const GOAL_SETTLED = ['paused', 'blocked', 'usageLimited', 'budgetLimited', 'complete'] as const;

const countOf = (value: unknown) => Math.max(0, numberOf(value));

export function parseGoal(value: unknown): KvGoal | null {
  const { objective, status: given, tokenBudget, tokensUsed, timeUsedSeconds } = recordOf(value);
  const status = given === 'active' ? given : GOAL_SETTLED.find((settled) => settled === given);
  if (typeof objective !== 'string' || !status) return null;
  // A token budget that counts as 0 is left out, whereas the two used amounts are given even at 0.
  return {
    objective,
    status,
    ...(countOf(tokenBudget) > 0 && { tokenBudget: countOf(tokenBudget) }),
    tokensUsed: countOf(tokensUsed),
    timeUsedSeconds: countOf(timeUsedSeconds),
  };
}
