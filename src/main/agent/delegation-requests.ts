/*
 * Answers the views' requests to list, inspect and stop delegated work, and offers one call that
 * ends it all for a conversation. The subagent and workflow modules are imported inside the
 * functions, so registering the handlers doesn't load them. Subagents are looked up by the wire id
 * derived from the conversation's id, workflows by the plain id or by run, so the two ids must not
 * be swapped.
 */
import { handle } from '../channels/index.ts';

const subagents = () => import('@lumivane/ai/subagents');
const workflows = () => import('@lumivane/ai/workflows');
const wireId = async (sid: string) => (await import('@lumivane/ai/turn')).wireSessionId(sid);

/** Ends all work that a conversation has handed out, and waits for that. */
export async function stopDelegated(sid: string): Promise<void> {
  const [{ stopSubs }, { stopWorkflows }, id] = await Promise.all([subagents(), workflows(), wireId(sid)]);
  await Promise.all([stopSubs(id), stopWorkflows(sid)]);
}

/** What the views ask about subagents and workflow runs. */
export function registerDelegationRequests(): void {
  handle('agent:stopSub', async (_, sid, call) => (await subagents()).stopSub(await wireId(sid), call));
  handle('agent:delegated', async (_, sid) => {
    const [{ runningSubs }, { runningWorkflows }, id] = await Promise.all([subagents(), workflows(), wireId(sid)]);
    return { subs: runningSubs(id), runs: runningWorkflows(sid) };
  });
  handle('agent:workflowStop', async (_, run) => (await workflows()).stopWorkflow(run));
  handle('agent:workflowStatus', async (_, run) => {
    const { readRun } = await import('./workflows/index.ts');
    return (await workflows()).currentStatus(run, () => readRun(run));
  });
}
