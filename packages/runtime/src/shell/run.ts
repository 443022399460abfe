import { spawn } from 'node:child_process';
import { powershellPath } from '../system-programs/index.ts';

interface RunOptions {
  env?: NodeJS.ProcessEnv;
  input?: string;
  /** Ends the program. */
  signal?: AbortSignal;
}

/** Runs a program of the system to its end; rejects with what it said, and its exit code, when it fails. */
export function run(
  command: string,
  args: string[],
  timeout?: number,
  { input, ...options }: RunOptions = {},
): Promise<string> {
  return new Promise((resolve, reject) => {
    const stdin = input === undefined ? 'ignore' : 'pipe';
    const child = spawn(command, args, { stdio: [stdin, 'pipe', 'pipe'], windowsHide: true, timeout, ...options });
    // It may end without reading.
    child.stdin?.on('error', () => {}).end(input);
    let output = '';
    let errors = '';
    child.stdout?.on('data', (data) => {
      output += data;
    });
    child.stderr?.on('data', (data) => {
      errors += data;
    });
    child.on('error', reject);
    child.on('close', (code) => {
      if (code === 0) resolve(output);
      else reject(Object.assign(new Error(errors.trim() || `${command} ended with code ${code}.`), { code }));
    });
  });
}

const moment = 3000;

/** Starts a program that may stay open longer than this application; rejects when it fails within a moment. */
export function start(command: string, args: string[]): Promise<void> {
  return new Promise((resolve, reject) => {
    const child = spawn(command, args, { stdio: 'ignore', detached: true });
    child.on('error', reject);
    child.on('exit', (code) => (code === 0 ? resolve() : reject(new Error(`${command} ended with code ${code}.`))));
    setTimeout(resolve, moment);
  });
}

/** A text as PowerShell takes it literally. It ends such a text at typographic quotes, too. */
export const quoted = (text: string): string => `'${text.replace(/['\u2018-\u201b]/g, '$&$&')}'`;

/** Without the second part, Windows writes in its old code page. Where a policy restricts scripts, it can't be told. */
const PRELUDE =
  "$ErrorActionPreference='Stop'; try { [Console]::OutputEncoding=New-Object Text.UTF8Encoding $false } catch {}";

/** By itself PowerShell reads the input before the script does. */
const LEAVE_INPUT = ['-InputFormat', 'None'];

export function powershell(script: string, timeout?: number, input?: string): Promise<string> {
  const options = ['-NoProfile', ...(input === undefined ? [] : LEAVE_INPUT), '-STA'];
  return run(powershellPath(), [...options, '-Command', `${PRELUDE}; ${script}`], timeout, { input });
}
