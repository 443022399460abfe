// Stops the children of the hub: by their exact id, never by a name or through a command shell.
import { type ChildProcess, execFile } from 'node:child_process';
import { windowsProgram } from '@lumivane/runtime';
import { jobOf } from '../../reaper/index.ts';

export { trackDescendants } from './descendants.ts';
export { isProjectRoot, isUnder, stripVerbatim } from './roots.ts';

export interface KillIo {
  platform?: string;
  kill?(pid: number, signal: NodeJS.Signals): unknown;
  taskkill?(file: string, args: string[], onFail: (error: Error) => void): void;
  /** On Windows the id of a child that has exited may be another's by now. */
  gone?: boolean;
  onFail?(error: Error): void;
  env?: NodeJS.ProcessEnv;
}

export const killIoFor = (child: ChildProcess): KillIo => ({
  gone: child.exitCode !== null || child.signalCode !== null,
  onFail: () => void child.kill(),
});

/** A signal to 0, 1 or -1 would reach our own group, or everything. */
export const isKillablePid = (pid: unknown): pid is number => Number.isSafeInteger(pid) && (pid as number) > 1;

export const taskkillArgs = (pid: number): string[] => ['/PID', String(pid), '/T', '/F'];

const runTaskkill: NonNullable<KillIo['taskkill']> = (file, args, onFail) =>
  void execFile(file, args, { windowsHide: true }, (error) => error && onFail(error));

const killer =
  (sign: 1 | -1) =>
  (pid: unknown, signal: NodeJS.Signals = 'SIGKILL', io: KillIo = {}): boolean => {
    const { platform = process.platform, kill = process.kill, taskkill = runTaskkill, onFail = () => {} } = io;
    if (!isKillablePid(pid) || (platform === 'win32' && io.gone)) return false;
    if (platform === 'win32') taskkill(windowsProgram('taskkill.exe', io.env), taskkillArgs(pid), onFail);
    else kill(sign * pid, signal);
    return true;
  };

/** Both tell whether a stop was issued, and throw when the signal fails. On Windows both end the whole tree. */
export const killProcessTree = killer(-1);
export const killPid = killer(1);

/** Signals a child's group, or else the child alone. One that has ended is no failure. */
export function stopChild(child: ChildProcess, signal: NodeJS.Signals = 'SIGKILL'): void {
  try {
    killProcessTree(child.pid, signal, killIoFor(child));
  } catch {
    child.kill(signal);
  }
  // It also has what a command left behind when it ended.
  jobOf(child)?.end();
}

/** For logs, where a message might hold the user's words. */
export const errName = (error: unknown): string => (error instanceof Error ? error.name : typeof error);
