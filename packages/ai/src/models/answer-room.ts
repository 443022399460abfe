import { clampThinkingLevel, type SimpleStreamOptions, type TranscriptContext } from '@earendil-works/pi-ai';
import { estimateContext } from '../compaction/index.ts';
import { AFTER_CUT, type Message } from '../messages/index.ts';
import type { ChatModel } from './vendors.ts';

/** For thinking, which providers count as part of the answer. Some models think a little even when it is off. */
const THOUGHTS = { off: 1000, minimal: 4000, low: 4000, medium: 8000, high: 16_000, xhigh: 24_000, max: 24_000 };
const CHAT_ANSWER = 24_000;
/** Providers may count more than is estimated here. */
const KEPT_FREE = 4096;
const KEPT_SHARE = 0.15;
/** For so much of an answer, the share is given up. */
const GOOD_ANSWER = 32_768;
const LEAST_ANSWER = 512;

/** Whether the last reply came to its length limit, so that the same room would lead there again. */
function wasCut({ messages }: TranscriptContext): boolean {
  const last = (messages as Message[]).findLast(({ role, lumivane }) => role === 'assistant' || lumivane?.nudge);
  return last?.role === 'assistant' ? last.stopReason === 'length' : last?.lumivane?.nudge === 'length';
}

/** What the conversation leaves of the window. */
function roomLeft({ contextWindow }: ChatModel, { messages }: TranscriptContext): number {
  if (!(contextWindow > 0)) return Number.POSITIVE_INFINITY;
  const used = estimateContext(messages);
  const left = contextWindow - used;
  // In a window that is small or nearly full, hardly a word would fit beside what is else kept free.
  if (left < 2 * KEPT_FREE) return Math.max(LEAST_ANSWER, Math.floor(left / 2));
  return Math.max(left - Math.ceil(used * KEPT_SHARE) - KEPT_FREE, Math.min(GOOD_ANSWER, left - KEPT_FREE));
}

/** The model as the library is to see it. By its own count, a history that was just compacted still fills the window. */
export const withoutWindow = <Asked extends ChatModel>(model: Asked): Asked => ({ ...model, contextWindow: 0 });

/**
 * Providers hold each request's longest possible answer against the account's balance and its limit for a minute, so no
 * request may ask for more than it needs. `maxTokens` is what the words may take; without it, a chat's answer is meant.
 * Where thinking can't be switched off, the least of it is asked for.
 */
export function withAnswerRoom<Options extends SimpleStreamOptions>(
  model: ChatModel,
  context: TranscriptContext,
  options?: Options,
): Options {
  const level = clampThinkingLevel(model, options?.reasoning ?? 'off');
  const words = options?.maxTokens ?? (wasCut(context) ? AFTER_CUT : CHAT_ANSWER);
  const room = words + (model.reasoning ? THOUGHTS[level] : 0);
  return {
    ...(options as Options),
    reasoning: level === 'off' ? undefined : level,
    maxTokens: Math.min(room, model.maxTokens || room, roomLeft(model, context)),
  };
}
