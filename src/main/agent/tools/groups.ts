/*
 * Maps the plan's tool groups to the makers that build their tools for a turn. makeTools calls
 * make with the scope and the plan, while the settings call size with a sample plan, to count
 * tokens without building the tools. Most entries only pick from the scope what their feature
 * needs. Where a permission level, root or history may change during the turn, they hand on a
 * function that reads it when asked. The main and skill tools are wrapped by guarded here.
 */
import type { AgentTool } from '@earendil-works/pi-agent-core';
import { DESKTOP_TOOL_DECLS } from '@lumivane/ai/desktop';
import { APP_TOOL_DECLS, RELATION_TOOL_NAMES, SOURCE_TOOL_NAMES } from '@lumivane/ai/library-tools';
import { BROWSER_TOOL_DECLS } from '@lumivane/ai/page-scripts';
import { PHONE_AGENT, PHONE_TOOL_DECLS } from '@lumivane/ai/phone';
import type { SystemPlanInput, ToolGroup } from '@lumivane/ai/plan';
import { readingToolDefs } from '@lumivane/ai/reading-tools';
import { BUILTIN_AGENTS, taskDecls } from '@lumivane/ai/subagents';
import { tieredView } from '@lumivane/ai/tiered';
import { widgetAgentTools, widgetDecls } from '@lumivane/ai/widget-tools';
import { configs, levelOf, permGuard } from '../../guard/index.ts';
import { appTools } from '../app-tools/index.ts';
import { browserTools } from '../browser/index.ts';
import { desktopTools } from '../desktop/index.ts';
import { sessionMusicTools } from '../music/index.ts';
import { runInRenderer } from '../page-calls/index.ts';
import { phoneTools } from '../phone/index.ts';
import { readingTools } from '../reading/index.ts';
import { type Delegator, taskToolsFor } from '../subagents/index.ts';
import { workflowToolsFor } from '../workflows/index.ts';
import { guarded, mainTools } from './main-tools.ts';
import { lastMcpTokens, mcpAgentTools } from './mcp.ts';
import { planTools } from './plan-mode.ts';
import { skillToolFor } from './skill.ts';
import type { ToolDecl, ToolScope } from './tool.ts';

/**
 * A group that has no size counts as 0 tokens in the settings' estimate. A number is for makers
 * that have counted already, as lastMcpTokens does.
 */
export interface GroupMaker {
  /** Called before every turn. A failure fails the turn's start. */
  make(scope: ToolScope & Delegator, plan: SystemPlanInput): AgentTool[] | Promise<AgentTool[]>;
  /** What a new conversation gets of it, for the estimate in the settings: the declarations, or their tokens. */
  size?(plan: SystemPlanInput): ToolDecl[] | number;
}

/** One line for each feature. The plan decides which of them a conversation gets, and in what order. */
export const groups: Partial<Record<ToolGroup, GroupMaker>> = {
  plan: { make: planTools },
  main: {
    make(scope, plan) {
      const tools = mainTools(plan);
      // Worked out over the whole list before the first tool is wrapped, so that each tool's scope
      // tells whether read_file is offered beside it. If the plan leaves read_file out, it is
      // false for all of them.
      const readsFiles = tools.some(({ name }) => name === 'read_file');
      return tools.map((tool) => guarded(tool, { ...scope, readsFiles }));
    },
    size: mainTools,
  },
  skill: { make: async (scope) => (await skillToolFor(scope.root())).map((tool) => guarded(tool, scope)) },
  task: {
    make: taskToolsFor,
    // The phone helper is counted only for a plan with a phone; otherwise the estimate covers the
    // built-in agents alone.
    size: ({ phone }) => taskDecls([...BUILTIN_AGENTS(), ...(phone ? [PHONE_AGENT()] : [])]),
  },
  workflow: { make: workflowToolsFor },
  app: { make: (scope) => appTools(scope), size: () => [...APP_TOOL_DECLS] },
  music: { make: sessionMusicTools },
  cards: {
    make: ({ window, sid }, { sub }) => readingTools(window, sid, sub),
    size: ({ sub }) => readingToolDefs(sub),
  },
  browser: {
    // The bypass test is passed as a function, because the user may change the level while the
    // turn runs.
    make: ({ window, sid, liveHistory }) =>
      browserTools(
        window,
        sid,
        (operation, args, signal) => runInRenderer(window, sid, operation, args, signal),
        () => levelOf(sid) === 'bypass',
        liveHistory,
      ),
    size: BROWSER_TOOL_DECLS,
  },
  desktop: {
    make: ({ window, sid, root }) =>
      desktopTools(window, sid, {
        // root() gives '' for a conversation without a folder; the guard gets undefined then, not
        // an empty path.
        denied: (call) => permGuard.denied(sid, call, root() || undefined),
        bypass: () => levelOf(sid) === 'bypass',
      }),
    size: DESKTOP_TOOL_DECLS,
  },
  phone: { make: phoneTools, size: PHONE_TOOL_DECLS },
  widget: {
    // With tiered on, a missing liveHistory counts as an empty list; with it off, the result is
    // simply undefined.
    make: ({ sid, root, liveHistory }) =>
      widgetAgentTools(
        sid,
        (call) => permGuard.denied(sid, call, root() || undefined),
        // A guide that has been folded away must be given again.
        () => (configs.get(sid)?.tiered ? tieredView(liveHistory?.() ?? []).view : liveHistory?.()),
      ),
    size: widgetDecls,
  },
  mcp: { make: mcpAgentTools, size: lastMcpTokens },
  sources: { make: (scope) => appTools(scope, [...SOURCE_TOOL_NAMES, ...RELATION_TOOL_NAMES]) },
};
