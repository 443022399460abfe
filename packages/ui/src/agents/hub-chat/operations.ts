// Compaction and goals, which run like turns.
import type { ChatRef, GoalReq } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { cleanErrorText } from '../../frame/app/index.ts';
import { patchSession, runHubOperation, saveChat, sessionOf } from '../chat/index.ts';
import { corvash } from '../hub/index.ts';

export type GoalOp = Omit<GoalReq, keyof ChatRef>;

/** For a caller that shows errors. */
export async function orThrow(failure: Promise<string | undefined>): Promise<void> {
  // Undefined means success in this module; a text is the failure to show.
  const error = await failure;
  if (error) throw new Error(error);
}

const errorOf = (result: { ok: true } | { ok: false; error: string }) => (result.ok ? undefined : result.error);

/** Gives the text of a failure. */
export async function compactHubChat(sid: string): Promise<string | undefined> {
  const { running, harness, project: root } = sessionOf(sid);
  // Gives the same undefined as a success, without asking the shell. A caller that wants to
  // explain the refusal has to check beforehand.
  if (running || !harness?.session || !root) return undefined;
  return runHubOperation(sid, () => corvash().compact({ sid, root, harness }).then(errorOf));
}

/**
 * Compared with the whole argument in lower case, so `pause` is a command but `pause the build` is
 * an objective. An empty argument asks for the current goal.
 */
const WORDS = new Map<string, GoalOp['op']>(
  Object.entries({
    '': 'get',
    pause: 'pause',
    暂停: 'pause',
    resume: 'resume',
    继续: 'resume',
    clear: 'clear',
    清除: 'clear',
    清空: 'clear',
  } as const),
);

/** A budget follows the objective as `--budget 50k`. */
export function parseGoalCommand(text: string): GoalOp | null {
  // The `s` flag lets an objective run over several lines. After `/goal` only white space or the
  // end is accepted.
  const argument = /^\/goal(\s.*|)$/s.exec(text.trim())?.[1]?.trim();
  if (argument === undefined) return null;
  const op = WORDS.get(argument.toLowerCase());
  if (op) return { op };
  // Counts only at the very end; anywhere else it stays part of the objective.
  const budget = /(?:^|\s)--budget[ =](\d+(?:\.\d+)?)([km]?)$/i.exec(argument);
  // Without a budget the end is undefined, and `slice` keeps the whole argument.
  const objective = argument.slice(0, budget?.index).trim();
  if (!objective) return { op: 'get' };
  // `1.5k` becomes 1.5 × 1000 = 1500 tokens. A number without a unit is taken as it is.
  const unit = { k: 1e3, m: 1e6 }[budget?.[2]?.toLowerCase() ?? ''] ?? 1;
  return { op: 'set', objective, ...(budget && { tokenBudget: Math.round(Number(budget[1]) * unit) }) };
}

/** Gives the text of a failure. */
export async function runGoalOp(sid: string, goalOp: GoalOp, display?: string): Promise<string | undefined> {
  // The op stands in for a missing objective, so resuming shows as `/goal resume` in the thread.
  const { op, objective = op } = goalOp;
  const { running, harness, project: root } = sessionOf(sid);
  if (!harness || !root) return tx('这里不能用目标');
  if (running) return tx('上一条还在进行中');
  if (op !== 'set' && !harness.session && op !== 'clear') return tx('这段对话还没有目标');
  const ask = () => corvash().goal({ sid, root, harness, ...goalOp });
  // Setting and resuming run as an operation with a user message of their own. The other ops just
  // wait for an answer and leave the thread as it is.
  if (op === 'set' || op === 'resume') {
    const text = display ?? `/goal ${objective}`;
    return runHubOperation(sid, () => ask().then(errorOf), { role: 'user', text, tools: [], cp: crypto.randomUUID() });
  }
  try {
    // Without a session only `clear` gets this far, and it is answered here as there is nothing to
    // ask a shell about.
    const answer = harness.session ? await ask() : ({ ok: true, goal: null } as const);
    if (!answer.ok) return answer.error;
    // Null removes the goal, while undefined says nothing about it and leaves the stored one.
    if (answer.goal !== undefined) patchSession(sid, { goal: answer.goal ?? undefined });
    await saveChat(sid);
    return op === 'get' && !sessionOf(sid).goal ? tx('这段对话还没有目标') : undefined;
  } catch (error) {
    return cleanErrorText(error);
  }
}
