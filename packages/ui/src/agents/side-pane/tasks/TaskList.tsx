/*
 * Puts the to-dos above one list of cards, running tasks first and then the rest. Both come from
 * hooks on the conversation, and a single clock serves all the cards. When the tab was opened for
 * a certain task, the request's target picks the card and its nonce tells the card to open.
 */
import { tx } from '@lumivane/core/i18n';
import { ListChecks } from 'lucide-react';
import { Fragment } from 'react';
import type { PaneTabProps } from '../../pane-tabs/index.ts';
import { TodoList, useSeconds } from '../../thread/index.ts';
import { PaneNotice } from '../rows.tsx';
import { TaskCard } from './TaskCard.tsx';
import { useTasks, useTodos } from './tasks.ts';

/** The agent's to-dos, and all that runs or ran beside the conversation. */
export function TaskList({ chatKey, tab: { request } }: PaneTabProps) {
  const todos = useTodos(chatKey);
  // groupBy leaves out a group that has no members, hence the defaults. Whatever isn't running,
  // queued tasks included, lands in `ended`.
  const { running = [], ended = [] } = Object.groupBy(useTasks(chatKey), ({ state }) =>
    state === 'running' ? 'running' : 'ended',
  );
  // Ticks only while a task runs, since ended ones show a fixed time.
  const now = useSeconds(running.length > 0);
  if (todos.length + running.length + ended.length === 0) {
    return (
      <PaneNotice
        icon={<ListChecks size={28} strokeWidth={1.4} aria-hidden />}
        text={tx('还没有任务。待办、子 agent、工作流和后台命令会列在这里。')}
      />
    );
  }
  return (
    <div className="pane-scroll task-list">
      {todos.length > 0 && <TodoList todos={todos} />}
      {/* One list, so that a card stays open when its task ends. */}
      {[...running, ...ended].map((task) => (
        <Fragment key={`${task.kind} ${task.id}`}>
          {task === running[0] && <h3>{tx('进行中')}</h3>}
          {task === ended[0] && <h3>{tx('已结束')}</h3>}
          <TaskCard
            chatKey={chatKey}
            task={task}
            now={now}
            asked={request?.target === task.id ? request.nonce : undefined}
          />
        </Fragment>
      ))}
    </div>
  );
}
