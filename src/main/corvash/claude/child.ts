// The process of one turn, and all that it has started.
import { spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { releaseGroup, startTree } from '../../reaper/index.ts';
import { noteLaunch, noteStderr } from '../diag/index.ts';
import type { spawnOpts } from '../environment/index.ts';
import { cleanOutput, tailOf } from '../output/index.ts';
import { stopChild, trackDescendants } from '../processes/index.ts';
import { createLineSplitter } from '../streams/index.ts';

const STOP_GRACE = 1500;
const BACKGROUND_STOP_GRACE = 3000;
/** A descendant may hold the pipes open for good. */
const PIPE_PATIENCE = 500;
/** A command is looked for soon after it may start, then ever more rarely. */
const FIRST_SNAPSHOT = 125;
const SNAPSHOT_INTERVAL = 2000;
/** Far more than is shown, so that a secret is whole when it is redacted. */
const STDERR_KEPT = 16_384;
const STDERR_SHOWN = 300;
/** Every command inherits it, so it can be found when its parent is gone. */
const TURN_VARIABLE = 'CORVASH_TURN';

export type ClaudeChild = ReturnType<typeof startChild>;

export function startChild(
  path: string,
  args: string[],
  options: ReturnType<typeof spawnOpts>,
  onLine: (line: string) => void,
) {
  noteLaunch(path, args);
  const mark = randomUUID();
  const child = startTree(() => spawn(path, args, { ...options, env: { ...options.env, [TURN_VARIABLE]: mark } }));
  const isAlive = () => child.pid !== undefined && child.exitCode === null && child.signalCode === null;
  const descendants = trackDescendants(() => (isAlive() ? child.pid : undefined));
  const lines = createLineSplitter(onLine);
  let stderr = '';
  let isStopping = false;
  let watch: NodeJS.Timeout | undefined;
  let watchedSince = 0;

  const gone = new Promise<Error | undefined>((resolve) => {
    child.on('error', (error) => child.pid === undefined && resolve(error));
    child.on('exit', () => setTimeout(() => resolve(undefined), PIPE_PATIENCE).unref());
    child.on('close', () => resolve(undefined));
  });
  child.stdin?.on('error', () => {});
  child.stdout?.setEncoding('utf8').on('data', lines.push);
  child.stderr?.setEncoding('utf8').on('data', (piece: string) => {
    noteStderr(path, piece);
    stderr = (stderr + piece).slice(-STDERR_KEPT);
  });

  function snapshotAfter(delay: number): void {
    clearTimeout(watch);
    watch = setTimeout(() => {
      void descendants.snapshot();
      snapshotAfter(Math.min(delay * 2, SNAPSHOT_INTERVAL));
    }, delay).unref();
  }

  async function signal(send: () => void): Promise<void> {
    isStopping = true;
    await descendants.snapshot();
    if (isAlive()) send();
  }

  const kill = () => signal(() => stopChild(child));

  async function stop(send: () => void, grace: number): Promise<void> {
    await signal(send);
    const timer = setTimeout(kill, grace).unref();
    await gone;
    clearTimeout(timer);
  }

  async function cleanUp(): Promise<Error | undefined> {
    const failure = await gone;
    child.stdout?.destroy();
    child.stderr?.destroy();
    lines.end();
    clearTimeout(watch);
    // Its MCP servers are in its group, and it had no chance to end them.
    if (child.signalCode) stopChild(child);
    // It may have died before its latest command came on record.
    if (watch && !isStopping) await descendants.adopt(`${TURN_VARIABLE}=${mark}`, watchedSince);
    await descendants.reap();
    releaseGroup(child);
    return failure;
  }

  return {
    /** Settles when its last line has been heard and nothing of it is left; with the error if it never started. */
    ended: cleanUp(),
    isWritable: () => isAlive() && child.stdin.writable,
    write: (line: string) => new Promise<boolean>((resolve) => child.stdin.write(line, (error) => resolve(!error))),
    endInput: () => void child.stdin?.end(),
    stderrTail: () => tailOf(cleanOutput(stderr).trim(), STDERR_SHOWN),
    /** A command is about to start: what it starts is kept on record, however the shell should end. */
    watchCommands(): void {
      if (!watch) watchedSince = Date.now();
      if (isAlive()) snapshotAfter(FIRST_SNAPSHOT);
    },
    /** No command runs any more. What one has left running on purpose, such as a daemon, stays. */
    commandsEnded(): void {
      if (!watch || isStopping) return;
      clearTimeout(watch);
      watch = undefined;
      void descendants.forget();
    },
    interrupt: () => void stop(() => stopChild(child, 'SIGINT'), STOP_GRACE),
    /** On this signal the shell takes its background commands down itself. Windows has only the end of the tree. */
    terminate: () =>
      void stop(() => (process.platform === 'win32' ? stopChild(child) : child.kill('SIGTERM')), BACKGROUND_STOP_GRACE),
    kill: () => void kill(),
    /** Without the wait for a record of its descendants, during which it could start a tool. */
    killNow: () => stopChild(child),
  };
}
