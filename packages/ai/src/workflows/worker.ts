/*
 * Runs a single agent of a workflow and gathers its value, changed files, tokens and working copy
 * into one result. `work` creates the subagent and waits for its answer, while `observe` follows
 * its events and `shell` sends its commands through the run's shared guard. `wrapUp` comes last,
 * whether the work succeeded or not. The closures share `files`, `tokens` and `worktree`; whether
 * `worktree` is set decides how changed files are found.
 */
import type { AgentTool } from '@earendil-works/pi-agent-core';
import type { SubEvent, WorkflowEntry } from '@lumivane/core/channels';
import { mt, tx } from '@lumivane/core/i18n';
import { createSubagent, errorText, findAgent, newSubId, type ToolRequest, type Worktree } from '../subagents/index.ts';
import type { WorkflowPorts } from './ports.ts';
import { relPath, type ShellGuard } from './shell-guard.ts';

/** One `agent()` call of a script. */
export interface WorkerJob {
  id: string;
  label: string;
  prompt: string;
  options: Record<string, unknown>;
}

/** What the workers of one run share. */
export interface WorkerScope {
  ports: WorkflowPorts;
  run: string;
  /** The call that started the run. */
  parent: string;
  shellGuard: ShellGuard;
  signal: AbortSignal;
  /** A command ran whose changes could not be counted. */
  uncounted(): void;
}

export interface WorkerResult extends Pick<WorkflowEntry, 'status' | 'reason' | 'files' | 'branch' | 'tokens'> {
  value?: unknown;
  /** Where its working copy stays. */
  note?: string;
}

const RESULT_TOOL = 'submit_result';
/**
 * Events are matched against these names, so a tool that writes files under another name would go
 * unnoticed by the guard.
 */
const FILE_WRITES = ['write_file', 'edit_file'];

/**
 * A blank or non-string option counts as not given; other text is returned untrimmed.
 */
export const optionText = (value: unknown): string | undefined =>
  typeof value === 'string' && value.trim() ? value : undefined;

/** The loop checks the arguments against the schema, and tells the model what does not fit. */
const resultTool = (schema: object, take: (value: unknown) => void): AgentTool => ({
  name: RESULT_TOOL,
  label: RESULT_TOOL,
  description: mt(
    '交回任务的结果，并结束你的工作。做完之后单独调用一次；写在回复里的内容没有人读。',
    'Hand in the result of your task, which ends your work. Call it once, by itself, when you are done; nobody reads what you write in a reply.',
  ),
  parameters: { type: 'object', properties: { result: schema }, required: ['result'] },
  executionMode: 'sequential',
  async execute(_id, args) {
    take((args as { result: unknown }).result);
    return { content: [{ type: 'text', text: 'ok' }], details: undefined, terminate: true };
  },
});

const askForResult = () =>
  mt(`做完后用 ${RESULT_TOOL} 交回结果。`, `When you are done, hand in your result with ${RESULT_TOOL}.`);

/** Runs one worker to its end. Never rejects. */
export async function runWorker(
  { ports, run, parent, shellGuard, signal, uncounted }: WorkerScope,
  { id, label, prompt, options }: WorkerJob,
  onProgress: (progress: Partial<Pick<WorkflowEntry, 'tokens' | 'branch'>>) => void,
): Promise<WorkerResult> {
  const files = new Set<string>();
  let tokens = 0;
  let worktree: Worktree | null = null;

  // With a working copy of its own, a worker's writes are skipped here, because `wrapUp` asks the
  // copy itself what changed.
  function observe(event: SubEvent): void {
    if (event.type === 'usage') {
      const { input, cacheRead, cacheWrite, output } = event.usage;
      tokens += input + cacheRead + cacheWrite + output;
      ports.emit(parent, event);
      onProgress({ tokens });
    } else if (worktree || !('name' in event) || !FILE_WRITES.includes(event.name)) return;
    else if (event.type === 'tool_start')
      shellGuard.writeStart(`${id}#${event.id}`, relPath(String(event.args.path), ports.root), id);
    else {
      // The write is closed in the guard even when the event has no path; only a path adds to the
      // changed files.
      shellGuard.writeEnd(`${id}#${event.id}`);
      if (event.path) files.add(relPath(event.path, ports.root));
    }
  }

  const shell: ToolRequest['shell'] = async (command, stop) => {
    let ran = false;
    let counted = false;
    const start = () => {
      // Set before the command starts, so that one which fails is still known to have run.
      ran = true;
      return command();
    };
    const count = (paths: string[]) => {
      counted = true;
      for (const path of paths) files.add(path);
    };
    // The guard calls `count` only when both snapshots succeed. A command that ran without it is
    // reported as uncounted, while one given up in the queue never ran and is not.
    return shellGuard.run(id, start, count, stop).finally(() => ran && !counted && uncounted());
  };

  async function work(): Promise<unknown> {
    const def = findAgent(ports.agents, optionText(options.type));
    const readOnly = ports.readOnly() || def.readOnly;
    const subId = newSubId();
    // Must be set before the subagent is created, since its tools depend on it and `observe` reads
    // it. A read-only worker gets no copy.
    if (options.isolation === 'worktree' && !readOnly) worktree = await ports.worktree(subId);
    if (worktree) onProgress({ branch: worktree.branch });
    // `typeof null` is 'object' too, so a null schema ends up as null and means plain text is
    // wanted.
    const schema = typeof options.schema === 'object' ? options.schema : null;
    const results: unknown[] = [];
    const subagent = await createSubagent(ports, {
      ...{ id: subId, label, def, run, readOnly, worktree },
      model: optionText(options.model),
      shell: worktree || readOnly ? undefined : shell,
      extraTools: schema ? [resultTool(schema, (value) => results.push(value))] : [],
      emit: observe,
    });

    let outcome = await subagent.run(schema ? `${prompt}\n\n${askForResult()}` : prompt, signal);
    // A worker that ended without an error but handed in nothing is reminded once, in the same
    // subagent.
    if (schema && results.length === 0 && !outcome.error) outcome = await subagent.run(askForResult(), signal);
    // A result that was handed in counts even if the outcome carries an error, and the last one
    // wins.
    if (results.length > 0) return results.at(-1);
    if (!schema && outcome.text) return outcome.text;
    throw new Error(outcome.error ?? tx('没有交回结果'));
  }

  async function wrapUp(): Promise<Pick<WorkerResult, 'branch' | 'note'>> {
    if (!worktree) return {};
    // Read before `finish()`, after which the copy may no longer be kept.
    for (const path of await worktree.changed()) files.add(path);
    const { kept, note } = await worktree.finish();
    return kept ? { branch: worktree.branch, note } : {};
  }

  // Any error after an abort is reported as stopped, not failed; a value that still came through
  // stays done.
  const outcome = await work().then(
    (value) => ({ status: 'done', value }) as const,
    (error) =>
      signal.aborted ? ({ status: 'stopped' } as const) : ({ status: 'failed', reason: errorText(error) } as const),
  );
  // If wrapping up fails, the outcome of the work stands, and the branch is still named so that
  // the copy can be found.
  const kept = await wrapUp().catch((error) => ({ branch: worktree?.branch, note: errorText(error) }));
  return { ...outcome, ...kept, files: [...files], tokens };
}
