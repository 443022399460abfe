import { existsSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { delimiter } from 'node:path';
import { spawn } from '@lydell/node-pty';

const TERMINAL_TYPE = 'xterm-256color';
const isWindows = process.platform === 'win32';

function loginShell(): [program: string, args: string[]] {
  if (isWindows) return ['powershell.exe', ['-NoLogo']];
  const { SHELL } = process.env;
  return [SHELL && existsSync(SHELL) ? SHELL : process.platform === 'darwin' ? '/bin/zsh' : '/bin/bash', ['-l']];
}

/** `npm start` puts the application's own programs first, its Node among them. */
const withoutOwnPrograms = (path = '') =>
  path
    .split(delimiter)
    .filter((folder) => !/[\\/]node_modules[\\/](\.bin|.*node-gyp-bin)$/.test(folder))
    .join(delimiter);

function shellEnvironment(): NodeJS.ProcessEnv {
  // What steers this application, or the npm that started it, would mislead programs that are run from the shell.
  const inherited = Object.entries(process.env)
    .filter(([name]) => !/^(KQ_|npm_|NODE_OPTIONS$)/.test(name))
    .map(([name, value]) => [name, /^path$/i.test(name) ? withoutOwnPrograms(value) : value]);
  const { LANG, LC_ALL, LC_CTYPE } = process.env;
  return {
    ...Object.fromEntries(inherited),
    TERM: TERMINAL_TYPE,
    COLORTERM: 'truecolor',
    TERM_PROGRAM: 'Lumivane',
    // Without a locale, Chinese shows as question marks. Not every Linux has the American one.
    ...(!isWindows &&
      !LANG &&
      !LC_ALL &&
      !LC_CTYPE && { LANG: process.platform === 'darwin' ? 'en_US.UTF-8' : 'C.UTF-8' }),
  };
}

function folderOrHome(folder: unknown): string {
  try {
    if (typeof folder === 'string' && statSync(folder).isDirectory()) return folder;
  } catch {}
  return homedir();
}

/** The user's login shell in a pseudo-terminal. */
export function startShell(folder: unknown, cols: number, rows: number) {
  const cwd = folderOrHome(folder);
  return { cwd, pty: spawn(...loginShell(), { name: TERMINAL_TYPE, cwd, cols, rows, env: shellEnvironment() }) };
}
