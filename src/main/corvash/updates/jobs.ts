// One update job for each shell. Every job ends, and its process group with it.
import { type ChildProcess, spawn as spawnProcess } from 'node:child_process';
import { homedir } from 'node:os';
import type { KvrUpdateJob, ShellId } from '@lumivane/core/channels';
import { withoutEscapes } from '@lumivane/core/text';
import { releaseGroup, startGroup } from '../../reaper/index.ts';
import { winHide } from '../environment/index.ts';
import { noteUpdating, putBack } from '../moved-aside/index.ts';
import { stopChild } from '../processes/index.ts';
import type { Plan } from './plan.ts';

const OUT_KEEP = 32 * 1024;
/** Brew may update itself for minutes first. */
const RUN_TIMEOUT_MS = 900_000;
const KILL_GRACE_MS = 5000;
const CANCEL_GRACE_MS = 3000;
/** For how long what an installer has left running may keep its output open. */
const LINGER_MS = 1000;

/** Only lines with an error code: any program may mention a denied permission. */
const PERM = /(?:\bcode|Error:)\s*(?:EACCES|EPERM)\b|\berrno\s+-(?:13|1)\b|Error: Permission denied @/;
const BREW_LOCK = /already locked|Another active Homebrew .* process is already in progress/i;

export interface UpdaterDeps {
  /** How many chats and operations use the shell now. */
  busy(id: ShellId): number;
  /** Detects the shell after a success, and answers its version. */
  after(id: ShellId): Promise<string | undefined>;
  /** A process had started and did not succeed, so the shell may be half installed. */
  ended?(id: ShellId, state: KvrUpdateJob['state']): void;
  log?(line: string): void;
  spawn?: typeof spawnProcess;
  pollMs?: number;
  timeoutMs?: number;
  killGraceMs?: number;
  platform?: string;
}

interface Job {
  view: KvrUpdateJob;
  plan: Plan;
  env: NodeJS.ProcessEnv;
  /** It no longer waits for chats. */
  forced: boolean;
  ran?: boolean;
  /** Only while its end decides the job. */
  child?: ChildProcess;
  /** The next look while it waits, or the next step of its time-out. */
  timer?: NodeJS.Timeout;
}

export const isActive = (job?: KvrUpdateJob | null): boolean => job?.state === 'waiting' || job?.state === 'running';

export function createUpdater(deps: UpdaterDeps) {
  const { spawn = spawnProcess, platform = process.platform } = deps;
  const { pollMs = 1000, timeoutMs = RUN_TIMEOUT_MS, killGraceMs = KILL_GRACE_MS } = deps;
  const jobs = new Map<ShellId, Job>();
  /** The npm at work on each package, also after its job was cancelled. */
  const replacing = new Map<string, ChildProcess>();

  function mindPackage({ plan: { id, folder } }: Job, child: ChildProcess): void {
    if (!folder) return;
    noteUpdating([...replacing.set(folder, child).keys()]);
    child.on('close', (code) => {
      if (replacing.get(folder) !== child) return;
      if (code !== 0 && putBack(folder)) deps.ended?.(id, 'canceled');
      replacing.delete(folder);
      noteUpdating([...replacing.keys()]);
    });
  }

  function schedule(job: Job, ms: number, step: () => void): void {
    clearTimeout(job.timer);
    job.timer = setTimeout(step, ms).unref();
  }

  function append({ view }: Job, text: string): void {
    view.out = (view.out + withoutEscapes(text).replace(/\r(?!\n)/g, '')).slice(-OUT_KEEP);
  }

  function setState(job: Job, changes: Pick<KvrUpdateJob, 'state'> & Partial<KvrUpdateJob>): void {
    clearTimeout(job.timer);
    const { wait: _wait, busy: _busy, ...view } = job.view;
    job.view = { ...view, ...changes };
  }

  function finish(job: Job, state: KvrUpdateJob['state'], result: Partial<KvrUpdateJob> = {}): void {
    job.child = undefined;
    setState(job, { state, ...result });
    deps.log?.(['update', job.plan.id, state, result.reason].filter(Boolean).join(' '));
    if (state !== 'done' && job.ran) deps.ended?.(job.plan.id, state);
  }

  async function onClose(job: Job, code: number | null): Promise<void> {
    const { view, plan } = job;
    if (code !== 0) {
      const isLocked = plan.tool === 'brew' && BREW_LOCK.test(view.out);
      return finish(job, 'failed', { reason: PERM.test(view.out) ? 'perm' : isLocked ? 'lock' : 'exit', code });
    }
    clearTimeout(job.timer);
    job.child = undefined;
    const to = await deps.after(plan.id).catch(() => undefined);
    finish(job, 'done', { code, ...(to && { to }) });
  }

  function watch(job: Job, child: ChildProcess): void {
    let timedOut = false;
    mindPackage(job, child);
    Object.assign(job, { child, ran: child.pid !== undefined });
    for (const stream of [child.stdout, child.stderr]) {
      stream?.setEncoding('utf8').on('data', (text: string) => append(job, text));
    }
    child.on('error', ({ message, code }: NodeJS.ErrnoException) => {
      if (!job.child) return;
      append(job, `${message}\n`);
      finish(job, 'failed', { reason: code === 'EACCES' ? 'perm' : 'spawn' });
    });
    child.on('exit', () => {
      // What a stopped installer has started is still waited for, and killed.
      const closeOutput = () => job.child && !timedOut && [child.stdout?.destroy(), child.stderr?.destroy()];
      setTimeout(closeOutput, LINGER_MS).unref();
    });
    child.on('close', (code) => {
      releaseGroup(child);
      if (job.child && timedOut) finish(job, 'failed', { reason: 'timeout', code });
      else if (job.child) void onClose(job, code);
    });
    schedule(job, timeoutMs, () => {
      timedOut = true;
      stopChild(child, 'SIGTERM');
      schedule(job, killGraceMs, () => {
        stopChild(child);
        schedule(job, killGraceMs, () => finish(job, 'failed', { reason: 'timeout' }));
      });
    });
  }

  function launch(job: Job): void {
    const { plan, env } = job;
    setState(job, { state: 'running' });
    append(job, `$ ${plan.display}\n`);
    const former = replacing.get(plan.folder ?? '');
    if (former) putBack(plan.folder!, () => stopChild(former));
    try {
      const options = { env, cwd: homedir(), detached: platform !== 'win32', ...winHide(platform) };
      watch(
        job,
        startGroup(() => spawn(plan.bin, plan.args, { ...options, stdio: ['ignore', 'pipe', 'pipe'] })),
      );
    } catch (error) {
      append(job, `${(error as Error).message}\n`);
      finish(job, 'failed', { reason: 'spawn' });
    }
  }

  function blockerOf({ plan, forced }: Job): Pick<KvrUpdateJob, 'wait' | 'busy'> | undefined {
    const brews = (other: Job) => other.plan.tool === 'brew' && other.view.state === 'running';
    if (plan.tool === 'brew' && [...jobs.values()].some(brews)) return { wait: 'brew' };
    const busy = forced ? 0 : deps.busy(plan.id);
    return busy > 0 ? { wait: 'chat', busy } : undefined;
  }

  function launchOrWait(job: Job): void {
    const blocker = blockerOf(job);
    if (blocker) {
      setState(job, { state: 'waiting', ...blocker });
      schedule(job, pollMs, () => launchOrWait(job));
    } else launch(job);
  }

  function get(id: ShellId): KvrUpdateJob | null {
    const job = jobs.get(id);
    return job ? { ...job.view } : null;
  }

  function cancel(id: ShellId): boolean {
    const job = jobs.get(id);
    const child = job?.child;
    if (!job || (job.view.state !== 'waiting' && !child)) return false;
    finish(job, 'canceled');
    if (child) {
      stopChild(child, 'SIGTERM');
      const kill = setTimeout(() => stopChild(child), CANCEL_GRACE_MS).unref();
      child.on('close', () => clearTimeout(kill));
    }
    return true;
  }

  return {
    get,
    cancel,
    /** A job that already waits or runs is answered as it is. */
    start(plan: Plan, env: NodeJS.ProcessEnv, { now = false, from }: { now?: boolean; from?: string } = {}) {
      const { id, display: command } = plan;
      if (!isActive(get(id))) {
        const view: KvrUpdateJob = { id, state: 'waiting', command, out: '', ...(from && { from }) };
        const job = { view, plan, env, forced: now };
        jobs.set(id, job);
        launchOrWait(job);
      }
      return get(id)!;
    },
    /** Stops waiting for chats. Brew's own lock is still waited for. */
    now(id: ShellId): KvrUpdateJob | null {
      const job = jobs.get(id);
      if (job?.view.state === 'waiting') launchOrWait(Object.assign(job, { forced: true }));
      return get(id);
    },
    updating: (id: ShellId): boolean => jobs.get(id)?.view.state === 'running',
    clear(id: ShellId): void {
      if (!isActive(get(id))) jobs.delete(id);
    },
    stopAll(): void {
      for (const [id, { child, plan }] of jobs) {
        if (child)
          deps.log?.(`update ${id} interrupted by app quit (${plan.display}); the shell may be half-installed`);
        cancel(id);
      }
      for (const [folder, child] of replacing) putBack(folder, () => stopChild(child));
    },
  };
}
