import type { BareConfig, SessionConfig, SessionMode } from '@lumivane/core/channels';
import { normalizePerm } from '../guard/index.ts';
import { isBareMode, type SessionKind } from './configs.ts';

export const TASK_TOOL = 'task';
export const SKILL_TOOL = 'skill';

export type ToolGroup =
  | 'plan'
  | 'main'
  | 'skill'
  | 'task'
  | 'workflow'
  | 'sources'
  | 'cards'
  | 'app'
  | 'music'
  | 'widget'
  | 'browser'
  | 'desktop'
  | 'phone'
  | 'mcp';

export type SystemSection =
  'user' | 'base' | 'reading' | 'sandbox' | 'desktop' | 'phone' | 'music' | 'plan' | 'ultra' | 'quick' | 'lang';

/** What this computer can offer just now. */
export interface AgentWorld {
  /** The paired phone that is connected and may be operated. */
  phone?: { name: string };
  desktopReady: boolean;
}

/** All that decides which tool groups and prompt sections a conversation gets. */
export interface SystemPlanInput {
  kind: SessionKind;
  mode?: SessionMode;
  /** For a subagent or a workflow's worker. */
  sub: boolean;
  ultra: boolean;
  /** The permission level is `plan`. */
  plan: boolean;
  desktop: boolean;
  phone: boolean;
  music: boolean;
  connectors: boolean;
  /** The profile, in Reruvovid only. */
  bare?: BareConfig;
}

interface Conversation {
  kind: SessionKind;
  config?: SessionConfig;
  /** The active Reruvovid profile. */
  profile: BareConfig;
  world: AgentWorld;
  sub?: boolean;
  music?: boolean;
}

export function planInput({ kind, config, profile, world, sub = false, music = false }: Conversation): SystemPlanInput {
  const bare = isBareMode(config) ? profile : undefined;
  return {
    kind,
    mode: config?.mode,
    sub,
    ultra: Boolean(config?.ultra),
    plan: normalizePerm(config?.perm) === 'plan',
    desktop: Boolean(config) && world.desktopReady && (!bare || bare.desktop),
    phone: Boolean(world.phone),
    music,
    connectors: Boolean(config?.connectors),
    bare,
  };
}

/** The names whose condition holds, in the order written. */
const chosen = <Name extends string>(conditions: Partial<Record<Name, unknown>>): Name[] =>
  (Object.keys(conditions) as Name[]).filter((name) => conditions[name]);

/** A music conversation reaches nothing outside its project unless its connectors are on. */
const isMusicOnly = (plan: SystemPlanInput) => !isBareMode(plan) && plan.music && !plan.connectors;

/** In the order of their tools in a request. A group may still yield no tool. */
export function toolGroups(plan: SystemPlanInput): ToolGroup[] {
  const { bare } = plan;
  const full = !isBareMode(plan);
  const main = !plan.sub;
  const reading = plan.kind === 'reading';
  const outward = !isMusicOnly(plan);
  return chosen<ToolGroup>({
    plan: true,
    main: true,
    skill: full || bare?.tools.includes(SKILL_TOOL),
    task: main && (full || bare?.tools.includes(TASK_TOOL)),
    workflow: main && plan.ultra,
    sources: reading && (full || bare?.app),
    cards: reading,
    app: !reading && (full || bare?.app),
    music: plan.music,
    widget: main && (full || bare?.widget !== false),
    browser: full || bare?.browser,
    desktop: main && outward && plan.desktop,
    phone: outward && plan.phone && (full || bare?.phone),
    mcp: main && outward && (full || bare?.mcp),
  });
}

/** In their order in the system prompt. */
export function systemSections(plan: SystemPlanInput): SystemSection[] {
  const full = !isBareMode(plan);
  const main = !plan.sub;
  const groups = toolGroups(plan);
  return chosen<SystemSection>({
    user: !full,
    reading: !full && plan.kind === 'reading',
    base: full,
    sandbox: full,
    desktop: full && groups.includes('desktop'),
    phone: main && groups.includes('phone'),
    music: plan.music,
    plan: plan.plan,
    ultra: main && plan.ultra,
    quick: full,
    lang: full,
  });
}
