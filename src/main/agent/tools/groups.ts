import type { AgentTool } from '@earendil-works/pi-agent-core';
import type { SystemPlanInput, ToolGroup } from '@lumivane/ai/plan';
import { planTools } from '../config/index.ts';
import { guarded, mainTools } from './main-tools.ts';
import type { ToolDecl, ToolScope } from './tool.ts';

export interface GroupMaker {
  /** Called before every turn. A failure fails the turn's start. */
  make(scope: ToolScope, plan: SystemPlanInput): AgentTool[] | Promise<AgentTool[]>;
  /** What a new conversation gets of it, for the estimate in the settings: the declarations, or their tokens. */
  size?(plan: SystemPlanInput): ToolDecl[] | number;
}

/** One line for each feature. The plan decides which of them a conversation gets, and in what order. */
export const groups: Partial<Record<ToolGroup, GroupMaker>> = {
  plan: { make: ({ window, sid }) => planTools(window, sid) },
  main: { make: (scope, plan) => mainTools(plan).map((tool) => guarded(tool, scope)), size: mainTools },
};
