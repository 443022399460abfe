import { type ChildProcess, spawn, spawnSync } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import type { Writable } from 'node:stream';
import type { SandboxSettings } from '@lumivane/core/channels';
import { mt } from '@lumivane/core/i18n';
import { onApp, windowsProgram } from '@lumivane/runtime';
import { jobOf, releaseGroup, startTree } from '../reaper/index.ts';
import { forPowerShell, powershellArgs } from './powershell.ts';
import { shellArgs } from './sandbox.ts';
import { commandEnvironment, commandShell } from './shell.ts';
import { findStrays } from './strays.ts';
import { learnUserPath } from './user-path.ts';

/** Between the request to end and the kill. */
const GRACE_MS = 3000;
/** What ends so soon after its shell was not left running. */
const LEFT_MS = 500;
const LONGEST_POLL_MS = 5000;
/** From then on the output is read slowly, or an endless one would keep the application busy. */
const MUCH_OUTPUT = 4_000_000;
/** How long a process that has left the group may keep the output open after the kill. */
const LINGER_MS = 500;

/** In bytes. The system starts no program with a longer argument, so such a command comes through a pipe. */
const MAX_ARGUMENT = 100_000;
const READ_COMMAND = 'eval "$(cat <&3)" 3<&-';

const isWindows = process.platform === 'win32';

/** Surroundings that somebody else has prepared whole. */
export interface Confinement {
  env: NodeJS.ProcessEnv;
  /** Rules for `sandbox-exec`. */
  profile?: string;
}

export interface Command {
  line: string;
  folder: string;
  sandbox?: SandboxSettings;
  /** For commands that get neither the application's variables nor the user's sandbox. */
  confinement?: Confinement;
  onOutput(text: string, stream: 'stdout' | 'stderr'): void;
  /** When the shell has ended and programs that it started go on. */
  onLeft?(code: number | null): void;
  /** Once, when all of it has ended. The code is null after a signal, or with the error that kept it from starting. */
  onEnd(code: number | null, error?: NodeJS.ErrnoException): void;
}

/** All that a command starts inherits it, so a stop also finds what has left the group. */
const COMMAND_VARIABLE = 'LUMIVANE_COMMAND';
const marks = new WeakMap<ChildProcess, string>();

function startMarked<Child extends ChildProcess>(spawn: (mark: NodeJS.ProcessEnv) => Child): Child {
  const id = randomUUID();
  const child = startTree(() => spawn({ [COMMAND_VARIABLE]: id }));
  marks.set(child, `${COMMAND_VARIABLE}=${id}`);
  return child;
}

/** Shells whose group may still have a member, each with the way to stop it. */
const groups = new Map<ChildProcess, () => void>();

function track(child: ChildProcess, stop: (() => void) | null): void {
  if (stop) groups.set(child, stop);
  else if (groups.delete(child)) releaseGroup(child);
}

/** False when the group is gone. */
function signalGroup({ pid }: ChildProcess, signal: NodeJS.Signals | 0): boolean {
  try {
    return pid !== undefined && process.kill(-pid, signal);
  } catch {
    return false;
  }
}

/** Ended processes that nobody has collected don't count. */
function isGroupAlive(child: ChildProcess): boolean {
  if (isWindows) return jobOf(child)?.isAlive() ?? false;
  if (!signalGroup(child, 0)) return false;
  if (process.platform !== 'linux') return true;
  return readdirSync('/proc').some((name) => {
    if (!/^\d+$/.test(name)) return false;
    try {
      const [, state, group] = /.*\) (\w) \d+ (\d+)/s.exec(readFileSync(`/proc/${name}/stat`, 'latin1')) ?? [];
      return Number(group) === child.pid && state !== 'Z' && state !== 'X';
    } catch {
      return false;
    }
  });
}

/** Signals what has left the group, and tells whether there was any. */
function signalStrays(child: ChildProcess, signal: NodeJS.Signals): boolean {
  const mark = marks.get(child);
  const strays = mark && child.pid !== undefined ? findStrays(child.pid, mark) : [];
  for (const pid of strays) {
    try {
      process.kill(pid, signal);
    } catch {
      // It has ended by itself.
    }
  }
  return strays.length > 0;
}

function killTree(child: ChildProcess): void {
  if (!isWindows) {
    signalStrays(child, 'SIGKILL');
    signalGroup(child, 'SIGKILL');
    return;
  }
  // What had started something before the job held it.
  if (child.exitCode === null)
    spawnSync(windowsProgram('taskkill.exe'), ['/pid', `${child.pid}`, '/T', '/F'], {
      windowsHide: true,
      timeout: 5000,
    });
  jobOf(child)?.end();
}

onApp('willQuit', () => {
  for (const stop of groups.values()) stop();
});
// The timers of `stop` end with the application.
process.on('exit', () => {
  for (const child of groups.keys()) killTree(child);
});

/**
 * Has `spawn` start a detached child that ends with the application, however that ends. `kill` ends its whole group, and
 * what has left it where the child's environment holds the mark; call it also when the child has ended by itself.
 */
export function ownGroup<Child extends ChildProcess>(
  spawn: (mark: NodeJS.ProcessEnv) => Child,
): { child: Child; kill(): void } {
  const child = startMarked(spawn);
  const kill = () => {
    if (!groups.has(child)) return;
    killTree(child);
    track(child, null);
  };
  if (child.pid !== undefined) track(child, kill);
  return { child, kill };
}

/** Throws when a working folder was moved or deleted. */
export function requireFolder(folder: string): void {
  if (existsSync(folder)) return;
  const message = mt(`工作文件夹不在了：${folder}`, `The working folder is gone: ${folder}`);
  throw Object.assign(new Error(message), { code: 'ENOENT' });
}

function launchOnWindows({ line, folder, confinement }: Command) {
  const { script, input } = forPowerShell(line);
  const child = startTree(() =>
    spawn(commandShell(), powershellArgs(script), {
      cwd: folder,
      // Python would print in the old code page, whatever the shell does.
      env: { PYTHONIOENCODING: 'utf-8', ...(confinement?.env ?? commandEnvironment()) },
      stdio: ['pipe', 'pipe', 'pipe'],
      windowsHide: true,
    }),
  );
  child.stdin.on('error', () => {});
  void jobOf(child)?.ready.then(() => child.stdin.end(input));
  return child;
}

function launch({ line, folder, sandbox, confinement }: Command) {
  // A shell leaves out a zero byte that it reads, which would make another command of it than was approved.
  const isLong = Buffer.byteLength(line) > MAX_ARGUMENT && !line.includes('\0');
  const child = startMarked((mark) =>
    spawn(...shellArgs(commandShell(), isLong ? READ_COMMAND : line, folder, sandbox, confinement?.profile), {
      cwd: folder,
      env: { ...(confinement?.env ?? commandEnvironment()), ...mark },
      stdio: ['ignore', 'pipe', 'pipe', ...(isLong ? (['pipe'] as const) : [])],
      detached: true,
    }),
  );
  // The shell may end before it has read the whole.
  (child.stdio[3] as Writable | undefined)?.on('error', () => {}).end(line);
  return child;
}

function supervise(child: ChildProcess, { onOutput, onLeft, onEnd }: Command): () => void {
  let failure: Error | undefined;
  let stopping = false;
  let hasEnded = false;

  function stop(): void {
    if (stopping || !groups.has(child)) return;
    stopping = true;
    const signalled = isWindows ? [] : [signalStrays(child, 'SIGTERM'), signalGroup(child, 'SIGTERM')];
    if (signalled.includes(true)) setTimeout(kill, GRACE_MS).unref();
    else kill();
  }

  function kill(): void {
    killTree(child);
    track(child, null);
    setTimeout(() => {
      child.stdout?.destroy();
      child.stderr?.destroy();
    }, LINGER_MS).unref();
  }

  if (child.pid !== undefined) track(child, stop);
  child.on('error', (error) => {
    failure = error;
  });
  child.on('exit', (code) => {
    setTimeout(() => !hasEnded && !stopping && onLeft?.(code), LEFT_MS);
  });

  /** A server may print elsewhere, and so outlive the output. */
  function endWithGroup(code: number | null, pause: number): void {
    if (!stopping && isGroupAlive(child)) {
      setTimeout(endWithGroup, pause, code, Math.min(pause * 2, LONGEST_POLL_MS)).unref();
      return;
    }
    hasEnded = true;
    if (!stopping) track(child, null);
    onEnd(failure ? null : code, failure);
  }
  child.on('close', (code) => endWithGroup(code, 20));

  let received = 0;
  for (const name of ['stdout', 'stderr'] as const) {
    const stream = child[name];
    stream?.setEncoding('utf8').on('data', (text: string) => {
      onOutput(text, name);
      received += text.length;
      if (received < MUCH_OUTPUT) return;
      stream.pause();
      setTimeout(() => stream.resume(), 1);
    });
  }
  return stop;
}

/** Runs a command line in a process group of its own. The result stops it with all that it has started. */
export function startCommand(command: Command): () => void {
  const learning = command.confinement ? undefined : learnUserPath();
  if (!learning) return begin(command);
  let isStopped = false;
  let stop = () => {
    if (!isStopped) setImmediate(command.onEnd, null);
    isStopped = true;
  };
  void learning.then(() => {
    if (!isStopped) stop = begin(command);
  });
  return () => stop();
}

function begin(command: Command): () => void {
  try {
    requireFolder(command.folder);
    return supervise(isWindows ? launchOnWindows(command) : launch(command), command);
  } catch (error) {
    setImmediate(command.onEnd, null, error as Error);
    return () => {};
  }
}
