import type { ChildProcess } from 'node:child_process';
import type { GitInfo } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import spawn from 'cross-spawn';
import { findGit, type GitSearch, gitEnv } from '../git/index.ts';
import { releaseGroup, startGroup } from '../reaper/index.ts';

const isWindows = process.platform === 'win32';

/** Why an address is refused. */
export const badAddress = () => tx('不能从这个地址克隆：它要以 https://、ssh:// 或 git@ 开头');

/** Goes before every subcommand that touches a repository. */
export const safeGitArgs = (allowFile = false): string[] =>
  [
    `core.hooksPath=${isWindows ? 'NUL' : '/dev/null'}`,
    'core.fsmonitor=false',
    'protocol.ext.allow=never',
    ...(allowFile ? [] : ['protocol.file.allow=never']),
  ].flatMap((setting) => ['-c', setting]);

let detected: GitInfo | undefined;

export async function detectGit(fresh = false, search: GitSearch = {}): Promise<GitInfo> {
  const isUsual = !search.env && !search.shim;
  if (!fresh && isUsual && detected) return detected;
  const bin = findGit(search);
  const run = bin ? await runGit(bin, ['--version'], { timeout: 5000, env: gitEnv(search.env) }) : undefined;
  const version = run?.code === 0 && /git version\s+(\S+)/.exec(run.out)?.[1];
  const info = bin && version ? { installed: true, version, bin } : { installed: false };
  if (isUsual) detected = info;
  return info;
}

/** A process that has ended already is ignored. */
export function killPid(pid: number | undefined, signal: NodeJS.Signals = 'SIGTERM'): void {
  try {
    if (pid) process.kill(pid, signal);
  } catch {}
}

/** Git's transport helpers outlive a git that is killed, so they get a group that ends with it. */
export function startGit(bin: string, args: string[], cwd?: string, env = gitEnv()): ChildProcess {
  const git = startGroup(() =>
    spawn(bin, args, { cwd, env, stdio: ['ignore', 'pipe', 'pipe'], detached: !isWindows, windowsHide: true }),
  );
  git.on('exit', (code) => {
    if (code !== 0 && !isWindows && git.pid) killPid(-git.pid, 'SIGKILL');
    releaseGroup(git);
    // Whatever still holds the pipes must not hold up `close`.
    setTimeout(() => {
      git.stdout?.destroy();
      git.stderr?.destroy();
    }, 1000).unref();
  });
  return git;
}

export interface GitRun {
  code: number | null;
  out: string;
  err: string;
  spawnError?: string;
}

/** Never rejects. */
export function runGit(
  bin: string,
  args: string[],
  options: { cwd?: string; timeout: number; env?: NodeJS.ProcessEnv },
) {
  const run: GitRun = { code: null, out: '', err: '' };
  return new Promise<GitRun>((resolve, reject) => {
    const git = startGit(bin, args, options.cwd, options.env);
    const timer = setTimeout(() => git.kill(), options.timeout).unref();
    git.stdout?.setEncoding('utf8').on('data', (text: string) => (run.out += text));
    git.stderr?.setEncoding('utf8').on('data', (text: string) => (run.err += text));
    git.on('error', reject).on('close', (code) => {
      clearTimeout(timer);
      resolve({ ...run, code });
    });
  }).catch((error: Error): GitRun => ({ ...run, spawnError: error.message }));
}

const PROGRESS =
  /^(?:(?:remote: )?(?:Enumerating|Counting|Compressing|Receiving|Resolving|Updating|Checking|Filtering)\b|Cloning into)/;
const COMPLAINT = /^(?:fatal|error):\s*/;

/** The line of git's output that explains a failure. Take credentials out first: a cut address is not recognised. */
export function lastLine(text: string): string {
  const lines = text
    .split(/[\r\n]+/)
    .map((line) => line.trim())
    .filter((line) => line && !PROGRESS.test(line));
  return (lines.findLast((line) => COMPLAINT.test(line)) ?? lines.at(-1) ?? '').replace(COMPLAINT, '').slice(0, 120);
}
