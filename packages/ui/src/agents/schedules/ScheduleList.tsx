/*
 * Shows the scheduled tasks as rows and passes a clicked one to the caller, which owns the editor.
 * The tasks are fetched on mount and again by a timer, and a change reported by the platform
 * replaces them in between. A fetch that fails is ignored, so the former list stays on screen.
 */
import './schedules.css';

import { describeSchedule } from '@lumivane/ai/schedules';
import type { ScheduledTask } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { Bell, CalendarClock, LoaderCircle, Plus } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useMayDo } from '../../frame/app/index.ts';
import { IconButton } from '../../kit/controls/index.ts';
import { HeldTasks } from './HeldTasks.tsx';
import { elsewhereText } from './notices.ts';
import { useSchedules } from './platform.ts';
import { shortTime } from './short-time.ts';

const REFRESH_MS = 30_000;

function useTasks(): ScheduledTask[] | undefined {
  const schedules = useSchedules();
  // Undefined until the first answer, which keeps the hint for an empty list from showing while it
  // loads.
  const [tasks, setTasks] = useState<ScheduledTask[]>();
  useEffect(() => {
    const ask = () => schedules?.list().then(setTasks, () => {});
    void ask();
    const timer = setInterval(ask, REFRESH_MS);
    const stop = schedules?.onChanged(setTasks);
    return () => {
      clearInterval(timer);
      stop?.();
    };
  }, [schedules]);
  return tasks;
}

function TaskRow({ task, onOpen }: { task: ScheduledTask; onOpen: () => void }) {
  const { name, prompt, spec, enabled, next, last, remind, elsewhere } = task;
  // A reminder is exempt: it shows its time even when `elsewhere` is set.
  const waits = elsewhere && !remind ? elsewhereText(elsewhere) : '';
  // An enabled task without a next time, such as a one-time task that is spent, reads as disabled
  // too. In the row a running task shows the spinner instead, and an enabled one that waits for
  // its library says so.
  const time = enabled && next ? shortTime(next) : tx('停用');
  return (
    <button
      type="button"
      className={enabled ? 'menu-item schedule-row' : 'menu-item schedule-row off'}
      title={[describeSchedule(spec), waits, prompt].filter(Boolean).join('\n')}
      onClick={onOpen}
    >
      {remind ? <Bell size={15} aria-hidden /> : <CalendarClock size={15} aria-hidden />}
      <span>{name}</span>
      {last?.status === 'running' ? (
        <LoaderCircle className="spin" size={14} aria-label={tx('运行中')} />
      ) : (
        <small className={last?.status === 'error' ? 'failed' : undefined} title={last?.error}>
          {enabled && waits ? tx('等它的书库') : time}
        </small>
      )}
    </button>
  );
}

/** `onEdit` is to open the editor for that task, or with none for a new one. */
export function ScheduleList({ onEdit }: { onEdit: (task?: ScheduledTask) => void }) {
  const tasks = useTasks();
  const mayCreate = useMayDo('approve');
  if (!useSchedules()) return null;
  return (
    <section className="schedule-list">
      <header>
        <h3>{tx('定时任务')}</h3>
        {mayCreate && (
          <IconButton label={tx('新建定时任务')} onClick={() => onEdit()}>
            <Plus size={16} aria-hidden />
          </IconButton>
        )}
      </header>
      <HeldTasks />
      {tasks?.map((task) => (
        <TaskRow key={task.id} task={task} onOpen={() => onEdit(task)} />
      ))}
      {tasks?.length === 0 && <p>{tx('让 Zarize 按时做一件事，或者到时间提醒你。也可以直接在对话里说。')}</p>}
    </section>
  );
}
