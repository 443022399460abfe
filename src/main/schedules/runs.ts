import type { BegunRun, ScheduledTask } from '@lumivane/core/channels';
import type { AppWindow } from '@lumivane/runtime';
import { sendTo } from '../channels/index.ts';

export type RunWindow = Pick<AppWindow, 'id' | 'isDestroyed' | 'send'>;

/** One load of a page. */
interface PageLoad {
  page: number;
  load: number;
}

interface Run {
  task: ScheduledTask;
  /** Absent while it waits for a page. */
  page?: number;
  begun?: BegunRun;
}

/**
 * The runs that pages were given and have not reported yet. Nothing tells in time that a page is about to reload, so
 * what a page held when it went is given out again, together with how far it had come.
 */
export function createRuns(
  candidates: () => RunWindow[],
  mayRun: (task: ScheduledTask, page: PageLoad) => boolean = () => true,
) {
  /** Page to the load of it that said it is ready. */
  const readyLoads = new Map<number, number>();
  const runs = new Set<Run>();

  const isReady = (window: RunWindow) => readyLoads.has(window.id) && !window.isDestroyed();

  /** A page may hold several runs of one task; their chats tell them apart. */
  function find(id: string, page: number, chat?: string): Run | undefined {
    const held = [...runs].filter((run) => run.task.id === id && run.page === page);
    return held.find((run) => run.begun?.chat === chat) ?? held[0];
  }

  function give(run: Run): boolean {
    const window = candidates().find(
      (one) => isReady(one) && mayRun(run.task, { page: one.id, load: readyLoads.get(one.id)! }),
    );
    run.page = window?.id;
    if (window) sendTo(window, 'schedules:due', run.task, run.begun);
    return window !== undefined;
  }

  function giveAgain(page: number): void {
    for (const run of runs) if (run.page === page || run.page === undefined) give(run);
  }

  return {
    isReady,
    count: () => runs.size,

    dispatch(task: ScheduledTask): boolean {
      const run = { task };
      if (give(run)) runs.add(run);
      return runs.has(run);
    },

    ready(page: number, load: number): void {
      if (readyLoads.get(page) === load) return;
      readyLoads.set(page, load);
      giveAgain(page);
    },

    /** The page was closed or has crashed. */
    lost(page: number): void {
      readyLoads.delete(page);
      giveAgain(page);
    },

    begin(id: string, page: number, chat: string): void {
      const run = find(id, page);
      if (run) run.begun = { chat, at: Date.now() };
    },

    end(id: string, page: number, chat?: string): void {
      const run = find(id, page, chat);
      if (run) runs.delete(run);
    },
  };
}
