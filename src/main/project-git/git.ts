import { type ChildProcess, spawnSync } from 'node:child_process';
import { statSync } from 'node:fs';
import { delimiter, isAbsolute, join, win32 } from 'node:path';
import type { GitInfo } from '@lumivane/core/channels';
import spawn from 'cross-spawn';
import { reapAfterCrash } from '../reaper/index.ts';

type Environment = NodeJS.ProcessEnv;

const isWindows = process.platform === 'win32';
/** These point git at another repository, or slip in settings or programs. */
const INJECTING =
  /^GIT_(DIR|WORK_TREE|INDEX_FILE|OBJECT_DIRECTORY|ALTERNATE_OBJECT_DIRECTORIES|NAMESPACE|COMMON_DIR|PREFIX|CONFIG_PARAMETERS|CONFIG_COUNT|EXEC_PATH|PROXY_COMMAND|CONFIG_(KEY|VALUE)_\d+)$/i;

const keyOf = (env: Environment, name: string) => Object.keys(env).find((key) => key.toUpperCase() === name);
const pathKey = (env: Environment): string => keyOf(env, 'PATH') ?? 'PATH';

export function isFile(path: string): boolean {
  try {
    return statSync(path).isFile();
  } catch {
    return false;
  }
}

/** Git asks for nothing under it, and speaks English, in which its progress is read. */
export function gitEnv(given: Environment = process.env): Environment {
  const env: Environment = {
    ...Object.fromEntries(Object.entries(given).filter(([name]) => !INJECTING.test(name))),
    GIT_TERMINAL_PROMPT: '0',
    GIT_ASKPASS: '',
    SSH_ASKPASS: '',
    GCM_INTERACTIVE: 'never',
    GIT_SSH_COMMAND: given.GIT_SSH_COMMAND || 'ssh -o BatchMode=yes',
    LANGUAGE: 'en',
  };
  if (isWindows) return env;
  const key = pathKey(env);
  const folders = env[key] ? env[key].split(delimiter) : [];
  const added = ['/opt/homebrew/bin', '/usr/local/bin'].filter((folder) => !folders.includes(folder));
  return { ...env, [key]: [...folders, ...added].join(delimiter) };
}

/** Goes before every subcommand that touches a repository. */
export const safeGitArgs = (allowFile = false): string[] =>
  [
    `core.hooksPath=${isWindows ? 'NUL' : '/dev/null'}`,
    'core.fsmonitor=false',
    'protocol.ext.allow=never',
    ...(allowFile ? [] : ['protocol.file.allow=never']),
  ].flatMap((setting) => ['-c', setting]);

/** A git that was installed after the application's start is not on its search path. */
export function winGitCandidates(env: Environment): string[] {
  const read = (name: string) => env[keyOf(env, name) ?? name];
  const local = read('LOCALAPPDATA');
  const folders = [...['PROGRAMFILES', 'PROGRAMW6432', 'PROGRAMFILES(X86)'].map(read), local && `${local}\\Programs`];
  return [...new Set(folders.flatMap((folder) => (folder ? win32.join(folder, 'Git', 'cmd', 'git.exe') : [])))];
}

function macToolsReady(): boolean {
  const { status, stdout } = spawnSync('/usr/bin/xcode-select', ['-p'], { timeout: 3000, encoding: 'utf8' });
  const chosen = status === 0 && stdout.trim();
  return (!!chosen && isFile(join(chosen, 'usr/bin/git'))) || isFile('/Library/Developer/CommandLineTools/usr/bin/git');
}

interface Search {
  env?: Environment;
  /** What macOS has in git's place. Run without the developer tools, it offers to install them. */
  shim?: string;
  toolsReady?: () => boolean;
}

export function findGit(search: Search = {}): string | null {
  const { shim = process.platform === 'darwin' ? '/usr/bin/git' : undefined, toolsReady = macToolsReady } = search;
  const env = gitEnv(search.env);
  const onPath = (env[pathKey(env)] ?? '')
    .split(delimiter)
    .filter(isAbsolute)
    .flatMap((folder) => (isWindows ? ['git.exe', 'git.cmd'] : ['git']).map((name) => join(folder, name)));
  const candidates = new Set([...onPath, ...(isWindows ? winGitCandidates(env) : [])]);
  return [...candidates].find((path) => isFile(path) && (path !== shim || toolsReady())) ?? null;
}

let detected: GitInfo | undefined;

export async function detectGit(fresh = false, search: Search = {}): Promise<GitInfo> {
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
  const git = spawn(bin, args, {
    cwd,
    env,
    stdio: ['ignore', 'pipe', 'pipe'],
    detached: !isWindows,
    windowsHide: true,
  });
  const release = reapAfterCrash(git.pid);
  git.on('exit', (code) => {
    if (code !== 0 && !isWindows && git.pid) killPid(-git.pid, 'SIGKILL');
    release();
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
export function runGit(bin: string, args: string[], options: { cwd?: string; timeout: number; env?: Environment }) {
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
