import type { Todo } from '@lumivane/core/channels';
import { clockStyle, langTag, tx } from '@lumivane/core/i18n';
import { useMemo } from 'react';
import { useSession } from '../../chat/index.ts';
import { agentBridge, fmtDuration, type PanelTask, todosOf, usePanelModel } from '../../thread/index.ts';

/** A conversation's tasks, the latest first. */
export const useTasks = (chatKey: string): PanelTask[] =>
  usePanelModel(chatKey)
    .tasks.toReversed()
    .sort((a, b) => (b.at ?? 0) - (a.at ?? 0));

/** The list that the agent wrote last. */
export function useTodos(chatKey: string): Todo[] {
  const call = useSession(chatKey, ({ messages }) => {
    for (let index = messages.length - 1; index >= 0; index--) {
      const last = messages[index]!.tools.findLast(({ name, status }) => name === 'todo_write' && status !== 'err');
      if (last) return last;
    }
    return undefined;
  });
  return useMemo(() => (call ? todosOf(call) : []), [call]);
}

/** With the day unless that is today. */
function clockTime(at: number): string {
  const today = new Date(at).toDateString() === new Date().toDateString();
  const day = today ? {} : ({ month: 'short', day: 'numeric' } as const);
  return new Date(at).toLocaleString(langTag(), { ...day, ...clockStyle() });
}

/** How long a task has been running; else when it began, or when a timer runs next. */
export function taskTime({ kind, state, at }: PanelTask, now: number): string {
  if (!at) return '';
  return state === 'running' && kind !== 'timer'
    ? fmtDuration(Math.max(1, Math.round((now - at) / 1000)) * 1000)
    : clockTime(at);
}

export function taskFacts({ kind, state, at, childRunning, childDone, steps, code }: PanelTask): string[] {
  const facts: string[] = [];
  if (childRunning) facts.push(tx('{n} 个智能体正在运行', { n: childRunning }));
  if (childDone) facts.push(tx('{n} 个已完成', { n: childDone }));
  if (steps) facts.push(tx('调用了 {n} 个工具', { n: steps }));
  if (kind === 'command') {
    if (state !== 'running' && code !== undefined)
      facts.push(code === null ? tx('已停止') : tx('退出码 {n}', { n: code }));
    return facts;
  }
  if (kind === 'timer' && at) facts.push(tx('下次 {t}', { t: clockTime(at) }));
  if (state === 'failed') facts.push(tx('失败'));
  if (state === 'stopped') facts.push(tx('已停止'));
  return facts;
}

async function stopTask(chatKey: string, { id, kind, stop }: PanelTask): Promise<unknown> {
  const agent = agentBridge();
  if (stop) return stop();
  if (kind === 'command') return agent?.bgKill(chatKey, id);
  if (kind === 'workflow') return agent?.workflowStop(id);
  return agent?.stopSub(chatKey, id);
}

/** None for a task that can't be stopped. One whose stop fails simply goes on showing as running. */
export const taskStopAction = (chatKey: string, task: PanelTask): (() => void) | undefined =>
  task.state === 'running' && task.canStop ? () => void stopTask(chatKey, task).catch(() => {}) : undefined;
