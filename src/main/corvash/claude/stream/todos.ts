// Folds the calls of Claude Code's three task tools into the one list that a to-do card shows.
import type { JsonRecord } from '@lumivane/core/formats';
import { contentText } from '../../output/index.ts';
import { textOf } from '../../streams/index.ts';

export const TASK_TOOLS = new Set(['TaskCreate', 'TaskUpdate', 'TaskList']);

const STATUSES = ['pending', 'in_progress', 'completed', 'deleted'] as const;
const LISTED = /^\s*(?:[-*]\s*)?#?(\d+)[.:)]?\s*\[\s*(pending|in[_ -]progress|completed)\s*\]\s*(.+)$/i;

interface Todo {
  content: string;
  status: Exclude<(typeof STATUSES)[number], 'deleted'>;
}

interface Task {
  subject: string;
  /** The title while it is in progress. */
  activeForm: string;
  status: Todo['status'];
}

const statusOf = (value: unknown) =>
  STATUSES.find((status) => status === textOf(value).toLowerCase().replace(/[\s-]/g, '_'));

export type TaskReducer = ReturnType<typeof createTaskReducer>;

/** It belongs to the chat: a task of one turn may be completed in the next. */
export function createTaskReducer() {
  let tasks = new Map<string, Task>();
  let highest = 0;

  function create(input: JsonRecord, result: string): boolean {
    const subject = textOf(input.subject) || textOf(input.title);
    if (!subject) return false;
    const id = (/Task\s+#(\d+)/i.exec(result) ?? /#(\d+)/.exec(result))?.[1] ?? String(highest + 1);
    highest = Math.max(highest, Number(id));
    tasks.delete(id);
    tasks.set(id, { subject, activeForm: textOf(input.activeForm), status: 'pending' });
    return true;
  }

  function update(input: JsonRecord): boolean {
    const id = String(input.taskId);
    const task = tasks.get(id);
    if (!task) return false;
    const status = statusOf(input.status) ?? task.status;
    if (status === 'deleted') return tasks.delete(id);
    const subject = textOf(input.subject) || task.subject;
    tasks.set(id, { subject, activeForm: textOf(input.activeForm) || task.activeForm, status });
    return true;
  }

  function replace(result: string): boolean {
    const listed = new Map<string, Task>();
    for (const line of result.split('\n')) {
      const [, id, word, subject = ''] = LISTED.exec(line.trimEnd()) ?? [];
      if (!id) continue;
      listed.set(id, {
        subject,
        activeForm: tasks.get(id)?.activeForm ?? '',
        status: statusOf(word) as Todo['status'],
      });
      highest = Math.max(highest, Number(id));
    }
    if (listed.size > 0) tasks = listed;
    return listed.size > 0;
  }

  return {
    /** Takes a call that succeeded, and gives the whole list; nothing when the call tells nothing about it. */
    fold(name: string, input: JsonRecord, content: unknown): Todo[] | undefined {
      const result = contentText(content);
      const folded =
        name === 'TaskCreate' ? create(input, result) : name === 'TaskList' ? replace(result) : update(input);
      if (!folded) return undefined;
      return [...tasks.values()].map(({ subject, activeForm, status }) => ({
        content: (status === 'in_progress' && activeForm) || subject,
        status,
      }));
    },
  };
}
