import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { chmod, lstat, readdir, rm, rmdir } from 'node:fs/promises';
import { homedir, userInfo } from 'node:os';
import { delimiter, join, relative } from 'node:path';
import type { BotId } from '@lumivane/core/bots';
import { getFolder } from '@lumivane/runtime';
import { commandShell } from '../../commands/index.ts';
import { realOf } from '../../workspace/index.ts';
import { temporaryFolder, within } from './folders.ts';

const isWindows = process.platform === 'win32';
const KEPT = new Set(
  isWindows
    ? [
        'systemroot',
        'systemdrive',
        'windir',
        'comspec',
        'pathext',
        'username',
        'number_of_processors',
        'processor_architecture',
        'os',
        'nodefaultcurrentdirectoryinexepath',
      ]
    : ['shell', 'term', 'user', 'lang'],
);

const TOOLCHAINS =
  /^(?:\.nvm\/versions\/node\/[^/]+|\.pyenv\/versions\/[^/]+|\.cargo\/bin|\.bun\/bin|\.deno\/bin|miniconda3|anaconda3|miniforge3|mambaforge)(?=\/|$)/;

const searchPath = () => (process.env.PATH ?? '').split(delimiter).filter(Boolean);

/** Below the home folder, what the user's own search path takes compilers and interpreters from. */
export function toolchainFolders(): string[] {
  const home = homedir();
  const found = searchPath().flatMap((entry) => TOOLCHAINS.exec(relative(home, entry))?.[0] ?? []);
  return [...new Set(found)].map((name) => join(home, name));
}

let developerFolder: string | null | undefined;

/** Where macOS has its developer tools, whose stand-ins in `/usr/bin` would write a shared cache. */
export function developerTools(): string | null {
  if (developerFolder === undefined) {
    developerFolder = null;
    if (process.platform === 'darwin')
      try {
        developerFolder =
          execFileSync('/usr/bin/xcode-select', ['-p'], { encoding: 'utf8', timeout: 3000 }).trim() || null;
      } catch {}
  }
  return developerFolder;
}

function botPath(): string {
  const toolchains = toolchainFolders();
  const home = homedir();
  const allowed = (entry: string) => !within(entry, home) || toolchains.some((folder) => within(entry, folder));
  const entries = ['/opt/homebrew/bin', '/usr/local/bin', ...searchPath(), '/usr/bin', '/bin', '/usr/sbin', '/sbin'];
  const tools = developerTools();
  const first = entries.indexOf('/usr/bin');
  const all = tools ? entries.toSpliced(first, 0, join(tools, 'usr/bin')) : entries;
  return [...new Set(all.filter(allowed))].join(delimiter);
}

function emptyConfig(): string {
  if (!isWindows) return '/dev/null';
  const file = join(getFolder('userData'), 'bots', 'empty.cfg');
  try {
    writeFileSync(file, '');
    return file;
  } catch {
    return 'NUL';
  }
}

const emptyHomes = () => join(getFolder('userData'), 'bots', 'empty-home');

/** A new one for each run, since what runs outside a sandbox may fill it for the next. */
function emptyHome(): string {
  const name = `${Date.now().toString(36)}-${Math.random().toString(36).slice(2, 8)}`;
  const folder = join(emptyHomes(), name);
  try {
    mkdirSync(folder, { recursive: true });
    return folder;
  } catch {
    return '/var/empty';
  }
}

/** What is only downloaded. All else may be looked for, or used by a project, such as the Python that uv puts into `.local`. */
const CACHES = ['.cache', '.npm', '.m2', '.gradle', 'go'];

/** Before any command runs: package managers leave gigabytes in their home, some of it in read-only folders. */
export async function clearHomes(): Promise<void> {
  const all = emptyHomes();
  const homes = existsSync(all) ? readdirSync(all, { withFileTypes: true }) : [];
  for (const { name } of homes.filter((home) => home.isDirectory() && /^[0-9a-z]{8}-[0-9a-z]{1,6}$/.test(home.name))) {
    const home = join(all, name);
    for (const cache of (await readdir(home)).filter((one) => CACHES.includes(one))) {
      const place = join(home, cache);
      if ((await lstat(place)).isDirectory()) {
        await chmod(place, 0o700);
        for (const entry of await readdir(place, { recursive: true, withFileTypes: true }))
          if (entry.isDirectory()) await chmod(join(entry.parentPath, entry.name), 0o700);
      }
      await rm(place, { recursive: true, force: true });
    }
    await rmdir(home).catch(() => {});
  }
}

/** Settings that go before those of a repository. */
function gitSettings(settings: Record<string, string>): Record<string, string> {
  const pairs = Object.entries(settings).flatMap(([name, value], n) => [
    [`GIT_CONFIG_KEY_${n}`, name],
    [`GIT_CONFIG_VALUE_${n}`, value],
  ]);
  return { GIT_CONFIG_COUNT: String(pairs.length / 2), ...Object.fromEntries(pairs) };
}

/** What a bot may have planted in folders that it can write is not read by a command that the owner has allowed. */
function hardened(): NodeJS.ProcessEnv {
  const empty = emptyConfig();
  const everywhere = {
    GIT_CONFIG_GLOBAL: empty,
    npm_config_userconfig: empty,
    PYTHONNOUSERSITE: '1',
    PIP_CONFIG_FILE: isWindows ? 'nul' : '/dev/null',
  };
  if (isWindows) return everywhere;
  const home = emptyHome();
  return {
    ...everywhere,
    HOME: home,
    XDG_CONFIG_HOME: join(home, '.config'),
    CARGO_HOME: join(home, '.cargo'),
    GIT_PAGER: 'cat',
    ...gitSettings({ 'core.fsmonitor': 'false', 'core.hooksPath': '/dev/null' }),
  };
}

/** All that a bot's process gets to know of its surroundings: none of the application's own variables, which may hold keys. */
export function botEnvironment(
  bot: BotId,
  own: string,
  extra: Record<string, string> = {},
  isOutside = false,
): NodeJS.ProcessEnv {
  const kept = Object.fromEntries(
    Object.entries(process.env).filter(([name]) => KEPT.has(name.toLowerCase()) || name.startsWith('LC_')),
  );
  const temporary = realOf(temporaryFolder(bot));
  const cache = join(own, '.cache');
  const caches = { XDG_CACHE_HOME: cache, npm_config_cache: join(cache, 'npm'), PIP_CACHE_DIR: join(cache, 'pip') };
  const places = isWindows
    ? {
        HOME: own,
        USERPROFILE: own,
        TEMP: temporary,
        TMP: temporary,
        APPDATA: join(own, 'AppData', 'Roaming'),
        LOCALAPPDATA: join(own, 'AppData', 'Local'),
      }
    : { HOME: own, TMPDIR: temporary, ZDOTDIR: '/var/empty' };
  const unix = {
    LANG: kept.LANG ?? 'en_US.UTF-8',
    SHELL: kept.SHELL ?? commandShell(),
    USER: kept.USER ?? userInfo().username,
    // The sandbox tells of no changed files, so watchers must look.
    CHOKIDAR_USEPOLLING: '1',
    WATCHPACK_POLLING: 'true',
  };
  return {
    ...kept,
    PATH: isWindows ? (process.env.PATH ?? '') : botPath(),
    ...(isWindows ? {} : unix),
    ...caches,
    ...extra,
    ...places,
    ...(isOutside && hardened()),
  };
}
