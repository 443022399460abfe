/*
 * Ranks the effects of tool calls for the rules: which names a rule may use, which riskier effects
 * an "ask" takes in as well, and which ones no rule can free from asking. COVERED is typed as a
 * full record, so a new effect won't compile until it has an entry there.
 */
import type { PermEffect } from '../../guard/index.ts';

/** For each effect the riskier ones that "always ask" means along with it. */
const COVERED: Record<PermEffect, readonly PermEffect[]> = {
  read_local: [],
  read_external: ['download', 'browser_open', 'network_private'],
  write_workspace: ['delete'],
  write_app: ['delete'],
  delete: [],
  exec_sandboxed: ['exec_net', 'exec_unsandboxed'],
  exec_net: ['exec_unsandboxed'],
  exec_unsandboxed: [],
  download: [],
  browser_view: ['browser_open', 'browser_interact', 'browser_commit'],
  browser_open: ['browser_interact', 'browser_commit'],
  browser_interact: ['browser_commit'],
  browser_commit: [],
  desktop_view: ['desktop_interact', 'desktop_commit', 'desktop_pointer'],
  desktop_interact: ['desktop_commit', 'desktop_pointer'],
  desktop_commit: ['desktop_pointer'],
  desktop_screen: [],
  desktop_pointer: [],
  mcp_read: ['mcp_write', 'outbound_message'],
  mcp_write: ['outbound_message'],
  outbound_message: [],
  network_private: [],
  memory_write: [],
  spawn: [],
  delegate: [],
  bot_admin: [],
  secret: [],
  payment: [],
  security_setting: [],
  persistence: [],
  internal: [],
};

/** All that a rule can name. */
export const EFFECTS = (Object.keys(COVERED) as PermEffect[]).filter((effect) => effect !== 'internal');

/**
 * `hasOwn` keeps inherited names such as "toString" from passing as effects.
 */
export const isEffect = (value: unknown): value is PermEffect =>
  typeof value === 'string' && Object.hasOwn(COVERED, value);

/**
 * Looks one step deep and doesn't count an effect as covering itself. `read_external` covers
 * `browser_open`, but not the `browser_interact` that `browser_open` covers, so indirect ones must
 * be listed too.
 */
export const effectCovers = (listed: string, effect: PermEffect): boolean =>
  isEffect(listed) && COVERED[listed].includes(effect);

/** The owner's word is needed each time, whatever a rule says. */
export const NEVER_ALLOWED: ReadonlySet<PermEffect> = new Set<PermEffect>([
  'bot_admin',
  'delegate',
  'desktop_commit',
  'desktop_pointer',
  'internal',
  'network_private',
  'payment',
  'persistence',
  'secret',
  'security_setting',
]);
