export { type AgentDef, BUILTIN_AGENTS, parseAgentFile } from './agent-types.ts';
export {
  backgroundSubCount,
  forgetSubs,
  relayToSubs,
  runningSubs,
  stopSub,
  stopSubs,
  takeSubRuns,
  withdrawRelay,
} from './registry.ts';
export {
  createSubagent,
  errorText,
  findAgent,
  newSubId,
  type TaskCtx,
  type ToolRequest,
  type Worktree,
} from './subagent.ts';
export { taskDecl, taskDecls } from './task-decls.ts';
export { type TaskPorts, taskTools } from './task-tools.ts';
export { parallelTool, subagentTools } from './tools.ts';
