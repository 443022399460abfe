/*
 * Shrinks a history without a model, by putting placeholders for older images and short notices
 * for long, older tool output. Messages that need no change stay the same objects; the others are
 * copied and marked with the time. That mark keeps a result from being cut twice, and tells
 * `estimateContext` that provider counts from before it no longer hold. The saving is added up on
 * the way, and decides at the end whether the new history is used at all.
 */
import {
  type Block,
  blocksOf,
  IMAGE_TOKENS,
  type Message,
  roughTokens,
  type TextBlock,
  type ToolResultMessage,
  textOf,
  withMarks,
} from '../messages/index.ts';
import { tailStart } from './estimate.ts';
import { foldResult, isScreenResult } from './screen-results.ts';

export interface PruneLimits {
  /** The newest messages keep their tool output up to so many tokens. */
  tail: number;
  /** A smaller saving is not worth the broken prompt cache. */
  minSaving: number;
}

export const PRUNE_LIMITS: PruneLimits = { tail: 40_000, minSaving: 10_000 };
const KEPT_IMAGES = 3;
const LONG_RESULT = 1500;
const KEPT_START = 300;
const NOTICE_TOKENS = 120;
const IMAGE_PLACEHOLDER: TextBlock = { type: 'text', text: '[An older image was removed to save context.]' };

function cutResult(result: ToolResultMessage, messages: readonly Message[]) {
  const text = textOf(result);
  if (result.lumivane?.pruned || text.length <= LONG_RESULT) return undefined;
  if (isScreenResult(result)) {
    const folded = foldResult(result, messages);
    return { content: folded.content, saving: roughTokens(text) - roughTokens(textOf(folded)) };
  }
  const notice =
    `[This output of ${text.length} characters was removed to save context; run the tool again if you need it. ` +
    `It began:]\n${text.slice(0, KEPT_START)}`;
  // The saving is a rough one: a fixed allowance stands for the notice and the 300 characters it
  // quotes.
  return { content: [{ type: 'text', text: notice }], saving: roughTokens(text) - NOTICE_TOKENS };
}

/** Removes older images and the bulk of older tool output. Null when that would not save enough. */
export function pruneHistory(messages: readonly Message[], now = Date.now(), limits = PRUNE_LIMITS): Message[] | null {
  const protectedFrom = tailStart(messages, limits.tail);
  // Counts down from the oldest image, so it tells how many remain from the current one on. Of
  // five, the first two meet 5 and 4 and go; the rest stay.
  let imagesLeft = messages.flatMap(blocksOf).filter((block) => block.type === 'image').length;
  let saving = 0;

  const pruned = messages.map((message, i) => {
    // Such a message is returned whole, but only after its images have been counted, or the
    // countdown would be off for those that follow.
    const isFixed = message.role === 'system' || message.lumivane?.summary !== undefined;
    let removedImages = 0;
    const blocks = blocksOf(message).map((block): Block => {
      if (block.type !== 'image' || imagesLeft-- <= KEPT_IMAGES) return block;
      removedImages++;
      return IMAGE_PLACEHOLDER;
    });
    const cut = message.role === 'toolResult' && i < protectedFrom ? cutResult(message, messages) : undefined;
    if (isFixed || (!cut && removedImages === 0)) return message;
    saving += removedImages * IMAGE_TOKENS + (cut?.saving ?? 0);
    return withMarks({ ...message, content: cut?.content ?? blocks } as Message, { pruned: now });
  });
  return saving >= limits.minSaving ? pruned : null;
}
