import { homedir } from 'node:os';
import { join } from 'node:path';
import { readRecord } from '../records/index.ts';

export const claudeConfigDir = (env: NodeJS.ProcessEnv): string =>
  env.CLAUDE_CONFIG_DIR || join(env.HOME || homedir(), '.claude');

/** The user's settings as Claude Code finds them in this environment. They may hold keys: take only what is needed. */
export const userSettings = (env: NodeJS.ProcessEnv): Record<string, unknown> =>
  readRecord(join(claudeConfigDir(env), 'settings.json')) ?? {};
