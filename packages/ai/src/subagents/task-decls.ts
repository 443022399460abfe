/*
 * Builds the declarations that show the model how to start, message and stop subagents: names,
 * labels, descriptions and JSON schemas, but no behaviour. task-tools.ts pairs them with the
 * functions that do the work and relies on matching argument names. The declarations are made by
 * function calls, so the wording that mt picks and the list of agent types belong to the moment of
 * the call, not of module load.
 */
import { mt, tx } from '@lumivane/core/i18n';
import { TASK_TOOL } from '../plan/index.ts';
import { text } from '../tool-schema/index.ts';
import type { AgentDef } from './agent-types.ts';

const MODEL_TIERS = ['small', 'medium', 'large', 'max'];
/**
 * Counted in string units after whitespace is collapsed, and applied to each type on its own, not
 * to the whole list.
 */
const MAX_TYPE_DESCRIPTION = 600;

const subId = () => text(mt('task 返回的编号', 'The id that task gave'));

/**
 * The agents end up only in the description text; `type` has no enum, so an unknown name passes
 * the schema and is left to findAgent at run time. After a change to the list the declaration must
 * be built again for the model to see it.
 */
export function taskDecl(agents: AgentDef[]) {
  // Each type has to stay on one line of the bulleted list, so a description such as `Finds\n
  // bugs` becomes `Finds bugs` before it is cut.
  const types = agents
    .map(({ name, description }) => `- ${name}: ${description.replace(/\s+/g, ' ').slice(0, MAX_TYPE_DESCRIPTION)}`)
    .join('\n');
  return {
    name: TASK_TOOL,
    label: tx('子 agent'),
    hint: tx('把独立的活交给子 agent，几个可以同时做'),
    description: mt(
      `把一件事交给一个子 agent。它有自己的上下文，只有最后的报告会回到你这里。类型：
${types}

- 适合要翻很多文件的调查，和互不依赖的几件事。已经知道读哪个文件、两三步就能做完的，自己做更快。
- 它看不到这段对话，也不能提问。prompt 要写全：目标和原因、已知的情况和路径、不要碰什么、报告里要有什么。
- 同一条回复里只放 task 调用，它们就会同时运行。同时改文件的，要么各管各的文件，要么各用一份工作副本。
- 用户看不到报告，要紧的内容由你转告。报告是它自己的说法，重要的结论要核实。`,
      `Hand one job to a subagent. It works in a context of its own, and only its final report comes back to you. Types:
${types}

- Good for research over many files, and for several independent jobs. When you know which file to read, or two or three steps will do, you are faster yourself.
- It cannot see this conversation or ask back. Put everything into prompt: the goal and why, what is known and where, what to leave alone, what the report must hold.
- Calls run at the same time when a reply holds nothing but task calls. Those that edit at once need separate files, or a working copy each.
- The user does not see the report, so pass on what matters. A report is the subagent's own claim: check what is important.`,
    ),
    parameters: {
      type: 'object',
      properties: {
        title: text(mt('几个字的标题，用户会看到', 'A title of a few words, shown to the user')),
        prompt: text(mt('完整的任务说明', 'The complete task')),
        type: text(mt('类型，默认 general', 'The type; general by default')),
        model: {
          ...text(
            mt(
              '用户设置的模型档位；不填就用这个类型的，通常和你一样',
              "One of the user's model tiers; by default the type's model, usually your own",
            ),
          ),
          enum: MODEL_TIERS,
        },
        isolation: {
          ...text(
            mt(
              '在单独的 git 工作副本和分支上工作，从最近一次提交开始（不含未提交的改动）；改动要由你合并',
              'Work in a git working copy and branch of its own, from the latest commit (without uncommitted changes); merging is up to you',
            ),
          ),
          enum: ['worktree'],
        },
        background: {
          type: 'boolean',
          description: mt(
            '立刻返回一个编号；做完时报告会作为新消息送来，这一轮已经结束也会叫醒你。不要轮询',
            'Return at once with an id; the report arrives as a new message, even after your turn has ended. Do not poll',
          ),
        },
      },
      required: ['title', 'prompt'],
    },
  };
}

export const sendDecl = () => ({
  name: 'task_send',
  label: tx('给子 agent 发消息'),
  description: mt(
    '给后台子 agent 发一条消息。还在做的会照着调整；已经做完的会带着之前的上下文接着做。',
    'Send a message to a background subagent. One that is at work adjusts; one that has finished goes on with its earlier context.',
  ),
  parameters: {
    type: 'object',
    properties: { id: subId(), message: text(mt('要说的话', 'What to tell it')) },
    required: ['id', 'message'],
  },
});

/**
 * The promise of no report is kept by `work` in task-tools.ts, which skips notify once the signal
 * is aborted.
 */
export const stopDecl = () => ({
  name: 'task_stop',
  label: tx('停止子 agent'),
  description: mt(
    '叫停一个后台子 agent。它不会再交报告，已经做的改动还在。',
    'Stop a background subagent. It sends no report; what it has changed stays.',
  ),
  parameters: { type: 'object', properties: { id: subId() }, required: ['id'] },
});

export const taskDecls = (agents: AgentDef[]) => [taskDecl(agents), sendDecl(), stopDecl()];
