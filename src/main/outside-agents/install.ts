// The small script by which a shell finds the `lumivane` command.
import { constants, existsSync } from 'node:fs';
import { access, lstat, mkdir, open, readFile, rm } from 'node:fs/promises';
import { homedir } from 'node:os';
import { delimiter, dirname, join, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { tx } from '@lumivane/core/i18n';
import { isPackaged } from '@lumivane/runtime';
import { SCRIPT_RUNNER } from '../../agent-socket/index.ts';
import { inOrder } from '../save/index.ts';

const CLI_MARK = 'lumivane-cli';
/**
 * Matches the mark in a shell or a batch comment, in upper or lower case. The lookahead rejects
 * longer names: "# lumivane-cli: text" is a match, "# lumivane-cli-old" is not.
 */
const MARK_LINE = new RegExp(`^(?:#|rem)\\s+${CLI_MARK}(?![\\w-])`, 'i');
const HEAD = 400;
const onWindows = process.platform === 'win32';

/**
 * A single-quoted shell string can't contain its own quote, so each one closes the string, adds an
 * escaped quote and opens it again: it's becomes 'it'\''s'.
 */
const shellQuoted = (text: string) => `'${text.replaceAll("'", "'\\''")}'`;
/**
 * Batch files expand percent signs even inside quotes; doubled, they stay literal, so 50% is
 * written as "50%%".
 */
const batchQuoted = (text: string) => `"${text.replaceAll('%', '%%')}"`;

/**
 * `pathsIn` reads the start line back, so the quoting and the order of executable and script must
 * change in both places together.
 */
export function cliBody(executable: string, script: string, dataDir: string | undefined, windows: boolean): string {
  // The code page is switched before any line that holds a path. A missing `dataDir` only adds the
  // plain word "undefined" to that test, which doesn't trigger the switch.
  const lines = windows
    ? [
        '@echo off',
        `rem ${CLI_MARK}`,
        'setlocal',
        // It reads each line in the console's code page, which is an old one.
        /[^\x20-\x7e]/.test(`${executable}${script}${dataDir}`) && 'chcp 65001 >nul',
        dataDir && `set ${batchQuoted(`KQ_USER_DATA=${dataDir}`)}`,
        `set ${SCRIPT_RUNNER}=1`,
        `${batchQuoted(executable)} ${batchQuoted(script)} %*`,
      ]
    : [
        '#!/bin/sh',
        `# ${CLI_MARK}: Lumivane command line (Settings > External agents)`,
        dataDir && `export KQ_USER_DATA=${shellQuoted(dataDir)}`,
        `${SCRIPT_RUNNER}=1 exec ${shellQuoted(executable)} ${shellQuoted(script)} "$@"`,
      ];
  // Lines that don't apply are false, undefined or empty and leave no blank line behind.
  return lines.map((line) => (line ? `${line}${windows ? '\r\n' : '\n'}` : '')).join('');
}

/**
 * Both kinds of script carry the mark on their second line, so the first three lines are enough.
 */
export const isOurScript = (text: string): boolean => text.split(/\r?\n/, 3).some((line) => MARK_LINE.test(line));

/** The executable that a script of ours starts, and the program that this runs. */
function pathsIn(text: string): string[] {
  // The inverse of `shellQuoted`: each group takes escaped quotes as part of the path, and the
  // next line turns them back into plain ones.
  const inShell = /exec '((?:'\\''|[^'])*)' '((?:'\\''|[^'])*)'/.exec(text)?.slice(1);
  if (inShell) return inShell.map((path) => path.replaceAll("'\\''", "'"));
  // The `m` flag lets the match begin at the start line further down; the `set` lines don't begin
  // with a quote and are passed over.
  const inBatch = /^"([^"]+)" "([^"]+)"/m.exec(text)?.slice(1) ?? [];
  return inBatch.map((path) => path.replaceAll('%%', '%'));
}

export const scriptTarget = (text: string): string | null => pathsIn(text)[0] ?? null;

/** macOS runs a fresh download from a place that changes with every start. */
export const isTranslocated = (executable: string): boolean => executable.includes('/AppTranslocation/');

function targetFolders(): string[] {
  const { KQ_CLI_BIN_DIR, LOCALAPPDATA } = process.env;
  if (KQ_CLI_BIN_DIR) return [KQ_CLI_BIN_DIR];
  if (onWindows) return [join(LOCALAPPDATA || join(homedir(), 'AppData', 'Local'), 'Microsoft', 'WindowsApps')];
  // In order of preference: `installCli` takes the first folder it can use.
  return ['/usr/local/bin', '/opt/homebrew/bin', join(homedir(), '.local', 'bin')];
}

const places = () => targetFolders().map((folder) => join(folder, onWindows ? 'lumivane.cmd' : 'lumivane'));

async function ours(path: string): Promise<boolean> {
  try {
    // `lstat` doesn't follow links, so a symbolic link named like the command is never taken for
    // our script.
    if (!(await lstat(path)).isFile()) return false;
    await using file = await open(path);
    const { buffer, bytesRead } = await file.read(Buffer.alloc(HEAD));
    // Only the bytes really read are decoded; for a short file the rest of the buffer is still
    // zeros.
    return isOurScript(buffer.toString('utf8', 0, bytesRead));
  } catch {
    return false;
  }
}

/** Another program's `lumivane` is never overwritten. */
async function mayTake(path: string): Promise<boolean> {
  const folder = dirname(path);
  // A missing folder is created only below the home folder, such as .local/bin. Any other missing
  // folder fails the access check, and the next place is tried.
  if (!existsSync(folder) && folder.startsWith(homedir())) await mkdir(folder, { recursive: true });
  try {
    await access(folder, constants.W_OK);
  } catch {
    return false;
  }
  return !(await lstat(path).catch(() => null)) || ours(path);
}

/** Gives the script's path. */
export async function installCli(): Promise<string> {
  if (isTranslocated(process.execPath))
    throw new Error(tx('请先把 Lumivane 拖进「应用程序」文件夹，再从那里打开并安装命令行'));
  const script = fileURLToPath(new URL('../../../dist/cli/index.cjs', import.meta.url));
  const isolated = process.env.KQ_USER_DATA;
  // Made absolute because the command may be started from any folder, where a relative path would
  // lead elsewhere.
  const body = cliBody(process.execPath, script, isolated && resolve(isolated), onWindows);
  for (const path of places()) {
    if (!(await mayTake(path))) continue;
    await inOrder([path], ({ save }) => save(path, body, { mode: 0o755 }));
    return path;
  }
  throw new Error(tx('找不到能写入的命令目录'));
}

/** Where a Debian package puts it, from the application's own folder. */
const packaged = isPackaged() ? [fileURLToPath(new URL('../../../../../bin/lumivane', import.meta.url))] : [];

export async function uninstallCli(): Promise<void> {
  for (const path of places()) if (await ours(path)) await rm(path);
  // Every place has been cleared of our script by now, so whatever is still found came with the
  // package.
  if (await installedAt()) throw new Error(tx('这个命令是随 Lumivane 的安装包来的，卸载 Lumivane 时才会一起删除'));
}

/**
 * The user's own places come before the package's, so a script installed from the settings is the
 * one reported.
 */
export async function installedAt(): Promise<string | null> {
  for (const path of [...places(), ...packaged]) if (await ours(path)) return path;
  return null;
}

async function cliStale(path: string): Promise<boolean> {
  const text = await readFile(path, 'utf8').catch(() => '');
  // Stale when the executable or the program is gone, for instance after the application was
  // moved. A script that can't be read gives no paths and doesn't count as stale.
  return pathsIn(text).some((target) => !existsSync(target));
}

export async function cliStatus() {
  const path = await installedAt();
  if (!path) return { path, onPath: false, stale: false };
  const onPath = (process.env.PATH ?? '').split(delimiter).includes(dirname(path));
  return { path, onPath, stale: await cliStale(path) };
}
