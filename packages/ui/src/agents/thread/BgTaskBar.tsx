/*
 * Shows what a conversation still runs in the background, with a way to the list of tasks and a
 * button that stops it all. Hub tasks from the session and the agent's own jobs are merged into
 * one list, which supplies the label and the tooltip. Stopping treats the two sorts apart again.
 */
import { tx } from '@lumivane/core/i18n';
import { cleanErrorText, useAppStore } from '../../frame/app/index.ts';
import { isVibeKey, useSession } from '../chat/index.ts';
import { Spinner } from './marks.tsx';
import { fmtDuration } from './numbers.ts';
import { useOpeners } from './open.ts';
import { useBgJobs } from './panel/background-jobs.ts';
import { agentBridge } from './place.ts';
import { useSeconds } from './use-seconds.ts';
import './thread.css';

/** Leads to the list of tasks beside a Zarize conversation; plain text where there is none. */
export function TaskLink({ sessionKey, task, text }: { sessionKey: string; task?: string; text: string }) {
  const side = useSession(sessionKey, (session) => session.side);
  const open = useOpeners((openers) => openers.tasks);
  // Without a registered opener, in a side chat or outside Zarize, there is no list to lead to.
  if (!open || side || !isVibeKey(sessionKey)) return <span className="task-link">{text}</span>;
  return (
    <button
      type="button"
      className="task-link chat-link"
      title={tx('在后台任务里查看')}
      onClick={() => open(sessionKey, { task })}
    >
      {text}
    </button>
  );
}

/** What a conversation still has running in the background: a hub shell's tasks, and its own commands. */
export function BgTaskBar({ sessionKey }: { sessionKey: string }) {
  const hubTasks = useSession(sessionKey, (session) => session.bg) ?? [];
  const jobs = useBgJobs(sessionKey);
  const tasks = [...hubTasks, ...jobs.map(({ id, command }) => ({ id, text: command }))];
  // A running time is shown only for a lone job, so several jobs need no ticking.
  const now = useSeconds(jobs.length === 1);
  if (tasks.length === 0) return null;
  // A single task is named and linked directly; with more, the bar gives their number and the link
  // carries no task.
  const only = tasks.length === 1 ? tasks[0] : undefined;
  const stop = () => {
    const agent = agentBridge();
    // Hub tasks are stopped by one call for the whole conversation, jobs one at a time. The first
    // failure shows a message but doesn't hold back the other calls, which have already started.
    Promise.all([
      hubTasks.length > 0 && agent?.corvash.stopBg(sessionKey),
      ...jobs.map(({ id }) => agent?.bgKill(sessionKey, id)),
    ]).catch((error) => useAppStore.getState().showToast(cleanErrorText(error)));
  };
  // The time needs a job's start, so a lone hub task has none. It is rounded to whole seconds and
  // never below one: 400 ms reads as 1 s.
  return (
    <div className="bg-task-bar" title={tasks.map(({ text }) => text).join('\n')}>
      <Spinner />
      <TaskLink
        sessionKey={sessionKey}
        task={only?.id}
        text={only?.text ?? tx('{n} 个后台任务', { n: tasks.length })}
      />
      {only && jobs[0] && (
        <span className="bg-task-time">
          {fmtDuration(Math.max(1, Math.round((now - jobs[0].startedAt) / 1000)) * 1000)}
        </span>
      )}
      <button type="button" className="chat-link" onClick={stop}>
        {tx('停止后台任务')}
      </button>
    </div>
  );
}
