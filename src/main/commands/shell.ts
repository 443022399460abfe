import { existsSync } from 'node:fs';
import { basename, delimiter, isAbsolute, join } from 'node:path';
import { NO_PROGRAMS_FROM_FOLDER, powershellPath, windowsProgram } from '@lumivane/runtime';

const isWindows = process.platform === 'win32';

/** What steers this application or the npm that started it, and would mislead other programs. */
const OWN_VARIABLE = /^(?:npm_|(?:NODE_(?:OPTIONS|ENV|COMPILE_CACHE)|NoDefaultCurrentDirectoryInExePath)$)/;

/** `npm start` puts the application's own programs first, its Node among them. */
const withoutOwnPrograms = (path = '') =>
  path
    .split(delimiter)
    .filter((folder) => !/[\\/]node_modules[\\/](\.bin|.*node-gyp-bin)$/.test(folder))
    .join(delimiter);

/** The environment that the application was started in, for whatever runs in the user's name. */
export const userEnvironment = (): NodeJS.ProcessEnv =>
  Object.fromEntries(
    Object.entries(process.env)
      .filter(([name]) => !OWN_VARIABLE.test(name))
      .map(([name, value]) => [name, /^path$/i.test(name) ? withoutOwnPrograms(value) : value]),
  );

let userPath: string[] = [];

/** What the user's own terminal searches. */
export function setUserPath(path: string): void {
  userPath = withoutOwnPrograms(path).split(delimiter).filter(isAbsolute);
}

/**
 * For what nobody has typed. An application started from the desktop lacks the folders where package managers put their
 * programs. One started from a terminal has them, perhaps behind others that were chosen there.
 */
export function commandEnvironment(): NodeJS.ProcessEnv {
  const env = userEnvironment();
  if (isWindows) return { ...env, ...NO_PROGRAMS_FROM_FOLDER };
  const given = (env.PATH || '/usr/bin:/bin').split(delimiter);
  const usersFirst = userPath.every((folder) => given.includes(folder)) ? [] : userPath;
  const folders = new Set([...usersFirst, '/opt/homebrew/bin', '/usr/local/bin', ...given]);
  return { ...env, PATH: [...folders].join(delimiter) };
}

/** Where a program is installed. Relative folders of the search path would let a project bring its own. */
export function findProgram(name: string): string | undefined {
  const usual = isWindows ? [] : ['/opt/homebrew/bin', '/usr/local/bin', '/usr/bin'];
  return [...usual, ...(process.env.PATH ?? '').split(delimiter).filter(isAbsolute)]
    .map((folder) => join(folder, isWindows ? `${name}.exe` : name))
    .find(existsSync);
}

/** All programs of a name: those on the user's own search path, then those in some further folders. */
export const installed = (name: string, furtherFolders: string[]): string[] =>
  [...(process.env.PATH ?? '').split(delimiter), ...furtherFolders]
    .filter(isAbsolute)
    .map((folder) => join(folder, isWindows ? `${name}.exe` : name))
    .filter(existsSync);

export const which = (name: string, furtherFolders: string[]): string | undefined => installed(name, furtherFolders)[0];

/**
 * What a command's first word starts on Windows, where a search would begin in the working folder. A name that is nowhere
 * on the search path gives a file that isn't there.
 */
export function programFile(command: string, env: NodeJS.ProcessEnv, platform = process.platform): string {
  if (platform !== 'win32' || /[\\/:]/.test(command)) return command;
  const variable = (name: string) => Object.entries(env).find(([key]) => key.toUpperCase() === name)?.[1];
  const endings = (variable('PATHEXT') || '.EXE;.CMD;.BAT').split(';');
  const names = [...(/\.\w+$/.test(command) ? [command] : []), ...endings.map((ending) => command + ending)];
  const folders = (variable('PATH') ?? '').split(';').filter(isAbsolute);
  const files = folders.flatMap((folder) => names.map((name) => join(folder, name)));
  return files.find(existsSync) ?? windowsProgram(command);
}

let shell: string | undefined;

export function commandShell(): string {
  shell ??= isWindows
    ? (findProgram('pwsh') ?? powershellPath())
    : (['/bin/zsh', '/bin/bash'].find(existsSync) ?? '/bin/sh');
  return shell;
}

/** The name by which the model is told which shell it writes for. */
export const commandShellName = (): string => (isWindows ? 'PowerShell' : basename(commandShell()));
