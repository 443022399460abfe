import type { SessionConfig } from '@lumivane/core/channels';
import { isVibeKey } from '../state/keys.ts';
import { platform } from '../state/platform.ts';
import { defaultPerm } from '../state/preferences.ts';
import { sessionOf } from '../state/store.ts';
import { configContributors } from './hooks.ts';

/** Null for a Zarize conversation that has no project yet. */
export function sessionConfigOf(key: string, overrides?: Partial<SessionConfig>): SessionConfig | null {
  const session = sessionOf(key);
  const vibe = isVibeKey(key);
  const root = vibe ? session.project : '';
  if (root === undefined || (vibe && !root)) return null;
  const { engine, harness, model, effort, ultra, tiered, ctxCap, botTools, botEditOnly, botReadOnly } = session;
  const config: SessionConfig = {
    root,
    mode: session.vibeMode ?? 'full',
    perm: session.perm ?? (vibe ? undefined : defaultPerm.get()),
    ...{ engine, harness, model, effort, ultra, tiered, ctxCap, botTools, botEditOnly, botReadOnly },
  };
  for (const contribute of configContributors) Object.assign(config, contribute(key, session));
  return { ...config, ...overrides };
}

export async function sendConfig(key: string): Promise<void> {
  const config = sessionConfigOf(key);
  if (config) await platform().agent.configure(key, config);
}
