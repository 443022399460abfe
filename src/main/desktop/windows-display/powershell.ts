import { type ChildProcess, execFile, spawn } from 'node:child_process';
import { mt } from '@lumivane/core/i18n';
import { powershellPath, windowsProgram } from '@lumivane/runtime';

/** A Chinese Windows would otherwise write in its own code page. */
export const PS_PRELUDE = [
  "$ProgressPreference='SilentlyContinue'",
  "$ErrorActionPreference='Stop'",
  '[Console]::OutputEncoding=New-Object System.Text.UTF8Encoding $false',
].join('; ');

/** A whole script as one argument that needs no quoting. */
export const encodeScript = (script: string): string => Buffer.from(script, 'utf16le').toString('base64');

export const psArgs = (script: string): string[] => [
  // A script that reads its input itself would otherwise begin when that has ended.
  ...['-NoProfile', '-NonInteractive', '-InputFormat', 'None', '-ExecutionPolicy', 'Bypass', '-EncodedCommand'],
  encodeScript(`${PS_PRELUDE}\n${script}`),
];

/** A text as PowerShell takes it literally. It ends such a text at typographic quotes, too. */
export const psQuote = (text: string): string => `'${text.replace(/['\u2018-\u201b]/g, '$&$&')}'`;

const PS_MAX_OUT = 4 * 1024 * 1024;
const TIMEOUT_MS = 30_000;
const LONGEST_ERROR = 300;

const ERROR_PART = /<S S="Error">(.*?)<\/S>/gs;
/** Where the error stands in the script, and the command again. */
const POSITION = /^(?:At line:|At char:|所在位置|[+~]|CategoryInfo\b|FullyQualifiedErrorId\b)/;
const ENTITIES: Record<string, string> = { lt: '<', gt: '>', amp: '&', quot: '"', apos: "'" };

/** The sentence in what a failed script has written to its standard error. */
export function psError(text: string): string {
  const plain = text.includes('#< CLIXML')
    ? [...text.matchAll(ERROR_PART)]
        .map(([, part]) => part)
        .join('')
        .replace(/_x([0-9a-f]{4})_/gi, (_, code) => String.fromCharCode(Number.parseInt(code, 16)))
        .replace(/&(lt|gt|amp|quot|apos);/g, (_, name) => ENTITIES[name]!)
    : text;
  const lines = plain.split(/\r?\n/).map((line) => line.trim());
  const useful = lines.filter((line) => line && !POSITION.test(line));
  return useful.slice(0, 2).join(' ').slice(0, LONGEST_ERROR);
}

const hasEnded = ({ exitCode, signalCode }: ChildProcess): boolean => exitCode !== null || signalCode !== null;

/** Ends a process with all that it has started, such as the compiler behind `Add-Type`. */
export function killTree(child: ChildProcess): void {
  // The id of a process that has ended may be another's by now.
  if (!child.pid || hasEnded(child)) return;
  if (process.platform !== 'win32') child.kill('SIGKILL');
  else execFile(windowsProgram('taskkill.exe'), ['/pid', `${child.pid}`, '/T', '/F'], { windowsHide: true }, () => {});
}

export interface PowerShellOptions {
  timeoutMs?: number;
  /** Runs in its place. */
  bin?: string;
}

/** Runs a script to its end and gives what it has written. A failure carries PowerShell's own sentence. */
export async function runPowerShell(
  script: string,
  { timeoutMs = TIMEOUT_MS, bin }: PowerShellOptions = {},
): Promise<string> {
  const { promise, resolve, reject } = Promise.withResolvers<string>();
  const child = spawn(bin ?? powershellPath(), psArgs(script), {
    stdio: ['ignore', 'pipe', 'pipe'],
    windowsHide: true,
  });
  let size = 0;
  let isLate = false;
  const keepIn = (parts: Buffer[]) => (part: Buffer) => {
    size += part.length;
    if (size <= PS_MAX_OUT) parts.push(part);
  };
  const output: Buffer[] = [];
  const errors: Buffer[] = [];
  child.stdout.on('data', keepIn(output));
  child.stderr.on('data', keepIn(errors));
  const timer = setTimeout(() => {
    isLate = true;
    killTree(child);
  }, timeoutMs);
  child.on('error', (error) => {
    clearTimeout(timer);
    reject(error);
  });
  child.on('close', (code) => {
    clearTimeout(timer);
    if (isLate) reject(new Error(mt('PowerShell 超时了', 'PowerShell timed out')));
    else if (code === 0) resolve(Buffer.concat(output).toString());
    else reject(new Error(psError(Buffer.concat(errors).toString()) || `PowerShell exit ${code}`));
  });
  return promise;
}
