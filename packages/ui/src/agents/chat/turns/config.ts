/*
 * Puts together the settings that a conversation's agent runs with from its session, and passes
 * them to the platform's agent, except for a phone hub key, which goes to pushHubSettings.
 */
import type { SessionConfig } from '@lumivane/core/channels';
import { defaultPerm, isVibeKey, platform, sessionOf } from '../state/index.ts';
import { isOnPhoneHub, pushHubSettings } from './phone-hub.ts';

/** Null for a Zarize conversation that has no project yet. */
export function sessionConfigOf(key: string, overrides?: Partial<SessionConfig>): SessionConfig | null {
  const session = sessionOf(key);
  const vibe = isVibeKey(key);
  const root = vibe ? session.project : '';
  // For other keys the root is an empty string, which is not undefined, so a missing project ends
  // in null for vibe keys alone.
  if (root === undefined || (vibe && !root)) return null;
  const { engine, harness, model, effort, ultra, tiered, ctxCap, botTools, botEditOnly, botReadOnly } = session;
  const { music, audio, auto } = session;
  const config: SessionConfig = {
    root,
    mode: session.vibeMode ?? 'full',
    perm: session.perm ?? (vibe ? undefined : defaultPerm.get()),
    ...{ engine, harness, model, effort, ultra, tiered, ctxCap, botTools, botEditOnly, botReadOnly },
    ...(music && { music: { path: music }, audio, auto }),
  };
  // Spread last, so an override that is present as undefined also replaces the session's value.
  return { ...config, ...overrides };
}

export async function sendConfig(key: string): Promise<void> {
  if (isOnPhoneHub(key)) return pushHubSettings(key);
  const config = sessionConfigOf(key);
  if (config) await platform().agent.configure(key, config);
}
