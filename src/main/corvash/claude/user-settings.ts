import { join } from 'node:path';
import { readRecord } from '../../records/index.ts';
import type { TurnRequest } from '../adapter/index.ts';
import { claudeConfigDir } from '../transcript/index.ts';

/** The user's settings as Claude Code finds them in this environment. They may hold keys: take only what is needed. */
export const userSettings = (env: NodeJS.ProcessEnv): Record<string, unknown> =>
  readRecord(join(claudeConfigDir(env), 'settings.json')) ?? {};

/** The settings files that the shell reads in this turn. */
export function settingsOf(env: NodeJS.ProcessEnv, { root, trust }: Pick<TurnRequest, 'root' | 'trust'>) {
  const ofProject = trust === 'plain' ? [] : ['settings.json', 'settings.local.json'];
  return [userSettings(env), ...ofProject.map((name) => readRecord(join(root, '.claude', name)) ?? {})];
}
