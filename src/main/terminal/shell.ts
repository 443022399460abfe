import { execFileSync } from 'node:child_process';
import { existsSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { tx } from '@lumivane/core/i18n';
import { powershellPath } from '@lumivane/runtime';
import { spawn } from '@lydell/node-pty';
import { userEnvironment } from '../commands/index.ts';

const TERMINAL_TYPE = 'xterm-256color';
const NOTICE = 'LUMIVANE_NOTICE';
const isWindows = process.platform === 'win32';

/** `notice` names a variable with words that the shell is to begin with. */
function loginShell(notice?: string): [program: string, args: string[]] {
  if (isWindows)
    return [powershellPath(), ['-NoLogo', ...(notice ? ['-NoExit', '-Command', `Write-Warning $env:${notice}`] : [])]];
  const { SHELL } = process.env;
  return [SHELL && existsSync(SHELL) ? SHELL : process.platform === 'darwin' ? '/bin/zsh' : '/bin/bash', ['-l']];
}

function shellEnvironment(): NodeJS.ProcessEnv {
  const inherited = Object.entries(userEnvironment()).filter(([name]) => !name.startsWith('KQ_'));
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

function isFolder(path: unknown): path is string {
  try {
    return typeof path === 'string' && statSync(path).isDirectory();
  } catch {
    return false;
  }
}

/** Whether another process than the shell has the terminal. Windows can't tell. */
export function isShellBusy(shell: number): boolean {
  if (isWindows) return false;
  try {
    const [group, foreground] = execFileSync('ps', ['-o', 'pgid=,tpgid=', '-p', String(shell)], { encoding: 'utf8' })
      .trim()
      .split(/\s+/);
    return group !== foreground;
  } catch {
    return false;
  }
}

/**
 * The user's login shell in a pseudo-terminal. Without the folder it starts in the home folder, and `notice` says so to
 * whoever is about to type `rm`.
 */
export function startShell(folder: unknown, cols: number, rows: number) {
  const cwd = isFolder(folder) ? folder : homedir();
  const options = { name: TERMINAL_TYPE, cwd, cols, rows, env: shellEnvironment() };
  if (!folder || cwd === folder) return { cwd, notice: '', pty: spawn(...loginShell(), options) };
  const warning = tx('找不到文件夹 {folder}，终端开在了 {cwd}', { folder: String(folder), cwd });
  // Windows clears the screen when a shell starts, so there the shell has to say it.
  if (isWindows) {
    const env = { ...options.env, [NOTICE]: warning };
    return { cwd, notice: '', pty: spawn(...loginShell(NOTICE), { ...options, env }) };
  }
  const plain = warning.replace(/\p{Cc}/gu, '');
  return { cwd, notice: `\x1b[33m${plain}\x1b[0m\r\n`, pty: spawn(...loginShell(), options) };
}
