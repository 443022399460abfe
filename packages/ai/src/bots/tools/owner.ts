/*
 * Gives a bot the tools by which it turns to its owner: questions, proposals, a visible list of
 * steps and the result of a routine. Questions and proposals take one path: the model's arguments
 * go through a check from the proposals module, and what comes back travels as details.pause in
 * the reply. None of them carries out the change it proposes. The list and the routine tools
 * answer at once without a pause, and nothing here remembers an earlier call.
 */
import type { BotCard, BotLimits, BotTodo } from '@lumivane/core/bots';
import { mt, tx } from '@lumivane/core/i18n';
import { choice, flag, list, parameters, text, texts } from '../../tool-schema/index.ts';
import {
  checkBotUpdate,
  checkQuestions,
  checkRoutineProposal,
  checkSkillProposal,
  type ProposalRequest,
} from '../proposals/index.ts';
import { type BotTool, botTool, type Reply } from './tool.ts';

/**
 * Shared by all tools below, as none of them needs a judgement per call. Without 'as const' the
 * two values would widen to string and no longer fit a binding's type.
 */
const own = { family: 'own', effect: 'internal' } as const;
const asked = (pause: ProposalRequest): Reply => ({
  text: mt('等主人回答。', 'Waiting for your owner.'),
  details: { pause },
});

/**
 * The time, limits and sets are functions because propose_routine asks for them at each call, so a
 * long-lived toolset checks against current values; bot is taken once. The functions are
 * destructured and called bare, so an implementation must not depend on 'this'.
 */
export interface OwnerContext {
  bot: BotCard;
  now(): number;
  limits(): BotLimits;
  sets(): readonly { id: string; name: string }[];
  skill?(name: string): Promise<{ source: string; body: string } | null>;
}

/**
 * Without a skill lookup, propose_skill is left out of the list altogether. With one, the proposed
 * name is trimmed and its inner white space turned into hyphens before the lookup: ' tidy  my
 * inbox ' is looked up as 'tidy-my-inbox'. The check gets the arguments unchanged, next to the
 * skill found or null.
 */
export const askingTools = ({ bot, now, limits, sets, skill }: OwnerContext): BotTool[] => [
  botTool(
    {
      name: 'ask_owner',
      label: tx('问主人'),
      description: mt(
        '有一件事只有主人能决定，而且不问就做不下去时，问他。给几个选项；他也可以自己写。',
        'Ask your owner when only they can decide and you cannot go on without it. Offer options; they may also write their own answer.',
      ),
      parameters: parameters({
        questions: list(
          parameters(
            { question: text(mt('问题', 'The question')), options: texts(mt('选项', 'The options')) },
            { multi: flag(mt('可以选几个', 'More than one may be chosen')) },
          ),
          mt('问题', 'The questions'),
        ),
      }),
    },
    own,
    (args) => asked({ kind: 'question', steps: checkQuestions(args) }),
  ),
  botTool(
    {
      name: 'propose_change',
      label: tx('提议修改名片'),
      description: mt(
        '主人让你改你自己的职责、名字、头衔或头像时，提议给他看。',
        'When your owner wants your own duties, name, title or avatar changed, propose the change to them.',
      ),
      parameters: parameters({
        field: choice(['instructions', 'name', 'label', 'avatar'], mt('改哪一项', 'What to change')),
        value: text(mt('完整的新内容', 'The whole new value')),
      }),
    },
    own,
    (args) => asked(checkBotUpdate(args, bot)),
  ),
  botTool(
    {
      name: 'propose_routine',
      label: tx('提议例行任务'),
      description: mt(
        '主人想让你定期做一件事时，提议一个例行任务。',
        'When your owner wants something done regularly, propose a routine.',
      ),
      parameters: parameters(
        {
          name: text(mt('短名字', 'A short name')),
          prompt: text(mt('每次要做什么，写给到时候的你', 'What to do each time, written for yourself')),
          when: {
            type: 'object',
            description: mt(
              '{"kind":"daily","time":"HH:MM","days":[0-6]}、{"kind":"every","minutes":N} 或 {"kind":"once","at":"YYYY-MM-DD HH:MM"}',
              '{"kind":"daily","time":"HH:MM","days":[0-6]}, {"kind":"every","minutes":N} or {"kind":"once","at":"YYYY-MM-DD HH:MM"}',
            ),
          },
        },
        {
          sites: texts(mt('到时候不用问就能打开的网站', 'Sites that it may open without asking')),
          sets: texts(mt('到时候不用问就能改的集合', 'Collections that it may change without asking')),
        },
      ),
    },
    own,
    (args) => asked(checkRoutineProposal(args, { botId: bot.id, now: now(), limits: limits(), sets: sets() })),
  ),
  ...(skill
    ? [
        botTool(
          {
            name: 'propose_skill',
            label: tx('提议存成技能'),
            description: mt(
              '你摸索出了一套以后还用得上的做法时，提议把它存成技能。',
              'When you have worked out a way of doing something that will be needed again, propose to keep it as a skill.',
            ),
            parameters: parameters({
              name: text(mt('名字', 'Its name')),
              description: text(mt('什么时候用', 'When to use it')),
              body: text(mt('做法', 'How it is done')),
            }),
          },
          own,
          async (args) =>
            asked(
              checkSkillProposal(
                args,
                await skill(
                  String(args.name ?? '')
                    .trim()
                    .replace(/\s+/g, '-'),
                ),
              ),
            ),
        ),
      ]
    : []),
];

/**
 * One table serves three uses: its keys are the statuses offered to the model, the filter for what
 * comes in, and the marks in the printed list. A status added here is thereby offered, accepted
 * and shown.
 */
const BOXES: Record<string, string> = { pending: '[ ]', in_progress: '[>]', completed: '[x]' };

export const todoTool = (): BotTool =>
  botTool<{ todos?: BotTodo[] }>(
    {
      name: 'todo_write',
      label: tx('待办清单'),
      description: mt(
        '写下这件事的步骤清单，主人能看到。每次都传完整的清单。',
        'Write down the steps of the task; your owner sees the list. Always pass the whole list.',
      ),
      parameters: parameters({
        todos: list(
          parameters({
            content: text(mt('一句话说明这一步', 'The step, in one short sentence')),
            status: choice(Object.keys(BOXES), mt('进度', 'Progress')),
          }),
          mt('完整的清单', 'The whole list'),
        ),
      }),
    },
    own,
    ({ todos: given }) => {
      // Malformed steps are dropped without an error, and anything but an array counts as an empty
      // list. Of a 'completed' step 'Read' and a 'done' step 'Write', only '[x] Read' remains.
      // Object.hasOwn keeps out inherited names such as 'toString', which a plain lookup would
      // accept.
      const todos = (Array.isArray(given) ? given : []).filter(
        (todo) => typeof todo?.content === 'string' && Object.hasOwn(BOXES, todo.status),
      );
      return {
        text:
          todos.map(({ content, status }) => `${BOXES[status]} ${content}`).join('\n') ||
          mt('清单空了。', 'The list is empty.'),
        details: { todos },
      };
    },
  );

/** By these a routine's run hands in its result; the engine reads them from the finished run. */
export const routineTools = (): BotTool[] => [
  botTool(
    {
      name: 'routine_report',
      label: tx('交例行任务的结果'),
      description: mt(
        '做完后交一段结果摘要，主人会看到。',
        'When done, hand in a summary of the result; your owner will see it.',
      ),
      parameters: parameters({ summary: text(mt('结果摘要', 'Summary of the result')) }),
    },
    own,
    ({ summary }) => {
      // White space alone is refused by throwing, which reaches the model as a failed call. The
      // reply doesn't repeat the summary, so it stands only in the call's arguments.
      if (typeof summary === 'string' && summary.trim()) return mt('收到。', 'Received.');
      throw new Error(mt('summary 不能空', 'summary cannot be empty'));
    },
  ),
  botTool(
    {
      name: 'routine_no_update',
      label: tx('这次没有新东西'),
      description: mt(
        '这次没有值得告诉主人的新东西。',
        'There is nothing new this time that is worth telling your owner.',
      ),
      parameters: parameters({}),
    },
    own,
    () => mt('收到。', 'Received.'),
  ),
];
