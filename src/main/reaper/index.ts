import { type ChildProcess, spawn } from 'node:child_process';
import type { Socket } from 'node:net';
import { holdInJob, type Job } from './jobs.ts';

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

const groups = new Set<number>();

function tell(): void {
  input ??= start();
  input?.write(`${[...groups].join(' ')}\n`);
}

/**
 * Has the process group of a detached child ended should the application crash, until the result is called. On Windows
 * the system ends a process's children with it, but what they have started only when a job holds it.
 */
export function reapAfterCrash(group: number | undefined): () => void {
  if (process.platform === 'win32' || group === undefined) return () => {};
  groups.add(group);
  tell();
  return () => {
    if (groups.delete(group)) tell();
  };
}

const releases = new WeakMap<ChildProcess, () => void>();

/**
 * Has `spawn` start a detached child, whose process group is ended should the application crash, until `releaseGroup` is
 * called for it.
 */
export function startGroup<Child extends ChildProcess>(spawn: () => Child): Child {
  // Starting the reaper takes a moment, in which a child that already runs would outlive a crash.
  if (process.platform !== 'win32') input ??= start();
  const child = spawn();
  releases.set(child, reapAfterCrash(child.pid));
  return child;
}

export function releaseGroup(child: ChildProcess): void {
  releases.get(child)?.();
  releases.delete(child);
}

const jobs = new WeakMap<ChildProcess, Job>();

/** As `startGroup`. On Windows, which has no groups, a job then holds the child with all that it will start. */
export function startTree<Child extends ChildProcess>(spawn: () => Child): Child {
  const child = startGroup(spawn);
  if (process.platform === 'win32' && child.pid !== undefined) jobs.set(child, holdInJob(child.pid));
  return child;
}

/** Of a child of `startTree` on Windows. */
export const jobOf = (child: ChildProcess): Job | undefined => jobs.get(child);
