import { clampThinkingLevel, type SimpleStreamOptions, type TranscriptContext } from '@earendil-works/pi-ai';
import { estimateContextTokens } from '@earendil-works/pi-ai/utils/estimate';
import type { Message } from '../messages/index.ts';
import type { ChatModel } from './vendors.ts';

/** For thinking, which providers count as part of the answer. Some models think a little even when it is off. */
const THOUGHTS = { off: 1000, minimal: 4000, low: 4000, medium: 8000, high: 16_000, xhigh: 24_000, max: 24_000 };
const CHAT_ANSWER = 24_000;
/** A whole file in one call, or a long thought. */
const AFTER_CUT = 128_000;
/** The library always keeps 4096 tokens of a window free. With less than twice as many left, hardly a word would fit. */
const LITTLE_LEFT = 8192;
const LEAST_ANSWER = 512;

/** Whether the last reply came to its length limit, so that the same room would lead there again. */
function wasCut({ messages }: TranscriptContext): boolean {
  const last = (messages as Message[]).findLast(({ role, lumivane }) => role === 'assistant' || lumivane?.nudge);
  return last?.role === 'assistant' ? last.stopReason === 'length' : last?.lumivane?.nudge === 'length';
}

/** What is left of a window that is small or nearly full; nothing where the library's own reckoning serves. */
function lastRoom({ contextWindow }: ChatModel, context: TranscriptContext): number | undefined {
  const left = contextWindow - estimateContextTokens(context).tokens;
  // Half of it, since the estimate may be far too low.
  return contextWindow > 0 && left < LITTLE_LEFT ? Math.max(LEAST_ANSWER, Math.floor(left / 2)) : undefined;
}

/**
 * Providers hold each request's longest possible answer against the account's balance and its limit for a minute, so no
 * request may ask for more than it needs. `maxTokens` is what the words may take; without it, a chat's answer is meant.
 * Where thinking can't be switched off, the least of it is asked for. Gives the model as the library is to see it, too.
 */
export function withAnswerRoom<Options extends SimpleStreamOptions>(
  model: ChatModel,
  context: TranscriptContext,
  options?: Options,
): [ChatModel, Options] {
  const level = clampThinkingLevel(model, options?.reasoning ?? 'off');
  const words = options?.maxTokens ?? (wasCut(context) ? AFTER_CUT : CHAT_ANSWER);
  const room = words + (model.reasoning ? THOUGHTS[level] : 0);
  const last = lastRoom(model, context);
  return [
    last === undefined ? model : { ...model, contextWindow: 0 },
    {
      ...(options as Options),
      reasoning: level === 'off' ? undefined : level,
      maxTokens: Math.min(room, model.maxTokens || room, last ?? room),
    },
  ];
}
