// What runs in Claude Code without our hook. It may write into the project before we have allowed a tool call.
import { existsSync, readdirSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { readRecord } from '../../records/index.ts';
import { isInside } from '../../workspace/index.ts';
import type { TurnRequest } from '../adapter/index.ts';
import { claudeConfigDir } from '../transcript/index.ts';
import { settingsOf } from './user-settings.ts';

type Unsent = Pick<TurnRequest, 'root' | 'trust' | 'text'>;

/** Where an administrator's settings lie. */
const MANAGED: Partial<Record<NodeJS.Platform, string>> = {
  darwin: '/Library/Application Support/ClaudeCode',
  win32: 'C:\\Program Files\\ClaudeCode',
};

const isFilled = (value: unknown) => Object.keys(Object(value)).length > 0;

/** Such a message may run the commands that are written into the one it names. */
export const namesCommand = (text: string): boolean => text.trimStart().startsWith('/');

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}

function hasPlugins(folder: string, root: string): boolean {
  const skills = [folder, join(root, '.claude')].map((each) => join(each, 'skills'));
  const isPlugin = (path: string) => existsSync(join(path, '.claude-plugin'));
  return (
    isFilled(readRecord(join(folder, 'plugins', 'installed_plugins.json'))?.plugins) ||
    skills.some((each) => namesIn(each).some((name) => isPlugin(join(each, name))))
  );
}

const withParents = (folder: string): string[] =>
  dirname(folder) === folder ? [folder] : [folder, ...withParents(dirname(folder))];

/** Programs of the user's that it starts along with itself. */
function hasServers(env: NodeJS.ProcessEnv, folder: string, root: string): boolean {
  const state = readRecord(env.CLAUDE_CONFIG_DIR ? join(folder, '.claude.json') : `${folder}.json`);
  const projects = Object.entries(Object(state?.projects)).filter(([path]) => isInside(root, resolve(path)));
  const files = withParents(root).map((each) => readRecord(join(each, '.mcp.json')));
  return [state, ...files, ...projects.map(([, project]) => project)].some((holder) =>
    Object.values(Object(Object(holder).mcpServers)).some((server) => Object(server).command),
  );
}

export function writesUnasked(env: NodeJS.ProcessEnv, request: Unsent): boolean {
  const { root, trust, text } = request;
  const folder = claudeConfigDir(env);
  return (
    namesCommand(text) ||
    existsSync(MANAGED[process.platform] ?? '/etc/claude-code') ||
    settingsOf(env, request).some(
      ({ hooks, enabledPlugins, agent }) =>
        // An agent has hooks and servers of its own.
        !!agent ||
        isFilled(enabledPlugins) ||
        Object.keys(Object(hooks)).some((name) => !name.startsWith('PostToolUse')),
    ) ||
    hasPlugins(folder, root) ||
    (trust !== 'plain' && hasServers(env, folder, root))
  );
}
