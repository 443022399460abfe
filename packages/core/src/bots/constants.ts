import type { BotLimits, HostSettings } from './host.ts';

/** The device of this computer's own windows. */
export const LOCAL_DEVICE = 'local';
/** The memory that all bots share, in place of a bot's id. */
export const SHARED_MEMORY = '_shared';
/** Owns the group chats. A well-formed bot id that no bot is ever given. */
export const GROUP_OWNER = 'b_group';

const SECOND = 1000;
const MINUTE = 60 * SECOND;

export const BOT_MS = {
  /** Without input for this long, nobody counts as sitting at this computer. */
  idle: 5 * MINUTE,
  /** Crashes within it count towards safe mode. */
  safeWindow: 30 * MINUTE,
  push: 2 * MINUTE,
  pushGap: 5 * MINUTE,
  /** A paused run that waits for longer is reminded of. */
  remind: 24 * 60 * MINUTE,
  /** A routine that is later than this is skipped. */
  maxLate: 6 * 60 * MINUTE,
  mcp: 2 * MINUTE,
  browser: 30 * SECOND,
} as const;

export const BOT_MAX = {
  /** In characters, after white space is normalised. */
  name: 40,
  instructions: 50_000,
  approvalDetail: 20_000,
  rules: 200,
  ruleText: 500,
  cardTags: 4,
  memoryText: 500,
  memoryEntries: 500,
  memoryCoreBytes: 16_000,
  sharedMemoryBytes: 8_000,
  secretValue: 512,
  auditArgs: 50,
  safeCrashes: 3,
  /** The notes to the owner speak of two. */
  quarantineCrashes: 2,
  downloadBytes: 512 * 1024 * 1024,
  redirects: 5,
} as const;

export const DEFAULT_LIMITS: BotLimits = {
  approvalExpiryMin: 30,
  routine: { maxRunsPerHour: 12, failStreakPause: 3, minEveryMin: 15 },
};

export const DEFAULT_HOST_SETTINGS: Omit<HostSettings, 'name'> = {
  dedicated: false,
  notify: { needsYou: true, result: true, problem: true },
  auditDays: 365,
};
