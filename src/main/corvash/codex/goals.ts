// The long-running goal that Codex keeps on a thread. Setting or resuming one starts a turn, and is the runner's work.
import type { KvGoal } from '@lumivane/core/channels';
import type { Call } from './protocol.ts';
import { parseGoal } from './stream/index.ts';

type GoalPatch = Partial<Pick<KvGoal, 'objective' | 'status' | 'tokenBudget'>>;

/** Without it Codex does not take a change for the user's. */
const origin = 'user';

const goalIn = (answer: unknown) => parseGoal(Object(answer).goal);

/** With an active status Codex starts the goal's turn by itself. */
export const codexGoalSet = (call: Call, threadId: string, patch: GoalPatch): Promise<KvGoal | null> =>
  call('thread/goal/set', { threadId, ...patch, origin }).then(goalIn);

export const codexGoalGet = (call: Call, threadId: string): Promise<KvGoal | null> =>
  call('thread/goal/get', { threadId }).then(goalIn);

export const codexGoalClear = (call: Call, threadId: string): Promise<null> =>
  call('thread/goal/clear', { threadId, origin }).then(() => null);

/**
 * Pauses a goal that was still active when its process ended: Codex would set to work as soon as the thread is loaded.
 * Gives the goal if it was.
 */
export async function restGoal(call: Call, threadId: string): Promise<KvGoal | null> {
  const goal = await codexGoalGet(call, threadId).catch(() => null);
  return goal?.status === 'active' ? codexGoalSet(call, threadId, { status: 'paused' }).catch(() => null) : null;
}
