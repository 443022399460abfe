import { normalizePerm } from '@lumivane/ai/guard';
import type { SessionConfig } from '@lumivane/core/channels';
import { forgetTrust } from '../approvals/index.ts';

export type DelegationLimits = Pick<SessionConfig, 'botReadOnly' | 'botEditOnly' | 'botTools'>;

/** By conversation, what a bot's task that runs in it may do. No window and no chat file can widen that. */
const held = new Map<string, DelegationLimits>();

/**
 * Holds until the function that it gives is called. Where the conversation was the user's own before, what they allowed
 * in it was not for a bot.
 */
export function holdDelegation(sid: string, limits: DelegationLimits, wasUsers = false): () => void {
  if (wasUsers) forgetTrust(sid);
  held.set(sid, limits);
  return () => void (held.get(sid) === limits && held.delete(sid));
}

/** The settings as far as a bot's delegation allows them. */
export function withinDelegation(sid: string, wished: SessionConfig): SessionConfig {
  const limits = held.get(sid);
  const config = limits ? { ...wished, ...limits } : wished;
  const { botEditOnly, botReadOnly, engine, harness } = config;
  if (engine === 'harness' && botEditOnly)
    throw new Error('Restricted file edits without Git require a Lumivane engine');
  if (engine === 'harness' && botReadOnly && harness?.shell !== 'codex')
    throw new Error('This shell has no verified read-only sandbox; choose Codex or a Lumivane engine');
  // Nobody sits at a bot's task who would have wanted that.
  const perm = limits && normalizePerm(config.perm) === 'bypass' ? 'auto' : config.perm;
  if (!botEditOnly && !botReadOnly) return { ...config, perm };
  return { ...config, auto: false, ultra: false, tiered: false, perm: botReadOnly ? 'plan' : perm };
}
