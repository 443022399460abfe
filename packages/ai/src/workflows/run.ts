/*
 * Carries out runs: `startRun` puts a script into a sandbox, has workers do what it asks for, and
 * journals enough for a later attempt to go on. Each `agent` message goes to `serve`, which takes
 * an earlier answer or waits for a slot, and posts the outcome back. The script's end, an error
 * and a stop all lead to `end`, where the first one decides the state. `finish` then kills the
 * sandbox, aborts the workers, waits for them and reports. Meanwhile `liveRuns` lets other calls
 * find the run.
 */
import type { WorkflowEntry, WorkflowEvent, WorkflowState, WorkflowStatus } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { hashText } from '../messages/index.ts';
import { type FromSandbox, MAX_AGENTS, MAX_BUSY_MS, type SandboxLimit, type ScriptBundle } from '../sandbox/index.ts';
import { errorText } from '../subagents/index.ts';
import { type JournalLine, withTotals, workflowStatus } from './journal.ts';
import type { WorkflowPorts } from './ports.ts';
import { runReport } from './report.ts';
import { createShellGuard } from './shell-guard.ts';
import { optionText, runWorker, type WorkerJob, type WorkerResult, type WorkerScope } from './worker.ts';

export interface RunRequest {
  sid: string;
  run: string;
  /** The call that starts it. */
  parent: string;
  title: string;
  bundle: ScriptBundle;
  /** The journal of its earlier attempts. */
  earlier: JournalLine[];
}

interface LiveRun {
  sid: string;
  status(): WorkflowStatus;
  /** Resolves when all workers have ended. */
  stop(): Promise<void>;
}

const MAX_LABEL = 60;
/**
 * Limits the errors that do not end the run. The one that ends it is added even when the list is
 * full.
 */
const MAX_SCRIPT_ERRORS = 20;

const liveRuns = new Map<string, LiveRun>();

export const runningWorkflows = (sid: string): string[] =>
  [...liveRuns].filter(([, live]) => live.sid === sid).map(([run]) => run);

export const workflowCount = (): number => liveRuns.size;

/** False when it does not run. Once this resolves, no worker changes anything any more. */
export async function stopWorkflow(run: string): Promise<boolean> {
  // Looked up before the wait, because `finish` takes the run out of the map.
  const live = liveRuns.get(run);
  await live?.stop();
  return live !== undefined;
}

export async function stopWorkflows(sid: string): Promise<void> {
  await Promise.all(runningWorkflows(sid).map(stopWorkflow));
}

/** A run as it stands. Its journal alone could not tell one at work from an interrupted one. */
export const currentStatus = async (run: string, read: () => Promise<JournalLine[] | undefined>) =>
  liveRuns.get(run)?.status() ?? workflowStatus(run, read);

const limitText = (limit: SandboxLimit): string =>
  ({
    memory: tx('脚本用完了内存'),
    time: tx('脚本连续计算超过了 {n} 秒，可能是死循环', { n: MAX_BUSY_MS / 1000 }),
    agents: tx('一次运行最多能派 {n} 个 agent', { n: MAX_AGENTS }),
    stuck: tx('脚本在等一件不会发生的事'),
  })[limit];

/** Lets at most `size` jobs run at once, in order of arrival. */
function createSemaphore(size: number) {
  const waiting: (() => void)[] = [];
  let free = size;
  return async <T>(job: () => Promise<T>): Promise<T> => {
    if (free > 0) free--;
    else await new Promise<void>((admit) => waiting.push(admit));
    // A slot passes straight to the first in the queue and `free` stays as it is, so a newcomer
    // can't get in ahead. With two slots and three jobs, `free` is 0 and the third waits; when one
    // ends, the third starts and `free` is still 0.
    return job().finally(() => (waiting.length > 0 ? waiting.shift()?.() : free++));
  };
}

function finishedBefore(earlier: JournalLine[]): Map<string, WorkerResult> {
  const results = new Map<string, WorkerResult>();
  for (const line of earlier) {
    // Only `end` lines of workers that were done carry an answer, so the others are asked again.
    if (line.k !== 'end' || !line.answer) continue;
    const { status, files, branch, tokens, answer } = line;
    results.set(answer.key, { status, files, branch, tokens, value: answer.value, note: answer.note });
  }
  return results;
}

/** Starts an attempt, which goes on by itself. Rejects when it can't begin. */
export async function startRun(ports: WorkflowPorts, { sid, run, parent, title, bundle, earlier }: RunRequest) {
  // Nothing is awaited between this check and `liveRuns.set`, so two calls for the same run can't
  // both pass.
  if (liveRuns.has(run)) throw new Error(tx('它还在运行'));
  const journal = ports.journal(run);
  const entries = new Map<string, WorkflowEntry>();
  const scriptErrors: string[] = [];
  const notes: string[] = [];
  const workers: Promise<void>[] = [];
  const reusable = finishedBefore(earlier);
  const timesAsked = new Map<string, number>();
  const withSlot = createSemaphore(ports.concurrency);
  const stopping = new AbortController();
  const startedAt = Date.now();
  const attempts = earlier.filter(({ k }) => k === 'run').length + 1;
  const sandbox = ports.spawn();
  let filesIncomplete = false;
  let stoppedOnRequest = false;
  // Set as soon as the run begins to end. It also tells the rest of the code that the sandbox
  // takes no more messages.
  let ending: Promise<void> | undefined;

  const scope: WorkerScope = {
    ...{ ports, run, parent, signal: stopping.signal },
    shellGuard: createShellGuard(ports.projectChanges, (path) => (ports.caseless ? path.toLowerCase() : path)),
    uncounted() {
      filesIncomplete = true;
    },
  };
  const emit = (event: WorkflowEvent) => ports.event(parent, run, event);
  // A failed write is logged and the run goes on. The opening `run` line does not go through here,
  // since it must succeed.
  const record = (line: JournalLine) =>
    journal.append(line).catch((error) => ports.log('journal-failed', run, errorText(error).slice(0, 200)));
  const status = (state: WorkflowState) =>
    withTotals({ run, title, attempts, state, entries: [...entries.values()], scriptErrors, startedAt });

  /** The same request may come several times, as when three workers vote, and each has its own answer. */
  function keyOf({ prompt, options: { label: _label, phase: _phase, ...options } }: WorkerJob): string {
    // Label and phase are not part of the hash, so a script that only renames them still finds its
    // earlier answers.
    const hash = hashText(JSON.stringify([prompt, options]));
    timesAsked.set(hash, (timesAsked.get(hash) ?? 0) + 1);
    // The third of three equal requests ends in `-3` and gets the answer that the third one got
    // before.
    return `${hash}-${timesAsked.get(hash)}`;
  }

  async function serve({ id: call, prompt, options }: Extract<FromSandbox, { t: 'agent' }>): Promise<void> {
    // Relies on `update({})` below adding the entry before anything is awaited; otherwise two
    // requests could get the same id.
    const id = `a${entries.size + 1}`;
    const label = (optionText(options.label) ?? prompt).replace(/\s+/g, ' ').trim().slice(0, MAX_LABEL);
    const phase = optionText(options.phase)?.slice(0, 1000);
    const job = { id, label, prompt, options };
    const key = keyOf(job);
    let entry: WorkflowEntry = { id, label, phase, status: 'queued', files: [], tokens: 0 };
    function update(change: Partial<WorkflowEntry>): void {
      // A new object each time, so an entry that was already sent out does not change afterwards.
      entry = { ...entry, ...change };
      entries.set(id, entry);
      emit({ type: 'entry', entry });
    }
    async function work(): Promise<WorkerResult> {
      // Jobs still in the queue when the run is stopped get their slot in turn and end here,
      // without starting a worker. `finish` waits for them as well.
      if (stopping.signal.aborted) return { status: 'stopped', files: [], tokens: 0 };
      const at = Date.now();
      await record({ k: 'start', id, label, phase, at });
      update({ status: 'running', at });
      return runWorker(scope, job, (progress) => {
        // Should the application be killed, only the journal knows where the work is.
        if (progress.branch) void record({ k: 'start', id, label, phase, at, branch: progress.branch });
        update(progress);
      });
    }

    update({});
    // An earlier answer needs no slot and writes no `start` line.
    const { value, note, ...result } = reusable.get(key) ?? (await withSlot(work));
    const isDone = result.status === 'done';
    const at = Date.now();
    // A reused answer is written again, under the same key. One that is not done is saved without
    // `answer`, which is what makes a resumed run ask for it anew.
    await record({ k: 'end', id, label, phase, ...result, at, ...(isDone && { answer: { key, value, note } }) });
    // `branch` is named explicitly so that a result without one clears the branch that a progress
    // report had set.
    update({ ...result, branch: result.branch, endAt: at });
    if (note) notes.push(`${label}: ${note}`);
    if (!ending)
      sandbox.post({ t: 'answer', id: call, ...(isDone ? { value } : { error: `${label}: ${result.reason}` }) });
  }

  async function finish(state: WorkflowState, result?: string): Promise<void> {
    // The order matters: the script can ask for nothing more, the workers are told to stop, and
    // their `end` lines are written before the `finish` line.
    sandbox.kill();
    stopping.abort();
    await Promise.all(workers);
    const summary = { ...status(state), endedAt: Date.now() };
    const report = runReport(summary, { result, notes, filesIncomplete });
    await record({ k: 'finish', state, errors: scriptErrors, report, at: summary.endedAt });
    // Removed only after the `finish` line was handed to the journal and its write awaited,
    // because from here on `currentStatus` reads the journal.
    liveRuns.delete(run);
    emit({ type: 'finish', summary });
    if (!stoppedOnRequest) ports.notify(parent, title, report);
  }
  // Later callers get the promise of the first ending, so a stop that comes during `finish` waits
  // for it and does not change its state.
  const end = (state: WorkflowState, result?: string) => (ending ??= finish(state, result));

  sandbox.on((message) => {
    if (ending) return;
    if (message.t === 'agent') workers.push(serve(message));
    else if (message.t === 'phase') emit({ type: 'phase', title: message.text });
    else if (message.t === 'log') emit({ type: 'log', message: message.text });
    else if (message.t === 'done') void end('done', message.result);
    else if (message.t === 'error') {
      scriptErrors.push(message.limit ? limitText(message.limit) : message.message.slice(0, 2000));
      void end('failed');
    } else if (scriptErrors.length < MAX_SCRIPT_ERRORS) scriptErrors.push(message.text);
  });
  liveRuns.set(run, {
    sid,
    status: () => status('running'),
    stop() {
      stoppedOnRequest = true;
      return end('stopped');
    },
  });

  try {
    // The script has not been sent yet, so no worker can exist if this write fails; killing the
    // sandbox and removing the run undoes the start.
    await journal.append({ k: 'run', run, title, at: startedAt, ...bundle });
  } catch (error) {
    sandbox.kill();
    liveRuns.delete(run);
    throw error;
  }
  emit({ type: 'start', title, script: bundle.script, at: startedAt });
  // A stop may have come while the `run` line was being written, and the sandbox is then already
  // killed.
  if (!ending) sandbox.post({ t: 'run', ...bundle });
}
