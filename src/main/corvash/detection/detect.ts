import { homedir } from 'node:os';
import type { ShellInfo } from '@lumivane/core/channels';
import type { ShellAdapter } from '../adapter/index.ts';
import { compatEntryOf, compatOf, parseVersion, type ShellMeta } from '../catalog/index.ts';
import { pathOf, shellEnv } from '../environment/index.ts';
import { runProgram } from '../queries/index.ts';
import { loginPath } from './login-path.ts';
import { fallbackDirs, findShell, inHome, type Machine, realWinIo, usablePath } from './search.ts';

export interface DetectOpts extends Partial<Machine> {
  /** From the settings: the only candidate. */
  bin?: string;
  isPackaged?: boolean;
  env?: NodeJS.ProcessEnv;
  /** Searched in place of both PATHs and the fallback folders. */
  dirs?: string[];
  timeout?: number;
}

/** The path that rules out any search. In a packaged build no variable can send the hub to another program. */
export const explicitPath = (meta: ShellMeta, { bin, isPackaged, env = process.env }: DetectOpts): string | undefined =>
  bin || (!isPackaged && env[meta.overrideEnv]) || undefined;

const separatorOn = (platform: string) => (platform === 'win32' ? ';' : ':');

async function searchList(meta: ShellMeta, env: NodeJS.ProcessEnv, { home, platform }: Machine) {
  const paths = [await loginPath(), pathOf(env, platform)];
  return [
    ...paths.flatMap((path) => path?.split(separatorOn(platform)) ?? []),
    ...fallbackDirs(home, platform, env),
    ...(platform === 'darwin' ? inHome(meta.macBinDirs ?? [], home) : []),
  ].filter(Boolean);
}

/** Runs nothing but the login shell, `--version` and the adapter's probe. Every failure is a state. */
export async function detectShell(
  { meta, probe }: Pick<ShellAdapter, 'meta' | 'probe'>,
  options: DetectOpts = {},
): Promise<ShellInfo> {
  const { env = process.env, timeout = 5000, home = homedir(), platform = process.platform } = options;
  const machine = { home, platform, winIo: options.winIo ?? realWinIo };
  const badges = meta.envBadges?.filter((entry) => env[entry.env]).map(({ badge }) => badge);
  const missing: ShellInfo = { id: meta.id, name: meta.name, state: 'missing', ...(badges && { badges }) };
  if (meta.unsupportedPlatforms?.includes(platform)) return missing;

  const explicit = explicitPath(meta, options);
  const named = explicit && usablePath(explicit, meta, machine);
  if (explicit && !named) return missing;
  const dirs = options.dirs ?? (await searchList(meta, env, machine));
  const path = named || findShell(meta, dirs, machine);
  if (!path) return missing;

  // A shell from npm is a script that needs `node` from these folders, also when its own path was given.
  const childEnv = shellEnv(env, dirs.join(separatorOn(platform)), {}, platform);
  const { ok, stdout } = await runProgram(path, ['--version'], { env: childEnv, timeout });
  const version = ok && parseVersion(stdout);
  if (!version) return { ...missing, state: 'broken', path };

  const info = { ...missing, path, version, ...compatOf(compatEntryOf(meta), version) };
  const probed = await probe?.(path, childEnv, timeout);
  if (!probed) return info;
  if (!probed.ok) return { ...info, state: probed.state ?? 'broken', tested: false };
  return {
    ...info,
    ...(probed.extra && { extra: probed.extra }),
    ...(probed.badges && { badges: [...(badges ?? []), ...probed.badges] }),
  };
}
