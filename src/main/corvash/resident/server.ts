// The process itself, and all that it has started.
import { spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { setTimeout as sleep } from 'node:timers/promises';
import { releaseGroup, startTree } from '../../reaper/index.ts';
import type { KvDeps } from '../adapter/index.ts';
import { noteLaunch, noteStderr } from '../diag/index.ts';
import { directLoopback, spawnOpts } from '../environment/index.ts';
import { cleanOutput, tailOf } from '../output/index.ts';
import { stopChild, trackDescendants } from '../processes/index.ts';
import { createLineSplitter, createRpc } from '../streams/index.ts';

export interface ServerLaunch {
  path: string;
  args: string[];
  root: string;
  /** Laid over the user's environment. */
  env?: Record<string, string>;
  /** Whether its messages carry the member `jsonrpc`. */
  jsonrpc?: boolean;
  /** What the requests fail with that its exit cuts off. */
  exitText: string;
}

export interface ServerExit {
  code: number | null;
  signal: NodeJS.Signals | null;
  /** Why it never started. */
  spawnError?: string;
}

/** A descendant may hold the pipes open for good. */
const PIPE_PATIENCE_MS = 500;
/** For how long the commands of a stopped turn are left to the shell. */
const COMMAND_GRACE_MS = 1500;
/** A command is looked for soon after it may start, and twice more. */
const SNAPSHOTS_MS = [150, 600, 2500];
/** Far more than is shown, so that a secret is whole when it is redacted. */
const STDERR_KEPT = 16_384;
const STDERR_SHOWN = 300;
/** Every command inherits it, so it can be found when its parent is gone. */
const MARK_VARIABLE = 'CORVASH_SERVER';

export type Server = ReturnType<typeof startServer>;

/** `onExit` is called after its last line was heard, and before anybody learns that a request was cut off. */
export function startServer(deps: KvDeps, launch: ServerLaunch, onExit: (exit: ServerExit) => void) {
  const { path, args } = launch;
  const mark = randomUUID();
  const options = spawnOpts(launch.root, deps.env, deps.loginPath);
  const env = { ...options.env, ...directLoopback(options.env), ...launch.env, [MARK_VARIABLE]: mark };
  noteLaunch(path, args);
  const child = startTree(() => spawn(path, args, { ...options, env }));
  const isAlive = () => child.pid !== undefined && child.exitCode === null && child.signalCode === null;
  const livePid = () => (isAlive() ? child.pid : undefined);
  const descendants = trackDescendants(livePid);
  const rpc = createRpc((line) => child.stdin?.write(line), launch);
  let lineListener: ((line: string) => void) | undefined;
  const overhear = (line: string) => lineListener?.(line);
  const hear = (line: string) => {
    overhear(line);
    rpc.feed(line);
  };
  const lines = createLineSplitter(hear, undefined, overhear);
  let stderr = '';
  let isKilled = false;
  let commandsSince: number | undefined;
  let snapshots: NodeJS.Timeout[] = [];

  child.stdin?.on('error', () => {});
  child.stdout?.setEncoding('utf8').on('data', lines.push);
  child.stderr?.setEncoding('utf8').on('data', (piece: string) => {
    noteStderr(path, piece);
    stderr = (stderr + piece).slice(-STDERR_KEPT);
  });

  const gone = new Promise<string | undefined>((resolve) => {
    child.on('error', (error) => child.pid === undefined && resolve(error.message));
    child.on('close', () => resolve(undefined));
    child.on('exit', () => {
      // Its helpers are in its group, and so is the real program behind a launcher.
      stopChild(child);
      setTimeout(() => resolve(undefined), PIPE_PATIENCE_MS).unref();
    });
  }).then((spawnError) => {
    for (const pipe of child.stdio) pipe?.destroy();
    snapshots.forEach(clearTimeout);
    lines.end();
    rpc.close(new Error(spawnError ?? launch.exitText));
    onExit({ code: child.exitCode, signal: child.signalCode, spawnError });
  });

  const reaped = gone.then(async () => {
    // It may have died before its latest command came on record.
    if (commandsSince && !isKilled) await descendants.adopt(`${MARK_VARIABLE}=${mark}`, commandsSince);
    await descendants.reap();
    releaseGroup(child);
  });

  return {
    rpc,
    pid: child.pid,
    /** Settles when it has exited, and holds no lock any more. */
    gone,
    /** Settles when nothing that it started is left either. */
    reaped,
    isAlive: () => isAlive() && !isKilled,
    /** Redacted and without colours. */
    stderrTail: () => tailOf(cleanOutput(stderr).trim(), STDERR_SHOWN),

    /** For one listener at a time. Of a line that is too long it gets the beginning. */
    hearLines(listener: typeof lineListener): void {
      lineListener = listener;
    },

    /** Ends it and its descendants. */
    kill(): void {
      if (isKilled) return;
      isKilled = true;
      void descendants.snapshot().then(() => isAlive() && stopChild(child));
    },

    /** A command is about to start: it is kept on record, to be ended however the shell or the application ends. */
    watchCommands(): void {
      commandsSince ??= Date.now();
      snapshots.forEach(clearTimeout);
      snapshots = SNAPSHOTS_MS.map((ms) => setTimeout(descendants.snapshot, ms).unref());
    },

    /**
     * Await it when a turn's session is open and nothing is asked of the model yet, and call the result when the user
     * stops the turn. That ends, after a grace, what was started in between; what ran before, such as the shell's MCP
     * servers, stays.
     */
    async markTurn(): Promise<(graceMs?: number) => Promise<void>> {
      let isOpen = true;
      const started = trackDescendants(() => (isOpen ? livePid() : undefined));
      await started.spare();
      return async (graceMs = COMMAND_GRACE_MS) => {
        const grace = sleep(graceMs, undefined, { ref: false });
        await started.snapshot();
        isOpen = false;
        await grace;
        await started.reap();
      };
    },
  };
}
