/*
 * Runs a bot and its subagent through the real run engine against a scripted model, with disk,
 * ports and vault in memory. play starts a run with a fixed text, which the script answers with a
 * task call; every later answer comes from the callsOf of the test. Bot and subagent share the one
 * stream function, so a single list records what both were told, in order. The tests then compare
 * that list, the calls that were carried out and the lines sent to the chat.
 */
import type { AgentTool, StreamFn } from '@earendil-works/pi-agent-core';
import { createAssistantMessageEventStream } from '@earendil-works/pi-ai';
import type { BotCard, BotChatCard, BotConfig, NewBotLine } from '@lumivane/core/bots';
import { expect, it } from 'vitest';
import type { PermAction } from '../../guard/index.ts';
import { type AssistantMessage, type Message, textOf } from '../../messages/index.ts';
import { createMemoryDisk, createMemoryPorts, createMemoryVault } from '../in-memory/index.ts';
import type { BotPorts } from '../ports/index.ts';
import { createBotRuns } from '../runs/index.ts';
import { subagentTool } from './subagents.ts';

/** Has a bot start a subagent; `callsOf` gives what a model does after a text. */
async function play(callsOf: (last: string) => [tool: string, args: object][] | undefined) {
  // Its length doubles as the count of model calls: the third call, whoever makes it, is the one
  // that breaks off.
  const heard: string[] = [];
  const stream: StreamFn = (_model, { messages }) => {
    const last = textOf(messages.at(-1) as Message);
    heard.push(last);
    const calls = last === 'Look into it' ? ([['task', { title: 'Look', prompt: 'Dig' }]] as const) : callsOf(last);
    const content = calls?.map(([name, args], index) => ({ type: 'toolCall', id: `c${index}`, name, arguments: args }));
    const message = {
      role: 'assistant',
      content: content ?? [{ type: 'text', text: `Heard: ${last}` }],
      stopReason: calls ? 'toolUse' : 'stop',
    } as unknown as AssistantMessage;
    const events = createAssistantMessageEventStream();
    const text = textOf(message);
    // The text goes out before the stream ends, so the broken call has already shown output when
    // its error arrives.
    if (text) events.push({ type: 'text_delta', contentIndex: 0, delta: text, partial: message });
    // The subagent's report breaks off once.
    if (heard.length === 3)
      events.push({
        type: 'error',
        reason: 'error',
        error: { ...message, stopReason: 'error', errorMessage: 'terminated' },
      });
    else events.push({ type: 'done', reason: 'stop', message });
    return events;
  };
  const model = { id: 'm', provider: 'p' };
  const models = { resolve: async () => model, effort: () => 'off', streamFn: stream, isSubscription: () => false };
  const disk = createMemoryDisk();
  const ports = createMemoryPorts({ disk, models: models as unknown as BotPorts['models'] });
  const acted: unknown[] = [];
  const act = {
    name: 'act',
    label: 'act',
    description: 'act',
    parameters: { type: 'object' },
    async execute(_id: string, args: unknown) {
      // Recorded on execution, so a call that is held back leaves no trace here.
      acted.push(args);
      return { content: [{ type: 'text', text: 'acted' }], details: {} };
    },
  } as unknown as AgentTool;
  const lines: NewBotLine[] = [];
  const config = { model: { provider: 'p', model: 'm' }, permissions: 'auto' } as BotConfig;
  const bot = { id: 'b_one', name: 'One', instructions: '' } as BotCard;
  const card = { kind: 'approval', id: 'c1', status: 'pending', choices: ['once'] } as unknown as BotChatCard;

  const runs = createBotRuns({
    ports,
    store: createMemoryVault(disk.open(), 'v'),
    limits: () => ({ approvalExpiryMin: 30, routine: { maxRunsPerHour: 12, failStreakPause: 3, minEveryMin: 15 } }),
    botOf: () => ({ bot, config }),
    guard: 'off',
    // The same act tool goes to the bot and to its subagent, so a refusal can't be explained by a
    // tool the subagent lacks.
    toolset: async (context) => ({
      systemPrompt: 'p',
      tools: [
        act,
        subagentTool(
          context,
          ports,
          () => [act],
          () => 'p',
          false,
        ).tool,
      ],
      recordOf: (tool, args) =>
        ({ tool, effect: tool === 'task' ? 'spawn' : 'write_workspace', key: JSON.stringify(args) }) as PermAction,
    }),
    // Only a call with n 2 needs approval. The task call has no n, so it is allowed and the
    // subagent can start.
    decide: async ({ args }) =>
      args.n === 2 ? { verdict: 'ask', why: 'risk', card } : { verdict: 'allow', why: 'low' },
    rules: async () => ({ book: { v: 1, ask: [], allow: [], updated: 0 } }),
    async emit(_bot, _chat, line) {
      lines.push(line);
      return true;
    },
    delta() {},
    draft: async () => undefined,
    propose: async () => ({ text: '' }),
  });
  const { done } = await runs.start({ bot, config, chatId: 'c', trigger: 'owner', text: 'Look into it' });
  return { end: await done, acted, heard, lines };
}

it('lets a subagent do what the bot may do, but not ask its owner', async () => {
  const { end, acted, heard, lines } = await play((last) =>
    last === 'Dig'
      ? [
          ['act', { n: 1 }],
          ['act', { n: 2 }],
        ]
      : undefined,
  );
  expect(end).toMatchObject({ status: 'done' });
  expect(acted).toEqual([{ n: 1 }]);
  // The bot hears its owner and calls task; the subagent hears 'Dig' and makes two calls, the
  // second of which is refused. That refusal is heard twice because the answer to it broke off and
  // was asked for again. Last, the bot hears the subagent's report.
  expect(heard).toEqual([
    'Look into it',
    'Dig',
    expect.stringContaining('子 agent 不能问'),
    expect.stringContaining('子 agent 不能问'),
    expect.stringContaining('Heard:'),
  ]);
  // The report was streamed twice but must stand in the chat once, without the broken attempt.
  const texts = lines.flatMap((line) => (line.t === 'sub' && line.ev.t === 'text' ? [line.ev.text] : []));
  expect(texts).toEqual([`Heard: ${heard[2]}`]);
  const progress = lines.flatMap((line) => (line.t === 'sub' && line.ev.t === 'tool' ? [line.ev.status] : []));
  // Sorted, so the test doesn't depend on how the two calls interleave. Both report 'run' before
  // their outcome.
  expect(progress.toSorted()).toEqual(['blocked', 'ok', 'run', 'run']);
});

// callsOf ignores what it is given, so the model repeats one call without end and something else
// has to stop it. Six executions pass before the run fails.
it('ends the run when its subagent only repeats itself', async () => {
  const { end, acted, lines } = await play(() => [['act', { n: 1 }]]);
  expect(end).toMatchObject({ status: 'failed' });
  expect(acted).toHaveLength(6);
  expect(lines).toContainEqual(expect.objectContaining({ text: '在重复同一个操作，已停止' }));
});
