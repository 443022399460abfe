import { realpathSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { namesIn, statOf } from '../../regular-files/index.ts';
import { stripVerbatim } from '../processes/index.ts';

export const SESSION_ID = /^\w[\w-]{7,63}$/;
const SLUG_MAX = 200;

/** On Windows `HOME` may come from a POSIX shell, in a form that the system can't use. */
const homeOf = (env: NodeJS.ProcessEnv): string =>
  env[process.platform === 'win32' ? 'USERPROFILE' : 'HOME'] || homedir();

/** `env` is the shell's own, in which the folder from the settings already stands. */
export const claudeConfigDir = (env: NodeJS.ProcessEnv): string =>
  env.CLAUDE_CONFIG_DIR || join(homeOf(env), '.claude');

export const codexHome = (env: NodeJS.ProcessEnv): string => env.CODEX_HOME || join(homeOf(env), '.codex');

/** The name that Claude Code gives the folder for the sessions of a working folder. */
export function claudeSlug(folder: string): string {
  const path = stripVerbatim(folder);
  const slug = path.replace(/[^a-z\d]/gi, '-');
  if (slug.length <= SLUG_MAX) return slug;
  const hash = path.split('').reduce((sum, unit) => (sum * 31 + unit.charCodeAt(0)) | 0, 0);
  return `${slug.slice(0, SLUG_MAX)}-${Math.abs(hash).toString(36)}`;
}

/** A path that can't be resolved stays as it is. */
export function physical(path: string): string {
  try {
    return realpathSync.native(path);
  } catch {
    return path;
  }
}

export function claudeSessionFile(configDir: string, cwd: string, id: string): string {
  if (!SESSION_ID.test(id)) throw new Error('bad session id');
  return join(configDir, 'projects', claudeSlug(physical(cwd)), `${id}.jsonl`);
}

/** A session that has entered a working copy has moved to that folder's sessions, and is resumed from there. */
export function findClaudeSession(configDir: string, cwd: string, id: string): string | undefined {
  const own = claudeSessionFile(configDir, cwd, id);
  if (statOf(own)) return own;
  const projects = join(configDir, 'projects');
  return (namesIn(projects) ?? []).map((name) => join(projects, name, `${id}.jsonl`)).find((file) => statOf(file));
}
