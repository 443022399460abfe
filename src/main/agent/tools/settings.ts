/*
 * Supplies the settings with what the bare mode offers, and stores changes to it. bareInfo gathers
 * the saved choice, the tools that can be ticked and two token estimates, both made from a sample
 * plan; setBareConfig passes a change on with the names of the same tools.
 */
import { COMPACT_TOOL } from '@lumivane/ai/compaction';
import { BARE_DEFAULT, BG_TOOL_NAMES, fixedTokens, TASK_TOOL } from '@lumivane/ai/plan';
import { SKILL_DECL } from '@lumivane/ai/skills';
import { taskDecl } from '@lumivane/ai/subagents';
import type { BareConfig, BareInfo, SessionMode } from '@lumivane/core/channels';
import { phones } from '../../phone-control/index.ts';
import { loadBare, loadProfiles, setBare } from '../profiles/index.ts';
import { planFor, sectionTexts } from '../prompts/index.ts';
import { groups } from './groups.ts';
import { mainTools } from './main-tools.ts';
import { lastMcpTokens } from './mcp.ts';

const SAMPLE_ROOT = '/Users/you/project';

/** Pi keeps its own list, compacts by itself and has its own subagents. */
const notOnPi = ['todo_write', COMPACT_TOOL, TASK_TOOL];

/**
 * mainTools gets no plan here, so tools with a when condition, such as the schedule tools, are
 * missing from the list. The skill and task declarations are made with empty lists, since only
 * their names and texts are used.
 */
const tickable = () => [
  ...mainTools().filter(({ name }) => !BG_TOOL_NAMES.includes(name)),
  SKILL_DECL([]),
  taskDecl([]),
];

/** What every request of a new Zarize conversation carries up front. */
function settingsTokens(mode: SessionMode): number {
  // A made-up conversation and folder, so that the estimate needs no open chat.
  const plan = planFor('.vibe::sample', false, { root: SAMPLE_ROOT, mode });
  return fixedTokens(plan, sectionTexts(plan, SAMPLE_ROOT), (group) => groups[group]?.size?.(plan) ?? 0).total;
}

export function bareInfo(): BareInfo {
  const { active, profiles } = loadProfiles();
  return {
    config: loadBare(),
    defaults: { ...BARE_DEFAULT },
    tools: tickable().map(({ name, label, hint, description }) => ({
      name,
      label,
      description: hint ?? description,
      pi: !notOnPi.includes(name),
    })),
    groups: Object.keys(groups),
    ...(phones.remotePhone() && { phone: { self: false } }),
    tokens: { bare: settingsTokens('bare'), full: settingsTokens('full'), mcpKnown: lastMcpTokens() > 0 },
    profiles: profiles.map(({ id, name }) => ({ id, name })),
    active,
  };
}

export function setBareConfig(change: Partial<BareConfig>): void {
  const known = tickable().map(({ name }) => name);
  setBare(change, known);
}
