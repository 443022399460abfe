import type { Rights } from './rights.ts';

// The outside coding shells that Corvash drives, as pages know them. Texts are Chinese source texts, for `tx`.

/** Opaque everywhere but in the catalog and the adapters. */
export type ShellId = string;
/** `noacp`: installed, but without the `acp` subcommand. */
export type ShellState = 'ok' | 'missing' | 'old' | 'broken' | 'noacp';

export interface ShellInfo {
  id: ShellId;
  name: string;
  state: ShellState;
  path?: string;
  version?: string;
  tested?: boolean;
  /** The version is a known-bad one. */
  broken?: boolean;
  /** Only when the installed version is older, or known-bad. */
  recommended?: string;
  badges?: string[];
  /** What a probe found out. It never leaves the main process. */
  extra?: Record<string, unknown>;
}

/** What the hub has wired up for a shell. */
export interface ShellCaps {
  fork: false | 'native';
  rollback: false | 'native';
  injectHistory: false | 'native';
  readHistory: false | 'file';
  askUser: false | 'tool' | 'elicitation';
  mcp: false | 'config' | 'session';
  goal: boolean;
  compact: boolean;
  toolResult: 'none' | 'diff' | 'text';
  reasoning: 'none' | 'summary';
  commands: false | 'files' | 'rpc';
  /** `expand`: the hub asks the shell to read each mentioned file. */
  atFiles: 'native' | 'expand';
  resume?: 'cli-flag' | 'rpc-thread' | 'acp-session';
  interrupt: 'signal' | 'graceful';
  steer: 'native' | 'restart' | 'queue';
  steerAttachments?: boolean;
  images: boolean | 'negotiated';
  /** `card`: the shell presents its own plan. `gate`: the hub holds it read-only. */
  plan: false | 'card' | 'gate';
  approval: 'http-hook' | 'jsonrpc-request' | 'acp-permission';
  subagents: boolean;
  parallel?: boolean;
  maxParallel?: number;
  alternateSendShortcut?: boolean;
}

export type ResolvedCaps = ShellCaps;

/** A conversation's options, handed to its shell with every turn. */
export interface HarnessOpts {
  speed?: string;
  ultra?: boolean;
  summary?: 'auto' | 'none';
  style?: string;
  fallback?: string;
  web?: 'off' | 'cached' | 'live';
  verbosity?: 'low' | 'medium' | 'high';
  planRun?: boolean;
}

export type OptKey = keyof HarnessOpts;
export type ModelFlag = 'fast' | 'ultra' | 'serviceTiers';
export type OptIcon = 'zap' | 'gauge' | 'scroll' | 'text' | 'shield' | 'sparkles' | 'globe';
export type OptChoices = { value: string; label: string }[] | 'modelServiceTiers' | 'otherModels';

export interface OptDescriptor {
  key: OptKey;
  control: 'switch' | 'select';
  label: string;
  note?: string;
  icon: OptIcon;
  group: 'main' | 'advanced';
  /** `thread`: chosen when a conversation starts, and fixed from then on. */
  scope: 'turn' | 'thread';
  needs?: { flag: ModelFlag; unmet: 'hide' | 'disable' };
  resetOnModel?: boolean;
  /** What a switch stores in place of true. */
  on?: string;
  /** The label of the entry that leaves the shell's own default in force. */
  inherit?: string;
  choices?: OptChoices;
}

export interface EffortDesc {
  /** Whether Ultra comes on top of the chosen effort or in its place. */
  ultra: 'extra' | 'replaces' | 'none';
  topCost?: { note: string; label: string };
}

type ByState = { missing: string } & Partial<Record<ShellState, string>>;

export interface InstallHint {
  when: ShellState[];
  command: string;
  title: ByState;
  body: ByState;
  after?: string;
  unsupported?: { platforms: string[]; body: string };
}

export interface CatalogShell {
  id: ShellId;
  name: string;
  order: number;
  /** The id of its glyph. */
  mark?: string;
  caps: ShellCaps;
  /** What the shell could do, but the hub has not wired up. */
  supports?: Partial<ShellCaps>;
  customModels?: boolean;
  /** The variable that names its configuration folder. */
  configEnv?: string;
  loginCommand?: string;
  opts: OptDescriptor[];
  effort: EffortDesc;
  stateText?: Partial<Record<ShellState, string>>;
  badgeText?: Record<string, string>;
  install?: InstallHint;
}

export interface ShellModel {
  /** `default` stands for the shell's own default. */
  id: string;
  name: string;
  efforts?: string[];
  default?: boolean;
  /** Which model `default` really is. */
  resolved?: string;
  tiers?: { id: string; name: string; description: string }[];
  flags?: Partial<Record<ModelFlag, boolean>>;
}

export type TierMap = Partial<Record<'small' | 'medium' | 'large' | 'max', string>>;

export interface ShellModels {
  models: ShellModel[];
  /** Names outside the list are accepted too. */
  custom?: boolean;
  defaultTiers?: TierMap;
}

/** Never with an address, an organisation or a token. */
export interface KvLogin {
  id: ShellId;
  state: 'in' | 'out' | 'unknown' | 'gateway';
  plan?: string;
  /** Its host name only. */
  gateway?: string;
}

export interface CmdEntry {
  name: string;
  desc: string;
  kind: 'cmd' | 'skill';
  src?: 'project' | 'user' | 'system';
  hint?: string;
  /** How the shell wants it written. */
  invoke?: string;
}

/** What the user has set for one shell. */
export interface KvShellSettings {
  /** The executable; no other is then looked for. */
  bin?: string;
  configDir?: string;
  /** Never a secret. */
  env?: Record<string, string>;
}

export interface KvSettingsReject {
  field: keyof KvShellSettings;
  reason: 'invalid' | 'missing' | 'secret' | 'secret_value' | 'blocked' | 'too_many';
  /** Of a variable. */
  name?: string;
}

export interface KvSaveResult {
  settings: KvShellSettings;
  rejected: KvSettingsReject[];
}

export interface CorvashRequests {
  /** Starts no process. */
  'corvash:catalog': () => CatalogShell[];
  'corvash:detect': (refresh?: boolean) => ShellInfo[];
  'corvash:models': (id: ShellId) => ShellModels;
  'corvash:login': () => KvLogin[];
  'corvash:commands': (id: ShellId, root: string) => CmdEntry[];
  'corvash:settings': () => Record<ShellId, KvShellSettings>;
  /** Replaces all of the shell's settings by what passes the checks, and detects it again. */
  'corvash:setSettings': (id: ShellId, settings: KvShellSettings) => KvSaveResult;
}

export const rights: Rights<CorvashRequests> = {
  'corvash:catalog': 'view',
  'corvash:detect': 'view',
  'corvash:models': 'view',
  'corvash:login': 'never',
  'corvash:commands': 'never',
  'corvash:settings': 'view',
  'corvash:setSettings': 'never',
};
