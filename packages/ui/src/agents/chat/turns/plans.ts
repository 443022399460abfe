import { mt, tx } from '@lumivane/core/i18n';
import { turnStart } from '../state/positions.ts';
import { patchSession, sessionOf } from '../state/store.ts';
import type { ChatSession, PlanEntry } from '../state/types.ts';
import { sendTurn } from './send.ts';

/** Approve the plan and work at that permission level, or go on planning. */
export type PlanChoice = 'auto' | 'manual' | 'keep';

/** A shell ends its turn when its plan is approved; the work begins with the next message. */
export function hasApprovedPlan({ messages }: ChatSession): boolean {
  const { plans, error, note } = messages.at(-1) ?? {};
  return plans?.at(-1)?.state === 'approved' && !error && !note;
}

/** A finished plan waits for its answer until the user says something else. */
export function isPlanOpen({ messages }: ChatSession, planId: string): boolean {
  const turn = messages.slice(turnStart(messages, messages.length - 1) + 1);
  return turn.some(({ plans }) => plans?.some(({ id, state }) => id === planId && state === 'ready'));
}

export const runPlan = (key: string): Promise<void> =>
  sendTurn(key, mt('方案已批准，请按方案去做。', 'The plan is approved. Please carry it out.'), {
    display: tx('按方案去做'),
  });

/** Answers a finished plan for which no card waits: sets the permission level, then sends a turn. */
export async function answerPlan(key: string, planId: string, choice: PlanChoice, note = ''): Promise<void> {
  const { messages, running } = sessionOf(key);
  const isAnswered = ({ id, state }: PlanEntry) => id === planId && state === 'ready';
  const index = messages.findLastIndex(({ plans }) => plans?.some(isAnswered));
  const message = messages[index];
  if (running || !message || !isPlanOpen(sessionOf(key), planId)) return;
  const state = choice === 'keep' ? 'keep' : 'approved';
  const plans = message.plans!.map((plan): PlanEntry => (isAnswered(plan) ? { ...plan, state } : plan));
  patchSession(key, {
    messages: messages.with(index, { ...message, plans }),
    perm: choice === 'keep' ? 'plan' : choice,
  });

  if (choice !== 'keep') return runPlan(key);
  const context = mt('先不要动手，继续完善方案。', 'Do not start yet. Keep working on the plan.');
  const comment = note.trim();
  return comment ? sendTurn(key, comment, { context }) : sendTurn(key, context, { display: tx('继续规划') });
}
