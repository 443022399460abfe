import { type ChildProcess, execFile } from 'node:child_process';
import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { delimiter, isAbsolute, join } from 'node:path';
import { promisify } from 'node:util';

export const isMac = process.platform === 'darwin';
export const executable = (name: string): string => (process.platform === 'win32' ? `${name}.exe` : name);

/** Looks on the search path first, then where package managers put their programs. */
export function findBin(name: string, extraFolders: string[] = []): string | undefined {
  const onPath = (process.env.PATH ?? '').split(delimiter).filter(isAbsolute);
  return [...onPath, '/opt/homebrew/bin', '/usr/local/bin', join(homedir(), '.local', 'bin'), ...extraFolders]
    .map((folder) => join(folder, executable(name)))
    .find(existsSync);
}

/** The program's output. A failure carries it as `stdout`. */
export async function outputOf(command: string, args: string[], timeout = 10_000, env = process.env): Promise<string> {
  const options = { timeout, env, maxBuffer: 16 * 2 ** 20, windowsHide: true };
  return (await promisify(execFile)(command, args, options)).stdout;
}

/** Resolves with the exit code, or the signal's name, once the program is gone; rejects when it could not start. */
export const exitOf = (child: ChildProcess): Promise<number | string> =>
  new Promise((resolve, reject) => {
    child.on('error', reject);
    child.on('exit', (code, signal) => {
      const settle = () => resolve(code ?? String(signal));
      // Its last output may still be on the way, but what it started can keep the pipes open for ever.
      child.on('close', settle);
      setTimeout(settle, 200);
    });
  });

/** Whether a GET of the address succeeds in time. */
export const answers = (url: string, timeout: number): Promise<boolean> =>
  fetch(url, { signal: AbortSignal.timeout(timeout) })
    .then((answer) => answer.arrayBuffer().then(() => answer.ok))
    .catch(() => false);
