import type { BotRun, NewBotLine, RunId } from '@lumivane/core/bots';
import { createQueues } from '@lumivane/core/queue';
import type { RunContext } from './context.ts';
import { createRunQueue } from './queue.ts';
import { createRecords } from './records.ts';
import type { BotRunsOptions, RunEnd } from './types.ts';

/** What all that happens to the runs of one library shares. */
export function createRunState(options: BotRunsOptions) {
  const { ports, store, emit } = options;
  /** Runs of whose lines the disk has refused some. */
  const gaps = new Set<RunId>();

  return {
    options,
    records: createRecords(store, ports),
    queue: createRunQueue(),
    live: new Map<RunId, RunContext>(),
    /** The runs that have this process's attention: at work, or waiting for their chat. */
    dones: new Map<RunId, Promise<RunEnd>>(),
    /** What runs were told from outside, also before they worked. */
    cancelled: new Map<RunId, string | undefined>(),
    halts: new Map<RunId, string>(),
    gaps,
    /** One after the other, whatever is done to a stored run. */
    inTurn: createQueues(),
    async say(run: BotRun, line: NewBotLine, strict?: boolean): Promise<void> {
      const isStored = await emit(run.botId, run.chatId, { ...line, runId: run.id }, strict);
      if (!isStored) gaps.add(run.id);
    },
    note: (tag: string, run: BotRun, error: unknown): void => ports.log(tag, run.id, String(error).slice(0, 300)),
  };
}

export type RunState = ReturnType<typeof createRunState>;
