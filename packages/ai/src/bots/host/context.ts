/*
 * Works out what a chat's next model request would consist of, without starting a run.
 * `chatContext` makes up a run and inert callbacks because the toolset port asks for them, then
 * loads transcript, model and toolset side by side and hands them to `describeContext`. A missing
 * chat, or a bot that this computer may not run, is an error; a part that fails to load is merely
 * left empty.
 */
import { type BotRun, sessionKey } from '@lumivane/core/bots';
import type { ContextBreakdown } from '@lumivane/core/channels';
import { describeContext } from '../../plan/index.ts';
import type { Toolset } from '../ports/index.ts';
import { chatOf, ownBotOf, type VaultState } from './engine.ts';

const noUsage = { input: 0, output: 0, cacheRead: 0, cacheWrite: 0, cost: 0, calls: 0 };

/** What the bot's next request in a chat would carry. Nothing of it is stored or run. */
export async function chatContext(library: VaultState, chatId: string): Promise<ContextBreakdown> {
  const { vs, host, toolset } = library;
  const { ports } = host;
  const { chat } = chatOf(library, chatId);
  const { bot, config } = ownBotOf(library, chat.botId);
  // The fallback may find no model either; the run then carries empty names and the result has no
  // `model`.
  const ref = config.model ?? (await ports.models.pick('agent'));
  const run: BotRun = {
    id: 'context',
    botId: bot.id,
    chatId,
    hostId: ports.host.id,
    trigger: 'owner',
    origin: 'owner',
    unattended: false,
    status: 'queued',
    taint: [],
    ownerSaid: [],
    denied: [],
    model: ref ?? { provider: '', model: '' },
    usage: noUsage,
    turns: 0,
    toolCalls: 0,
    startedAt: ports.clock.now(),
    fence: 0,
  };
  // These surroundings do nothing: the signal can't be aborted, as nobody keeps its controller,
  // and the hooks and reports have no effect.
  const next = {
    run: () => run,
    bot,
    config,
    session: sessionKey(bot.id, chatId),
    signal: new AbortController().signal,
    judged: () => undefined,
    subagent: {
      hooks: { beforeToolCall: async () => undefined, afterToolCall: async () => undefined },
      stream: ports.models.streamFn,
      guard: <Tools>(tools: Tools) => tools,
      watch() {},
      report() {},
    },
  };
  const [messages, model, { systemPrompt, tools }] = await Promise.all([
    vs.chats.transcript(chat.botId, chatId).catch(() => null),
    ref ? ports.models.resolve(ref).catch(() => null) : null,
    toolset(next).catch((error): Pick<Toolset, 'systemPrompt' | 'tools'> => {
      ports.log('bot-context-tools', chatId, String(error).slice(0, 300));
      return { systemPrompt: '', tools: [] };
    }),
  ]);
  // System messages are left out because the system prompt is passed on its own. A transcript that
  // failed to load counts as an empty chat, which makes `live` false.
  const said = (messages ?? []).filter(({ role }) => role !== 'system');
  return describeContext({
    messages: said,
    systemPrompt,
    tools,
    ...(model && {
      model: { provider: model.provider, id: model.id, name: model.name, contextWindow: model.contextWindow },
    }),
    ...(config.effort && { thinking: config.effort }),
    live: said.length > 0,
  });
}
