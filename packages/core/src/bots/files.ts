import type { ModelRef } from '../channels/index.ts';

/** `b_` and word characters or dashes: safe as part of a path. */
export type BotId = string;
export type RunId = string;
export type HostId = string;

export interface BotAvatar {
  shape: string;
  color: string;
}

/** Only this computer's own kind exists. */
export interface ComputerRef {
  kind: 'local';
}

/** A bot as its `bot.md` describes it. */
export interface BotDef {
  id: BotId;
  name: string;
  label?: string;
  avatar: BotAvatar;
  /** Its duties. */
  instructions: string;
  computer: ComputerRef;
  created: string;
  updated: string;
  rev: number;
  /** Since when it is the owner's primary bot. */
  primary?: string;
}

/** Names the one computer that runs a bot. */
export interface HostClaim {
  id: HostId;
  name: string;
  epoch: number;
}

/** A bot's card as its host knows it. */
export interface BotCard extends BotDef {
  host: HostClaim;
  /** Its files were changed outside the application, and the owner has not confirmed that yet. */
  externalEdit?: { file: string; at: number; hash: string };
}

export type MemoryTier = 'core' | 'archive';

export interface MemoryEntry {
  id: string;
  tier: MemoryTier;
  text: string;
  /** `YYYY-MM-DD`, or empty. */
  at: string;
  by: 'owner' | 'bot';
  /** Written after the bot had read outside content. */
  tainted?: boolean;
}

/** What an entry said before a bot changed or forgot it. */
export interface FormerMemory extends MemoryEntry {
  /** What it says since; nothing for one that was forgotten. */
  became?: string;
}

export interface BotMemory {
  botId: BotId;
  rev: number;
  entries: MemoryEntry[];
  /** What can be had back, the latest first. */
  former?: FormerMemory[];
  /** The hash of what somebody else has written and the owner has not confirmed yet. Told only of the shared one. */
  unconfirmed?: string;
}

export type BotPermMode = 'auto' | 'ask' | 'bypass';

/** What a bot may use at all. What is left out is on. */
export interface BotTools {
  mcp?: 'none' | string[];
  web?: boolean;
  screen?: boolean;
  desktop?: boolean;
  phone?: boolean;
  widget?: boolean;
}

/** The settings of one bot on the computer that runs it. */
export interface BotConfig {
  botId: BotId;
  model?: ModelRef;
  effort?: string;
  /** For runs that nobody watches. */
  unattendedModel?: ModelRef;
  /** Absent for `auto`. */
  permissions?: BotPermMode;
  tools: BotTools;
  notify: 'all' | 'needs-you' | 'off';
  /** Its work folder, absolute. */
  workspace: string;
  extraRead: string[];
  primaryChat?: string;
  /** Its place in the list of bots. */
  organize?: { pinned?: true; pinnedAt?: number; hidden?: true; section?: string };
}

/** A configuration that an earlier version wrote, in today's words. */
export function readConfig<Config extends Partial<BotConfig>>(stored: Config): Omit<Config, 'perm'> {
  const { perm, ...config } = stored as Config & { perm?: BotPermMode };
  return perm === undefined ? config : { permissions: perm, ...config };
}

/** What goes to another computer, also in the words of earlier versions: one may still run there. */
export const inAllWords = <Config extends Partial<BotConfig>>(config: Config): Config => ({
  ...config,
  perm: config.permissions ?? 'auto',
});

/** Also of a bot whose computer still has an earlier version. */
export const permissionsOf = (config: BotConfig): BotPermMode => readConfig(config).permissions ?? 'auto';
