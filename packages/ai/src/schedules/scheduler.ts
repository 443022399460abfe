import type { RunOutcome, ScheduledTask } from '@lumivane/core/channels';
import { newId } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { createQueue } from '@lumivane/core/queue';
import { nextAfterLast, nextInZone, nextRunAt } from './spec.ts';

export interface SchedulerStore {
  /** Fails when the tasks can't be read just now. It is asked again then, and nothing saved before. */
  load(): ScheduledTask[] | Promise<ScheduledTask[]>;
  save(tasks: ScheduledTask[]): void | Promise<void>;
  /** Whether somebody took the task. It is called inside the scheduler's queue, so it must not wait for the run. */
  dispatch(task: ScheduledTask): boolean;
  changed?(tasks: ScheduledTask[]): void;
  /** While they are held no task runs by itself. */
  areHeld?(): Promise<boolean>;
}

const MAX_ERROR_LENGTH = 300;

const interrupted = (task: ScheduledTask): ScheduledTask =>
  task.last?.status === 'running' ? { ...task, last: { ...task.last, status: 'error', error: tx('已中断') } } : task;

const running = (task: ScheduledTask, at: number): ScheduledTask => ({ ...task, last: { at, status: 'running' } });

const withNext = (task: ScheduledTask, next: number): ScheduledTask => ({
  ...task,
  next,
  enabled: task.enabled && next > 0,
});

/** After a wrong clock was set back, the next run would wait until it is as late again. */
function withoutDelay(task: ScheduledTask, now: number): ScheduledTask {
  const soonest = nextRunAt(task.spec, now);
  const isDelayed = (task.next ?? 0) > Math.max(soonest, nextRunAt(task.spec, soonest));
  return task.enabled && isDelayed ? { ...task, next: soonest } : task;
}

function byClock(task: ScheduledTask, now: number): ScheduledTask {
  const { spec, next: planned = 0, last, created } = task;
  const next = nextAfterLast(spec, nextInZone(spec, planned, now, last?.at), last?.at ?? created, now);
  return next === planned ? task : withNext(task, next);
}

/** Knows when tasks are due and how their runs ended. What a task does is up to whoever it is dispatched to. */
export function createScheduler(store: SchedulerStore) {
  let tasks: ScheduledTask[] = [];
  const inTurn = createQueue();
  let isLoaded = false;
  let started = false;

  async function load(): Promise<void> {
    tasks = (await store.load()).map(interrupted);
    isLoaded = true;
  }

  function inOrder<T>(operation: () => T | Promise<T>): Promise<T> {
    return inTurn(async () => {
      if (!isLoaded) await load();
      return operation();
    });
  }

  const replaced = (task: ScheduledTask) => tasks.map((each) => (each.id === task.id ? task : each));

  /** An edit that can't be saved has not happened. */
  async function edit(list: ScheduledTask[]): Promise<void> {
    await store.save(list);
    tasks = list;
    store.changed?.(tasks);
  }

  /** A run has happened whether or not that can be saved: on a full disk it must not repeat at every tick. */
  async function record(list: ScheduledTask[]): Promise<void> {
    tasks = list;
    try {
      await store.save(list);
    } finally {
      store.changed?.(tasks);
    }
  }

  const tick = () =>
    inOrder(async () => {
      if (await store.areHeld?.()) return;
      const now = Date.now();
      const list = tasks.map((stored) => {
        const task = byClock(stored, now);
        return task.enabled && task.next && task.next <= now && store.dispatch(task)
          ? withNext(running(task, now), nextRunAt(task.spec, now))
          : withoutDelay(task, now);
      });
      if (list.some((task, index) => task !== tasks[index])) await record(list);
    });

  return {
    tick,
    list: () => inOrder(() => tasks),

    /** `initial` holds for a new task alone. */
    upsert: (fields: Partial<ScheduledTask>, initial: Partial<ScheduledTask> = {}) =>
      inOrder(async () => {
        const now = Date.now();
        const former = tasks.find(({ id }) => id === fields.id);
        const own = { id: fields.id || newId(), created: former?.created ?? now };
        const merged = { enabled: true, ...(former ?? initial), ...fields, ...own } as ScheduledTask;
        // A task that was switched off has not missed the runs of that time.
        const kept = former?.enabled && JSON.stringify(former.spec) === JSON.stringify(merged.spec) && former.next;
        const task = withNext(merged, kept || nextRunAt(merged.spec, now));
        await edit(former ? replaced(task) : [...tasks, task]);
        return task;
      }),

    changeAll: (change: (task: ScheduledTask) => ScheduledTask) => inOrder(() => edit(tasks.map(change))),

    remove: (id: string) => inOrder(() => edit(tasks.filter((task) => task.id !== id))),

    runNow: (id: string) =>
      inOrder(async () => {
        const task = tasks.find((each) => each.id === id);
        if (!task || !store.dispatch(task)) return false;
        await record(replaced(running(task, Date.now())));
        return true;
      }),

    done: (id: string, { status, chat, error }: RunOutcome) =>
      inOrder(async () => {
        const task = tasks.find((each) => each.id === id);
        if (!task) return;
        const last = { at: task.last?.at ?? Date.now(), status, chat, error: error?.slice(0, MAX_ERROR_LENGTH) };
        await record(replaced({ ...task, last, ...(task.mode === 'thread' && chat && { chat }) }));
      }),

    start(intervalMs = 30_000): void {
      if (started) return;
      started = true;
      const tickLogged = () => void tick().catch((error) => console.error('[schedules]', error));
      setInterval(tickLogged, intervalMs);
      tickLogged();
    },
  };
}
