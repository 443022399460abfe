import { statSync } from 'node:fs';
import { delimiter, isAbsolute, join, win32 } from 'node:path';
import { macToolsReady } from '@lumivane/runtime';

type Environment = NodeJS.ProcessEnv;

const isWindows = process.platform === 'win32';
/** These point git at another repository, or slip in settings or programs. */
const INJECTING =
  /^GIT_(DIR|WORK_TREE|INDEX_FILE|OBJECT_DIRECTORY|ALTERNATE_OBJECT_DIRECTORIES|NAMESPACE|COMMON_DIR|PREFIX|CONFIG|CONFIG_PARAMETERS|CONFIG_COUNT|EXEC_PATH|PROXY_COMMAND|[A-Z]+_PATHSPECS|CONFIG_(KEY|VALUE)_\d+)$/i;

const keyOf = (env: Environment, name: string) => Object.keys(env).find((key) => key.toUpperCase() === name);
const pathKey = (env: Environment): string => keyOf(env, 'PATH') ?? 'PATH';

export function isFile(path: string): boolean {
  try {
    return statSync(path).isFile();
  } catch {
    return false;
  }
}

/** Git asks for nothing under it, and speaks English, in which its progress is read. */
export function gitEnv(given: Environment = process.env): Environment {
  const env: Environment = {
    ...Object.fromEntries(Object.entries(given).filter(([name]) => !INJECTING.test(name))),
    GIT_TERMINAL_PROMPT: '0',
    GIT_ASKPASS: '',
    SSH_ASKPASS: '',
    GCM_INTERACTIVE: 'never',
    GIT_SSH_COMMAND: given.GIT_SSH_COMMAND || 'ssh -o BatchMode=yes',
    LANGUAGE: 'en',
  };
  if (isWindows) return env;
  const key = pathKey(env);
  const folders = env[key] ? env[key].split(delimiter) : [];
  const added = ['/opt/homebrew/bin', '/usr/local/bin'].filter((folder) => !folders.includes(folder));
  return { ...env, [key]: [...folders, ...added].join(delimiter) };
}

/** A git that was installed after the application's start is not on its search path. */
export function winGitCandidates(env: Environment): string[] {
  const read = (name: string) => env[keyOf(env, name) ?? name];
  const local = read('LOCALAPPDATA');
  const folders = [...['PROGRAMFILES', 'PROGRAMW6432', 'PROGRAMFILES(X86)'].map(read), local && `${local}\\Programs`];
  return [...new Set(folders.flatMap((folder) => (folder ? win32.join(folder, 'Git', 'cmd', 'git.exe') : [])))];
}

export interface GitSearch {
  env?: Environment;
  /** What macOS has in git's place. Run without the developer tools, it offers to install them. */
  shim?: string;
  toolsReady?: () => boolean;
}

export function findGit(search: GitSearch = {}): string | null {
  const { shim = process.platform === 'darwin' ? '/usr/bin/git' : undefined, toolsReady = macToolsReady } = search;
  const env = gitEnv(search.env);
  const onPath = (env[pathKey(env)] ?? '')
    .split(delimiter)
    .filter(isAbsolute)
    .flatMap((folder) => (isWindows ? ['git.exe', 'git.cmd'] : ['git']).map((name) => join(folder, name)));
  const candidates = new Set([...onPath, ...(isWindows ? winGitCandidates(env) : [])]);
  return [...candidates].find((path) => isFile(path) && (path !== shim || toolsReady())) ?? null;
}
