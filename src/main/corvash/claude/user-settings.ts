import { join } from 'node:path';
import { readRecord } from '../records/index.ts';
import { claudeConfigDir } from '../transcript/index.ts';

/** The user's settings as Claude Code finds them in this environment. They may hold keys: take only what is needed. */
export const userSettings = (env: NodeJS.ProcessEnv): Record<string, unknown> =>
  readRecord(join(claudeConfigDir(env), 'settings.json')) ?? {};
