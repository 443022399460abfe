import type { Todo } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { Circle, CircleCheck, CircleDot, ListChecks } from 'lucide-react';
import type { ToolCall } from '../../chat/index.ts';

/** The list that a call of `todo_write` wrote. A model's arguments may be of any shape. */
export function todosOf({ name, status, args }: ToolCall): Todo[] {
  // A failed call yields no list, so its output can be shown instead.
  if (name !== 'todo_write' || status === 'err' || !Array.isArray(args?.todos)) return [];
  // Entries that are null or lack a text content are dropped one by one; their status goes
  // unchecked, and an unknown one gets the plain circle.
  return args.todos.filter((todo) => typeof todo?.content === 'string');
}

function StatusMark({ status }: Pick<Todo, 'status'>) {
  if (status === 'completed') return <CircleCheck size={15} aria-label={tx('已完成')} />;
  return status === 'in_progress' ? (
    <CircleDot size={15} aria-label={tx('进行中')} />
  ) : (
    <Circle size={15} aria-hidden />
  );
}

export function TodoList({ todos }: { todos: Todo[] }) {
  const done = todos.filter(({ status }) => status === 'completed').length;
  return (
    <section className="todo-list" aria-label={tx('待办')}>
      <header>
        <ListChecks size={14} aria-hidden />
        {tx('待办')}
        <span className="todo-count">
          {done}/{todos.length}
        </span>
      </header>
      <ul>
        {todos.map(({ content, status }, index) => (
          <li key={index} data-status={status}>
            <StatusMark status={status} />
            <span>{content}</span>
          </li>
        ))}
      </ul>
    </section>
  );
}
