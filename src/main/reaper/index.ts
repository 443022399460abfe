import { spawn } from 'node:child_process';
import type { Socket } from 'node:net';

/** Each line replaces the list of groups. The input ends when the application does, however that happens. */
const SCRIPT = `while read -r line; do groups=$line; done
signal() { for group in $groups; do kill -s "$1" -- "-$group"; done; }
[ -z "$groups" ] || { signal TERM; sleep 1; signal KILL; }`;

let input: Socket | undefined;

function start(): Socket | undefined {
  const reaper = spawn('/bin/sh', ['-c', SCRIPT], { cwd: '/', detached: true, stdio: ['pipe', 'ignore', 'ignore'] });
  const lost = () => {
    input = undefined;
  };
  reaper.on('error', lost).on('exit', lost).unref();
  return (reaper.stdin as Socket | undefined)?.on('error', () => {}).unref();
}

/** Starting the reaper takes a moment, in which a child that already runs would outlive a crash. */
export function readyReaper(): void {
  if (process.platform !== 'win32') input ??= start();
}

const groups = new Set<number>();

function tell(): void {
  readyReaper();
  input?.write(`${[...groups].join(' ')}\n`);
}

/**
 * Has the process group of a detached child ended should the application crash, until the result is called. On Windows
 * the system ends a process's children with it.
 */
export function reapAfterCrash(group: number | undefined): () => void {
  if (process.platform === 'win32' || group === undefined) return () => {};
  groups.add(group);
  tell();
  return () => {
    if (groups.delete(group)) tell();
  };
}
