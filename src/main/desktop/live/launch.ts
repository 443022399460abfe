/*
 * Runs the streamer program as a child process and hands back its pid, its pipes and the means to
 * end it and to hear of its end. A start that fails gives null instead of an exception.
 */
import { spawn } from 'node:child_process';
import { releaseGroup, startGroup } from '../../reaper/index.ts';
import { screenCommand } from '../core/index.ts';
import type { DesktopPaths } from '../ports.ts';
import type { StreamProcess } from './streamer.ts';

const PATIENCE = 2000;

/** Starts the streamer, which ends with this process however that happens. */
export function launchStreamer(paths: DesktopPaths, args: string[]): StreamProcess | null {
  const [program, ...line] = screenCommand(paths, args) ?? [];
  if (!program) return null;
  const start = () =>
    spawn(program, line, {
      stdio: ['pipe', 'pipe', 'ignore'],
      windowsHide: true,
      detached: process.platform !== 'win32',
    });
  let child: ReturnType<typeof start>;
  try {
    child = startGroup(start);
  } catch {
    return null;
  }
  // Its end tells all that matters.
  child.on('error', () => {});
  // Writing to a process that has died raises an error event, which Node would throw if nobody
  // listened.
  child.stdin.on('error', () => {});
  // A spawn that failed has no pid and may never emit an exit, so the group is released here.
  if (child.pid === undefined) {
    releaseGroup(child);
    return null;
  }
  const { pid, stdin, stdout } = child;
  let insisting: NodeJS.Timeout | undefined;
  child.on('exit', () => {
    clearTimeout(insisting);
    releaseGroup(child);
  });
  return {
    pid,
    stdin,
    stdout,
    kill() {
      child.kill();
      // Repeated calls share one timer, which the exit clears.
      insisting ??= setTimeout(() => child.kill('SIGKILL'), PATIENCE);
    },
    onExit: (listener) => void child.on('exit', listener),
  };
}
