import { createHash } from 'node:crypto';
import { posix, win32 } from 'node:path';
import type { ShellIcon } from '@lumivane/core/channels';

interface ShellApp {
  mac: string[];
  /** Identifiers for Spotlight. */
  bundle: string[];
  win: [baseVariable: string, below: string][];
}

const local = (...paths: string[]): ShellApp['win'] => paths.map((path) => ['LOCALAPPDATA', path]);

/** Every path that is ever looked at comes from here; a page only names the shell. */
const SHELL_APPS: Record<string, ShellApp> = {
  claude: {
    mac: ['Claude.app'],
    bundle: ['com.anthropic.claudefordesktop'],
    win: local('AnthropicClaude/claude.exe', 'Programs/Claude/Claude.exe'),
  },
  codex: {
    mac: ['Codex.app', 'ChatGPT.app'],
    bundle: ['com.openai.codex', 'com.openai.chat'],
    win: local('Programs/Codex/Codex.exe', 'Programs/ChatGPT/ChatGPT.exe'),
  },
  antigravity: {
    mac: ['Antigravity.app'],
    bundle: ['com.google.antigravity'],
    win: [...local('Programs/Antigravity/Antigravity.exe'), ['ProgramFiles', 'Antigravity/Antigravity.exe']],
  },
  deepseek: { mac: ['DeepSeek Harness.app'], bundle: ['com.deepseek.dsh'], win: [] },
  cursor: { mac: ['Cursor.app'], bundle: ['com.todesktop.230313mzl4w4u92'], win: local('Programs/cursor/Cursor.exe') },
  gemini: { mac: ['Gemini.app'], bundle: [], win: [] },
};

/** The user may have installed it by then. */
const MISS_TTL_MS = 600_000;
const RENDER_TIMEOUT_MS = 5000;

export type Rendered = Omit<ShellIcon, 'v'>;

export interface IconDeps {
  platform: string;
  home: string;
  env: NodeJS.ProcessEnv;
  exists(path: string): boolean;
  /** Null when the path is gone. */
  mtime(path: string): number | null;
  mdfind(bundleId: string): Promise<string[]>;
  render(path: string): Promise<Rendered | null>;
  now(): number;
}

const validShellId = (id: unknown): id is string => typeof id === 'string' && Object.hasOwn(SHELL_APPS, id);

const isInstalled = (path: string) =>
  path.endsWith('.app') && !path.includes('/.Trash/') && !path.startsWith('/Volumes/');

export function createShellIcons({ platform, home, env, exists, mtime, mdfind, render, now }: IconDeps) {
  const cache = new Map<string, { key: string; icon: Rendered | null }>();
  const missingSince = new Map<string, number>();
  const loading = new Map<string, Promise<ShellIcon | null>>();

  async function locate({ mac, bundle, win }: ShellApp): Promise<string | undefined> {
    const firstOf = (paths: string[]) => paths.find((path) => exists(path));
    if (platform === 'win32')
      return firstOf(win.flatMap(([base, below]) => (env[base] ? win32.join(env[base], below) : [])));
    if (platform !== 'darwin') return undefined;
    let found = firstOf(mac.flatMap((name) => ['/', home].map((base) => posix.join(base, 'Applications', name))));
    for (const id of bundle) found ??= firstOf((await mdfind(id)).filter(isInstalled));
    return found;
  }

  /** An update that replaces files inside a bundle may leave the bundle's own time alone. */
  function stampOf(path: string): number | null {
    const own = mtime(path);
    return own !== null && path.endsWith('.app') ? Math.max(own, mtime(`${path}/Contents/Info.plist`) ?? own) : own;
  }

  function renderInTime(path: string): Promise<Rendered | null> {
    return new Promise((resolve) => {
      setTimeout(resolve, RENDER_TIMEOUT_MS, null).unref();
      render(path).then(resolve, () => resolve(null));
    });
  }

  async function find(id: string): Promise<ShellIcon | null> {
    const path = await locate(SHELL_APPS[id]!);
    const stamp = path ? stampOf(path) : null;
    if (!path || stamp === null) return null;
    const key = `${path}\0${stamp}`;
    if (cache.get(id)?.key !== key) cache.set(id, { key, icon: await renderInTime(path) });
    const { icon } = cache.get(id)!;
    return icon && { ...icon, v: createHash('sha1').update(key).digest('hex').slice(0, 12) };
  }

  async function load(id: string): Promise<ShellIcon | null> {
    const icon = await find(id).catch(() => null);
    loading.delete(id);
    if (icon) missingSince.delete(id);
    else missingSince.set(id, now());
    return icon;
  }

  return {
    async get(id: unknown): Promise<ShellIcon | null> {
      if (!validShellId(id) || now() - (missingSince.get(id) ?? -Infinity) < MISS_TTL_MS) return null;
      if (!loading.has(id)) loading.set(id, load(id));
      return loading.get(id)!;
    },
  };
}
