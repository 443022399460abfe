export { BARE_DEFAULT, BG_TOOL_NAMES, fillBare, mainToolOn, todayText } from './bare.ts';
export { createSessionConfigs, isBareMode, isVibeSid, type SessionKind } from './configs.ts';
export { type Decl, declTokens, describeContext } from './context.ts';
export { assembleSystem, assembleTools, fixedTokens, langLine, type SectionTexts } from './fixed-part.ts';
export {
  type AgentWorld,
  planInput,
  SKILL_TOOL,
  type SystemPlanInput,
  type SystemSection,
  systemSections,
  TASK_TOOL,
  type ToolGroup,
  toolGroups,
} from './plan.ts';
export { PLAN_TOOL, planLine, planToolDecl } from './plan-mode.ts';
