import { describeContext } from '@lumivane/ai/plan';
import type { ContextBreakdown } from '@lumivane/core/channels';
import type { AppWindow } from '@lumivane/runtime';
import { effortFor, modelFor } from '../../models/index.ts';
import { configs, isVibe } from '../config/index.ts';
import { systemFor } from '../prompts/index.ts';
import { makeTools } from '../tools/index.ts';
import { historyOf, sessionOf } from './sessions.ts';

/** What the next request would send. */
export async function contextOf(sid: string, window: AppWindow): Promise<ContextBreakdown> {
  const state = sessionOf(sid)?.loop.agent.state;
  if (state) {
    const { messages, systemPrompt, tools, model, thinkingLevel } = state;
    return describeContext({ messages, systemPrompt, tools, model, thinking: thinkingLevel, live: true });
  }
  const config = configs.get(sid);
  const canStart = config !== undefined && (!isVibe(sid) || config.root !== '');
  const model = await modelFor(config?.model, 'agent').catch(() => undefined);
  return describeContext({
    messages: historyOf(sid) ?? [],
    tools: canStart ? await makeTools(window, sid, undefined, { history: historyOf(sid), preview: true }) : [],
    systemPrompt: canStart ? await systemFor(sid, config) : '',
    model,
    thinking: model && effortFor('agent', model, config?.effort),
    live: false,
  });
}
