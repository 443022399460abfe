// Commands and subagents that the shell reports as tasks. Those in the background keep the turn open after its reply.
import type { JsonRecord } from '@lumivane/core/formats';
import type { Send } from '../../adapter/index.ts';
import { toolOutput } from '../../output/index.ts';
import { redactOutput } from '../../secrets/index.ts';
import { recordsOf, textOf } from '../../streams/index.ts';

interface Task {
  /** The tool call that started it. */
  call: string;
  type: string;
  isAgent: boolean;
  /** Its line in the list. */
  text: string;
  isBackground: boolean;
}

interface Cards {
  isAgentCall(call: string): boolean;
  conclude(call: string, summary: string): void;
}

const CARD = 'background_task';

export function createBackground(send: Send, cards: Cards) {
  const known = new Map<string, Task>();
  const running = new Map<string, Task>();
  const settled = new Set<string>();
  /** Gone from the shell's list. How they ended is told only by the notification that follows. */
  const missing = new Set<string>();
  /** Only the shell's list tells of a workflow, and of a command that it moved to the background at its time limit. */
  let listed = new Set<unknown>();

  const list = () => [...running].flatMap(([id, { text, isBackground }]) => (isBackground ? { id, text } : []));
  const sendList = () => send({ type: 'bg_tasks', tasks: list() });

  function showInBackground(id: string, task: Task): void {
    task.isBackground = true;
    const args = { description: task.text, kind: task.type };
    if (!task.isAgent) send({ type: 'tool_start', id: `bg-${id}`, name: CARD, args });
    sendList();
  }

  function started(line: JsonRecord): void {
    const [id, call, type] = [textOf(line.task_id), textOf(line.tool_use_id), textOf(line.task_type)];
    if (!id) return;
    const bg = line.is_backgrounded === true || listed.has(id);
    const text = redactOutput(textOf(line.description) || textOf(line.command) || type).slice(0, 200);
    const task = { call, type, isAgent: type === 'local_agent', text, isBackground: false };
    known.set(id, task);
    running.set(id, task);
    settled.delete(id);
    const kind = textOf(line.subagent_type);
    if (task.isAgent && call)
      send({
        type: 'sub',
        parent: call,
        ev: { type: 'state', running: true, ...(kind && { kind }), ...(bg && { bg }) },
      });
    if (bg) showInBackground(id, task);
  }

  /** Gives whether it was in the list. `failure` is why it did not complete. */
  function close(id: string, failure?: string, summary?: string): boolean {
    const task = running.get(id);
    if (!task) return false;
    running.delete(id);
    const output = toolOutput(summary);
    if (task.isAgent && task.call) send({ type: 'sub', parent: task.call, ev: { type: 'state', running: false } });
    if (!task.isAgent && task.isBackground) {
      const card = { type: 'tool_end', id: `bg-${id}`, name: CARD, isError: !!failure } as const;
      send({ ...card, ...(output && { output }), ...(failure && { detail: failure }) });
    }
    return task.isBackground;
  }

  function settle(id: string, failure?: string, summary?: string): void {
    settled.add(id);
    missing.delete(id);
    if (close(id, failure, summary)) sendList();
  }

  /** `stoppedAs` stands for the shell's own word when it was we who stopped the task. */
  function notified(line: JsonRecord, stoppedAs?: string): void {
    const [id, summary, status] = [textOf(line.task_id), textOf(line.summary), textOf(line.status) || 'completed'];
    if (settled.has(id)) return;
    const call = textOf(line.tool_use_id) || (known.get(id)?.call ?? '');
    const failure = status === 'completed' ? undefined : (stoppedAs ?? status);
    if (call && (known.get(id)?.isAgent || cards.isAgentCall(call))) {
      cards.conclude(call, summary);
      if (failure) send({ type: 'sub', parent: call, ev: { type: 'error', message: failure } });
    }
    if (id) settle(id, failure, summary);
  }

  function listChanged(line: JsonRecord): void {
    listed = new Set(recordsOf(line.tasks).map(({ task_id }) => task_id));
    for (const [id, task] of running) if (listed.has(id) && !task.isBackground) showInBackground(id, task);
    for (const { id } of list()) listed.has(id) ? missing.delete(id) : missing.add(id);
  }

  return {
    started,
    notified,
    listChanged,
    /** So that a lost notification never leaves the turn waiting. */
    settleMissing(failure?: string): void {
      for (const id of missing) settle(id, failure);
    },
    count: () => (running.size === 0 ? 0 : list().length - missing.size),
    abandon(detail: string): void {
      missing.clear();
      if ([...running.keys()].filter((id) => close(id, detail)).length > 0) sendList();
    },
  };
}
