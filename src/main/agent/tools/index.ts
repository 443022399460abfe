import type { AgentTool } from '@earendil-works/pi-agent-core';
import { compactionOn, withTieredTools } from '@lumivane/ai/compaction';
import { assembleTools, isBareMode } from '@lumivane/ai/plan';
import { tieredAgentTools } from '@lumivane/ai/tiered';
import type { AppWindow } from '@lumivane/runtime';
import { bgJobs } from '../../commands/index.ts';
import { configs, duringCall } from '../../guard/index.ts';
import { planFor } from '../prompts/index.ts';
import { forgetSeenFiles } from '../seen-files/index.ts';
import { forgetEndedWork } from '../work-beside/index.ts';
import { delegatedScope, limitedTools } from './delegated.ts';
import { groups } from './groups.ts';
import { mcpLazySids, toldFailed } from './mcp.ts';
import type { Asker, ToolOccasion } from './tool.ts';

export { todosOf } from './progress.ts';
export { bareInfo, setBareConfig } from './settings.ts';
export type { Asker } from './tool.ts';

/** A conversation's tools for its next turn, or those of one of its subagents. They run one at a time unless they say otherwise. */
export async function makeTools(
  window: AppWindow,
  sid: string,
  asker?: Asker,
  occasion?: ToolOccasion,
): Promise<AgentTool[]> {
  const toolsFor = (sub: Asker) => makeTools(window, sid, sub);
  const scope = { ...occasion, window, sid, asker, toolsFor, root: () => asker?.root || configs.get(sid)?.root || '' };
  const limited = limitedTools(sid, scope.root());
  if (limited) return limited.map((tool) => ({ ...tool, executionMode: 'sequential' }));
  const plan = planFor(sid, Boolean(asker));
  const { offersGroup, offersTool } = delegatedScope(configs.get(sid)?.botTools);
  const all = await assembleTools<AgentTool>(
    plan,
    (group, { length: others }) => (offersGroup(group) && groups[group]?.make({ ...scope, others }, plan)) || [],
  );
  const tools = all.filter(({ name }) => offersTool(name));
  const tiered = () =>
    tieredAgentTools(() => ({ history: occasion?.liveHistory?.() ?? [], window: occasion?.contextWindow?.() }));
  return withTieredTools<AgentTool>(tools, !asker && configs.get(sid)?.tiered === true, tiered).map((tool) => ({
    executionMode: 'sequential',
    ...tool,
    // What a helper asks belongs to the call that has sent it.
    ...(!asker && { execute: (id, ...call) => duringCall(id, () => tool.execute(id, ...call)) }),
  }));
}

/** Whether a long history is summarised: always, but in Reruvovid only with the tool for it ticked. */
export const compacts = (sid: string, tools: readonly { name: string }[]): boolean =>
  !isBareMode(configs.get(sid)) || compactionOn(tools);

/** Stops the conversation's background commands, and forgets which files it has seen. */
export function forgetTools(sid: string): void {
  bgJobs.forget(sid);
  forgetEndedWork(sid);
  forgetSeenFiles(sid);
  mcpLazySids.delete(sid);
  toldFailed.delete(sid);
}
