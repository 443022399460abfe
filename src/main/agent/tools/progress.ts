import { COMPACT_TOOL, compactRequests } from '@lumivane/ai/compaction';
import type { Todo } from '@lumivane/core/channels';
import { ChatMap } from '@lumivane/core/chat-memory';
import { mt, tx } from '@lumivane/core/i18n';
import { defineTool, type MainTool, parameters, text } from './tool.ts';

/**
 * Kept by conversation and not by helper, so a helper that writes a list replaces the one of its
 * conversation.
 */
const todoLists = new ChatMap<Todo[]>();

/** The conversation's to-do list as its model last wrote it. */
export const todosOf = (sid: string): Todo[] => todoLists.get(sid) ?? [];

/**
 * The keys also serve as the statuses that the tool's schema allows, so a status added here is
 * offered to the model as well.
 */
const boxes: Record<Todo['status'], string> = { pending: '[ ]', in_progress: '[>]', completed: '[x]' };

/**
 * With three steps, the first completed and the second in progress, the English heading says "1/3
 * done", and the lines begin with [x], [>] and [ ].
 */
function todoReply(todos: Todo[]): string {
  if (todos.length === 0) return mt('待办清单已清空。', 'The to-do list is cleared.');
  const progress = `${todos.filter(({ status }) => status === 'completed').length}/${todos.length}`;
  const lines = todos.map(({ content, status }) => `${boxes[status]} ${content}`);
  return [mt(`待办清单（已完成 ${progress}）：`, `To-do list (${progress} done):`), ...lines].join('\n');
}

const todoWrite = () =>
  defineTool<{ todos?: Todo[] }>({
    name: 'todo_write',
    label: tx('待办清单'),
    hint: tx('列出步骤，边做边更新'),
    description: mt(
      `写下当前任务的步骤清单，用户能看到它。任务有三步以上，或者用户一次提了几件事时使用；简单的事不用。
每次都传完整的清单，它会替换原来的。开始一步时标为 in_progress（同时只有一项），真正做完就马上标为 completed；没做成的不要标完成。把更新和下一步的工具调用放在同一条回复里。`,
      `Write down the steps of the current task; the user sees the list. Use it for work of three or more steps, or when the user asks for several things at once, not for simple ones.
Always pass the whole list: it replaces the former one. Mark a step in_progress when you start it (one at a time) and completed as soon as it is really done, never when it failed. Send an update in the same reply as the next step's tool calls.`,
    ),
    parameters: parameters(
      {},
      {
        todos: {
          type: 'array',
          description: mt('完整的清单；空的就是清空', 'The whole list; an empty one clears it'),
          items: parameters({
            content: text(mt('一句话说明这一步', 'The step, in one short sentence')),
            status: { type: 'string', enum: Object.keys(boxes) },
          }),
        },
      },
    ),
    run({ todos = [] }, { sid }) {
      todoLists.set(sid, todos);
      return todoReply(todos);
    },
  });

const compactContext = () =>
  defineTool<{ focus?: string }>({
    name: COMPACT_TOOL,
    label: tx('压缩上下文'),
    hint: tx('对话太长时，把较早的部分压缩成摘要'),
    description: mt(
      '在下一步之前，把对话里较早的部分压缩成摘要。上下文快满时会自动压缩，所以只在用户要求，或者一大段工作已经结束、它的细节不再需要时调用。',
      'Have the older part of the conversation replaced by a summary before the next step. This happens by itself when the context fills up, so call it only when the user asks, or when a long stretch of work is over and its details are no longer needed.',
    ),
    parameters: parameters({}, { focus: text(mt('摘要里必须保留的内容', 'What the summary must keep')) }),
    // Only notes the wish; nothing has been compacted when the reply goes out. A helper's request
    // is filed under its own id, so that it concerns the helper's context and not that of the
    // conversation. A second call before then replaces the first one's focus.
    run({ focus }, { sid, asker }) {
      compactRequests.set(asker?.id ?? sid, { focus });
      return mt('好的，下一步之前会压缩上下文。', 'OK. The context will be compacted before the next step.');
    },
  });

export const progressTools = (): MainTool[] => [todoWrite(), compactContext()];
