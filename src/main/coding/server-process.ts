/*
 * Keeps track of the editor server's process across runs of the application. The process id and
 * the token lie in files beside the server's folder, so that a later run can find a server left
 * behind, check that it is the right one and end it.
 */
import { execFile, spawnSync } from 'node:child_process';
import { readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { getFolder, powershellPath, windowsProgram } from '@lumivane/runtime';

const isWindows = process.platform === 'win32';

export const serverFolder = (): string => join(getFolder('userData'), 'vscode-server');
export const pidFile = (): string => `${serverFolder()}.pid`;
export const tokenFile = (): string => `${serverFolder()}.token`;

/** The server starts further processes, which must end with it. */
export function endTree(pid: number): void {
  try {
    // A negative id addresses a whole process group, so the server must lead one; `launch` sees to
    // that with `detached`.
    if (isWindows) spawnSync(windowsProgram('taskkill.exe'), ['/pid', `${pid}`, '/T', '/F'], { windowsHide: true });
    else process.kill(-pid, 'SIGTERM');
  } catch {}
}

async function commandLineOf(pid: number): Promise<string> {
  if (process.platform === 'linux') return readFile(`/proc/${pid}/cmdline`, 'utf8');
  const query = `(Get-CimInstance Win32_Process -Filter 'ProcessId=${pid}').CommandLine`;
  const asked = isWindows
    ? promisify(execFile)(powershellPath(), ['-NoProfile', '-Command', query], { windowsHide: true })
    : promisify(execFile)('/bin/ps', ['-ww', '-o', 'command=', '-p', `${pid}`]);
  return (await asked).stdout;
}

/** Ends the server of a run that crashed. Its process id may belong to another program by now. */
export async function endLeftoverServer(): Promise<void> {
  const text = await readFile(pidFile(), 'utf8').catch(() => null);
  if (text === null) return;
  const pid = Number(text);
  // An empty file gives 0 and a damaged one NaN; neither may reach `endTree`, where -1 would
  // address far more than one group.
  const line = Number.isInteger(pid) && pid > 1 ? await commandLineOf(pid).catch(() => '') : '';
  if (line.includes('serve-web') && line.includes(serverFolder())) endTree(pid);
  // Either file may be missing, which must not fail the start.
  await Promise.allSettled([rm(pidFile()), rm(tokenFile())]);
}
