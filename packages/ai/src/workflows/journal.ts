/*
 * Reads the journal of a run, one JSON record to a line, and rebuilds the state of the run from
 * it. `parseJournal` gives the lines, and `workflowStatus` replays those of the last attempt into
 * one entry for each worker id. `withTotals` then adds the counts and sums. It needs just the
 * entries and some head data, so a run that is still live gets its totals in the same way.
 */
import type { WorkflowEntry, WorkflowState, WorkflowStatus } from '@lumivane/core/channels';
import type { ScriptBundle } from '../sandbox/index.ts';

/** What a resumed run needs in order not to ask a worker again. `key` stands for the request. */
export interface KeptAnswer {
  /**
   * A hash of the prompt and options, followed by how many times the attempt had asked the same:
   * the second time ends in `-2`.
   */
  key: string;
  value: unknown;
  /** Where its working copy stays. */
  note?: string;
}

/**
 * A worker may have two `start` lines, the later one with its branch. `run` opens an attempt, and
 * `finish` closes it.
 */
export type JournalLine =
  | ({ k: 'run'; run: string; title: string; at: number } & Partial<ScriptBundle>)
  | ({ k: 'start'; at: number } & Pick<WorkflowEntry, 'id' | 'label' | 'phase' | 'branch'>)
  | ({ k: 'end'; at: number; answer?: KeptAnswer } & Omit<WorkflowEntry, 'at' | 'endAt'>)
  | { k: 'finish'; state: WorkflowState; errors?: string[]; report?: string; at: number };

/** Lines that a crash cut short are skipped. */
export function parseJournal(text: string): JournalLine[] {
  return text.split('\n').flatMap((line) => {
    try {
      const record = JSON.parse(line);
      // The `?.` matters for a line that is valid JSON but holds `null`.
      return typeof record?.k === 'string' ? [record] : [];
    } catch {
      return [];
    }
  });
}

const union = (lists: (string | undefined)[][]) => [...new Set(lists.flat())].filter((item) => item !== undefined);

/** The status of a run with these entries. */
export function withTotals(
  run: Omit<WorkflowStatus, 'counts' | 'total' | 'files' | 'branches' | 'tokens'>,
): WorkflowStatus {
  const { entries } = run;
  const counts = { done: 0, failed: 0, stopped: 0, interrupted: 0 };
  // Queued and running entries have no counter and show up in `total` alone: of five entries with
  // two running, the counts add up to 3.
  for (const { status } of entries) if (status !== 'queued' && status !== 'running') counts[status]++;
  return {
    ...run,
    counts,
    total: entries.length,
    files: union(entries.map(({ files }) => files)),
    branches: union(entries.map(({ branch, branches = [] }) => [branch, ...branches])),
    tokens: entries.reduce((sum, { tokens }) => sum + tokens, 0),
  };
}

/** A run's last attempt as its journal tells it. What began and never ended was interrupted. */
export async function workflowStatus(
  run: string,
  read: () => Promise<JournalLine[] | undefined>,
): Promise<WorkflowStatus | null> {
  const lines = (await read()) ?? [];
  const header = lines.findLast((line) => line.k === 'run');
  if (!header) return null;
  // Worker ids start again at `a1` in each attempt, so lines of earlier attempts would mix with
  // those of this one.
  const attempt = lines.slice(lines.lastIndexOf(header));
  const entries = new Map<string, WorkflowEntry>();
  for (const line of attempt) {
    if (line.k === 'start') {
      const { id, label, phase, at, branch } = line;
      entries.set(id, { id, label, phase, at, ...(branch && { branch }), status: 'interrupted', files: [], tokens: 0 });
    } else if (line.k === 'end') {
      // The `at` of an `end` line is the time of the end. The start time comes from the entry made
      // by the `start` line, and stays undefined for a reused answer, which has no such line.
      const { k: _kind, answer: _answer, at: endAt, files = [], tokens = 0, ...entry } = line;
      entries.set(line.id, { ...entry, files, tokens, at: entries.get(line.id)?.at, endAt });
    }
  }
  const finish = attempt.findLast((line) => line.k === 'finish');
  return withTotals({
    run,
    title: header.title,
    attempts: lines.filter(({ k }) => k === 'run').length,
    state: finish?.state ?? 'interrupted',
    entries: [...entries.values()],
    scriptErrors: finish?.errors ?? [],
    startedAt: header.at,
    ...(finish && { endedAt: finish.at }),
  });
}
