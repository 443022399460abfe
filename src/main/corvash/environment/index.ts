// A shell's children get what the user has in a terminal, and nothing of the application's own.
import { mergeWinPath } from './windows-path.ts';

export { mergeWinPath, readRegistryPath } from './windows-path.ts';

type Env = NodeJS.ProcessEnv;

/** Inherited when the application was started from inside an agent's session; a shell would take itself for nested. */
export const HOST_SESSION_VARS = [
  'CLAUDECODE',
  'CLAUDE_CODE_SESSION_ID',
  'CLAUDE_CODE_ENTRYPOINT',
  'CLAUDE_CODE_EXECPATH',
  'CLAUDE_CODE_SSE_PORT',
  'CLAUDE_AGENT_SDK_VERSION',
  'CODEX_THREAD_ID',
  'CODEX_SANDBOX',
  'CODEX_SANDBOX_NETWORK_DISABLED',
  'CODEX_INTERNAL_ORIGINATOR_OVERRIDE',
];

/** Switches of the application, of its runtime and of development builds. */
export const OWN_VARIABLE = /^(?:(?:ELECTRON|KQ|LUMIVANE|MOCK|VITE)_|NODE_(?:OPTIONS|COMPILE_CACHE)$)/;

const isDropped = (name: string) => name === 'NODE_ENV' || HOST_SESSION_VARS.includes(name) || OWN_VARIABLE.test(name);
const isWinPath = (name: string) => name.toLowerCase() === 'path';

/** Where `npm start` puts the application's own Node, in front of the user's. */
const isOwnPrograms = (folder: string) => /\/node_modules\/\.bin$/.test(folder);

export function pathOf(env: Env, platform: string = process.platform): string | undefined {
  if (platform !== 'win32') return env.PATH;
  return env.Path ?? Object.entries(env).find(([name]) => isWinPath(name))?.[1];
}

/** `loginPath` goes in front of the PATH; `extra` is laid over everything. */
export function shellEnv(
  base: Env = process.env,
  loginPath = '',
  extra: Record<string, string> = {},
  platform: string = process.platform,
): Record<string, string> {
  const kept = Object.entries(base).filter(
    (entry): entry is [string, string] => entry[1] !== undefined && !isDropped(entry[0]),
  );
  if (platform !== 'win32') {
    const folders = [...new Set(`${loginPath}:${base.PATH ?? ''}`.split(':').filter(Boolean))];
    const usersFirst = [...folders.filter((folder) => !isOwnPrograms(folder)), ...folders.filter(isOwnPrograms)];
    return { ...Object.fromEntries(kept), PATH: usersFirst.join(':'), ...extra };
  }
  const paths = kept.filter(([name]) => isWinPath(name)).map(([, value]) => value);
  const others = kept.filter(([name]) => !isWinPath(name));
  return { ...Object.fromEntries(others), Path: mergeWinPath(loginPath, paths.join(';')), ...extra };
}

/** The user's exceptions from the proxy, and loopback: a shell calls us there, with a token that a proxy could read. */
export function directLoopback({ NO_PROXY = '', no_proxy = '' }: Env): { NO_PROXY: string; no_proxy: string } {
  const hosts = new Set([...`${NO_PROXY},${no_proxy}`.split(/[\s,]+/).filter(Boolean), '127.0.0.1']);
  // A star counts only when it stands alone.
  const direct = hosts.has('*') ? '*' : [...hosts].join(',');
  return { NO_PROXY: direct, no_proxy: direct };
}

export const winHide = (platform: string = process.platform): { windowsHide?: true } =>
  platform === 'win32' ? { windowsHide: true } : {};

/** The child leads a process group, so that a stop reaches all that it has started. */
export const spawnOpts = (cwd: string | undefined, env: Env, loginPath?: string) => ({
  cwd,
  env: shellEnv(env, loginPath),
  stdio: ['pipe', 'pipe', 'pipe'] as ['pipe', 'pipe', 'pipe'],
  detached: process.platform !== 'win32',
  ...winHide(),
});
