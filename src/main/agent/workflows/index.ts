/*
 * Builds the workflow tools of one conversation from its settings, its saved scripts and the
 * delegator that carries events back. A call of the workflow tool first passes guardTask, for
 * which the script is resolved to its full texts; scripts then run in sandboxes from spawnScript,
 * and their journals are written and read through files.ts. Loading the module also registers how
 * many agents are at work.
 */
import { availableParallelism } from 'node:os';
import type { AgentTool } from '@earendil-works/pi-agent-core';
import { normalizePerm } from '@lumivane/ai/guard';
import { backgroundSubCount } from '@lumivane/ai/subagents';
import {
  WORKFLOW_TOOL,
  workflowApprovalText,
  workflowBundleOf,
  workflowCount,
  workflowTools,
} from '@lumivane/ai/workflows';
import { provideDuties } from '../../background/index.ts';
import { configs } from '../../guard/index.ts';
import { ultraConcurrency } from '../../models/index.ts';
import { sameSourceChanges, treeSnapshot } from '../../project-files/index.ts';
import { answeringReports } from '../reports/index.ts';
import { agentSend, type Delegator, guardTask, notifier, subCtx } from '../subagents/index.ts';
import { gitFingerprints } from '../worktrees/index.ts';
import { appendToRun, readRun, savedNames, savedScript } from './files.ts';
import { spawnScript } from './spawn.ts';

export { readRun } from './files.ts';

// No work can be handed out before this file has loaded.
provideDuties({ agentsAtWork: () => backgroundSubCount() + workflowCount() + answeringReports() });

function concurrency(): number {
  // An unset choice becomes 0 and a fraction is rounded down, so 2.9 gives 2 while 0.5 falls
  // through to the default. That is two less than the available processors, held between 2 and 16:
  // 4 give 2, and 32 give 16.
  const chosen = Math.floor(ultraConcurrency() ?? 0);
  return chosen >= 1 ? chosen : Math.min(16, Math.max(2, availableParallelism() - 2));
}

/** The card shows every text that will run, and the arguments, which a script may turn into prompts. */
async function resolveScript(root: string, call: Record<string, unknown>) {
  const bundle = await workflowBundleOf(call, (name) => savedScript(root, name), readRun);
  const { script, saved, args } = bundle;
  const description = args === undefined ? undefined : `args = ${JSON.stringify(args, null, 2)}`;
  // The order counts: the resolved bundle overrides what the call said, and the name is cleared
  // last, so the input carries the texts shown on the card instead of a name to look up again.
  return { input: { ...call, ...bundle, name: undefined }, detail: workflowApprovalText(description, script, saved) };
}

export async function workflowToolsFor(delegator: Delegator): Promise<AgentTool[]> {
  const { sid } = delegator;
  // An empty root stands for a conversation without a project; then project changes are null and
  // only the library's scripts are offered.
  const root = configs.get(sid)?.root ?? '';
  const send = agentSend(delegator);
  const projectChanges = (since?: string) =>
    sameSourceChanges(
      since,
      () => gitFingerprints(root, since),
      () => treeSnapshot(root),
    );
  return workflowTools(sid, {
    ...(await subCtx(delegator)),
    spawn: spawnScript,
    journal: (run) => ({ append: (line) => appendToRun(run, line), read: () => readRun(run) }),
    concurrency: concurrency(),
    root,
    caseless: process.platform !== 'linux',
    projectChanges: root ? projectChanges : async () => null,
    savedNames: await savedNames(root),
    // Looked up at each call, so a permission changed after the tools were built still counts,
    // unlike the root, concurrency and saved names, which are fixed here.
    readOnly: () => normalizePerm(configs.get(sid)?.perm) === 'plan',
    emit: (parent, ev) => send({ type: 'sub', parent, ev }),
    event: (parent, run, ev) => send({ type: 'wf', parent, run, ev }),
    notify: notifier(delegator, true),
  }).map((tool) => (tool.name === WORKFLOW_TOOL ? guardTask(sid, tool, (call) => resolveScript(root, call)) : tool));
}
