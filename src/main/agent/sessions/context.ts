/*
 * Works out the breakdown of what a conversation's next request would hold. With a live session
 * the figures come from its loop's state; without one, the model, tools and system prompt are put
 * together from the saved settings and history. Both ways send the messages through asSent first,
 * so tiered folding is counted alike.
 */
import { effectiveWindow } from '@lumivane/ai/compaction';
import type { Message } from '@lumivane/ai/messages';
import { describeContext } from '@lumivane/ai/plan';
import { tieredView } from '@lumivane/ai/tiered';
import type { ContextBreakdown } from '@lumivane/core/channels';
import type { AppWindow } from '@lumivane/runtime';
import { configs, isVibe } from '../../guard/index.ts';
import { effortFor, modelFor } from '../../models/index.ts';
import { ctxCapOf } from '../music/index.ts';
import { systemFor } from '../prompts/index.ts';
import { compacts, makeTools } from '../tools/index.ts';
import { historyOf, sessionOf } from './sessions.ts';

function asSent(sid: string, history: Message[], tools: { name: string }[], modelWindow?: number): Message[] {
  const config = configs.get(sid);
  // Without the tiered setting, or when these tools don't go with compaction, the history counts
  // as it stands.
  if (!config?.tiered || !compacts(sid, tools)) return history;
  // Folds count the system message, which a saved history lacks.
  const head: Message[] = history[0]?.role === 'system' ? [] : [{ role: 'system', content: '', timestamp: 0 }];
  return tieredView([...head, ...history], { window: effectiveWindow(modelWindow, ctxCapOf(sid)) }).view;
}

/** What the next request would send. */
export async function contextOf(sid: string, window: AppWindow): Promise<ContextBreakdown> {
  const state = sessionOf(sid)?.loop.agent.state;
  if (state) {
    const { systemPrompt, tools, model, thinkingLevel } = state;
    const messages = asSent(sid, state.messages, tools, model.contextWindow);
    return describeContext({ messages, systemPrompt, tools, model, thinking: thinkingLevel, live: true });
  }
  const config = configs.get(sid);
  // The same condition under which prepare refuses a turn: no settings, or a vibe conversation
  // with an empty root. The history is still counted then, with no tools and an empty system
  // prompt.
  const canStart = config !== undefined && (!isVibe(sid) || config.root !== '');
  // A failed lookup must not cost the whole breakdown, so it goes on without a model and without a
  // thinking level.
  const model = await modelFor(config?.model, 'agent').catch(() => undefined);
  const tools = canStart ? await makeTools(window, sid, undefined, { history: historyOf(sid), preview: true }) : [];
  return describeContext({
    messages: asSent(sid, historyOf(sid) ?? [], tools, model?.contextWindow),
    tools,
    systemPrompt: canStart ? await systemFor(sid, config) : '',
    model,
    thinking: model && effortFor('agent', model, config?.effort),
    live: false,
  });
}
