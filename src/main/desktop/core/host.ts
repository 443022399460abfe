// Every command passes a gate, which closes while the tool's background host is replaced.
import { execFile } from 'node:child_process';
import { mkdtemp, readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { type AdEnvelope, adFailure, NOT_DELIVERED } from '@lumivane/ai/desktop';
import { ensureDirs } from '../paths.ts';
import type { DesktopPaths, RunOpts } from '../ports.ts';
import { type Ad, createAd } from '../tool/runner.ts';
import { isLate, waitUntil } from './waiting.ts';

/**
 * The longest that a replacement waits for running commands, in milliseconds; `QUIT_DRAIN` takes
 * its place once the program is quitting.
 */
const DRAIN_MAX = 130_000;
const QUIT_DRAIN = 500;

export interface HostDeps {
  paths(): DesktopPaths;
  platform: string;
  log(...values: unknown[]): void;
  /** Sees each answer before whoever asked does. */
  learn(args: string[], answer: AdEnvelope, started: number): void;
}

/**
 * Never rejects: a failure or the timeout gives whatever text there is, or an empty one, so
 * callers have to cope with no output.
 */
const output = (program: string, args: string[]): Promise<string> =>
  new Promise((resolve) => {
    execFile(program, args, { timeout: 5000 }, (_, text) => resolve(text ?? ''));
  });

const missing = (command: string) => adFailure(command, 'NOT_INSTALLED', 'agent-desktop not found', NOT_DELIVERED);

export function createHost({ paths, platform, log, learn }: HostDeps) {
  const isMac = platform === 'darwin';
  let ad: Ad | undefined;
  let inflight = 0;
  // Set while a replacement runs. `run` waits for it, and further calls of `restartHost` share it.
  let gate: Promise<void> | undefined;
  let isFresh = true;
  let isQuitting = false;
  let epoch = 0;
  let restartedAt = 0;

  // A different `tmp` leads to a different lock folder, which is how `freshRun` keeps its host
  // apart from the resident one.
  function makeAd(found: DesktopPaths, tmp = found.tmp): Ad | undefined {
    if (!found.bin) return undefined;
    ensureDirs(found);
    const env = { AGENT_DESKTOP_HOME: found.home, ...(tmp && { TMPDIR: tmp }) };
    return createAd({ bin: found.bin, launcher: isMac ? found.helper : null, env });
  }

  /** A running host holds these files open. */
  async function lockFiles(tmp: string): Promise<string[]> {
    const folder = join(tmp, `agent-desktop-host-${process.getuid?.() ?? 0}`);
    const names = await readdir(folder).catch(() => []);
    return names.filter((name) => name.endsWith('.owner.lock')).map((name) => join(folder, name));
  }

  /** Ends the hosts that hold the files, and nobody else who does. */
  async function endHosts(locks: string[], bin: string): Promise<number> {
    const listed = (await output('/usr/sbin/lsof', ['-t', ...locks])).split('\n').map(Number);
    // The empty piece after the last line break becomes 0 and drops out here: "812\n812\n" gives
    // 812, 812, 0 and leaves a single 812. Our own process is left out as well.
    const ids = [...new Set(listed)].filter((id) => id > 1 && id !== process.pid);
    for (const id of ids) {
      // Other programs may have the files open too, so a process is ended only if its command is
      // exactly our binary.
      if ((await output('/bin/ps', ['-o', 'comm=', '-p', String(id)])).trim() !== bin) continue;
      if (inflight > 0) log('host-restart-busy', inflight);
      try {
        process.kill(id, 'SIGTERM');
      } catch {
        // It has gone by itself.
      }
    }
    return ids.length;
  }

  async function drain(beganBeforeQuit: boolean): Promise<void> {
    const started = Date.now();
    // Asked anew in each round, so a quit that begins during the wait shortens it from 130 seconds
    // to half a second, counted from the start of the wait. A replacement begun after the quit
    // keeps the long limit.
    const limit = () => (isQuitting && beganBeforeQuit ? QUIT_DRAIN : DRAIN_MAX);
    while (inflight > 0 && Date.now() - started < limit()) await sleep(100);
  }

  async function replaceHost(isLeftover: boolean, beganBeforeQuit: boolean): Promise<void> {
    const { tmp, bin } = paths();
    if (!isMac || !tmp || !bin) return;
    const locks = await lockFiles(tmp);
    if (locks.length === 0) return;
    await drain(beganBeforeQuit);
    log(isLeftover ? 'host-leftover' : 'host-restart', await endHosts(locks, bin));
  }

  /** With `since` nothing happens when it was replaced after that time. */
  function restartHost(since?: number, isLeftover = false): Promise<void> {
    // With `since` 1000 and a replacement finished at 1200, the present host is already newer than
    // the change.
    if (since !== undefined && restartedAt >= since) return Promise.resolve();
    if (gate) return gate;
    epoch += 1;
    // The gate is set before anything is awaited, so a command that comes right after finds it
    // closed. A failure is logged and opens it again; otherwise later commands would stay stuck
    // behind it.
    gate = replaceHost(isLeftover, !isQuitting)
      .catch((error) => log('host-restart', String(error)))
      .finally(() => {
        restartedAt = Date.now();
        gate = undefined;
      });
    return gate;
  }

  async function run(args: string[], { by, ...options }: RunOpts = {}): Promise<AdEnvelope> {
    const command = args[0] ?? 'unknown';
    ad ??= makeAd(paths());
    if (!ad) return missing(command);
    if (isFresh) {
      isFresh = false;
      // One of an earlier run may still remember screens that are gone.
      void restartHost(undefined, true);
    }
    const limits = { by, signal: options.signal };
    // Checked in a loop, since another replacement may have closed the gate by the time this one
    // wakes up.
    while (gate && !isLate(limits)) await waitUntil(gate, limits);
    if (isLate(limits)) return adFailure(command, 'ABORTED', 'aborted before start', NOT_DELIVERED);
    inflight += 1;
    const started = Date.now();
    // The count must fall even if the command throws, or `drain` would wait until its limit for
    // nothing.
    const answer = await ad.run(args, options).finally(() => {
      inflight -= 1;
    });
    learn(args, answer, started);
    return answer;
  }

  /** One command with a host of its own. A resident one would go on reporting the permissions that it has seen. */
  async function freshRun(args: string[], timeoutMs: number): Promise<AdEnvelope> {
    const found = paths();
    if (!found.bin) return missing(args[0] ?? 'unknown');
    const tmp = isMac ? `${await mkdtemp('/tmp/jx-perm-')}/` : undefined;
    try {
      return await makeAd(found, tmp)!.run(args, { timeoutMs });
    } finally {
      // The lock files lead to the temporary host, so it has to be ended before its folder is
      // removed.
      if (tmp) {
        const locks = await lockFiles(tmp);
        if (locks.length > 0) await endHosts(locks, found.bin);
        await rm(tmp, { recursive: true, force: true });
      }
    }
  }

  return {
    run,
    freshRun,
    restartHost,
    /** Counts the hosts: what lived in one is gone with it. */
    epoch: () => epoch,
    isHeld: () => gate !== undefined || isQuitting,
    beginQuit(): void {
      isQuitting = true;
    },
  };
}

export type Host = ReturnType<typeof createHost>;
