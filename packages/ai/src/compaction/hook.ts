import type { PrepareRequest } from '@earendil-works/pi-agent-core';
import type { Todo } from '@lumivane/core/channels';
import { type AssistantMessage, type Message, roughTokens, textOf } from '../messages/index.ts';
import { compactRequests, effectiveWindow } from './due.ts';
import { estimateContext, totalTokens } from './estimate.ts';
import { isOverflow } from './overflow.ts';
import { PRUNE_LIMITS, pruneHistory } from './prune.ts';
import { foldScreenResults } from './screen-results.ts';
import { summaryCut, summaryIn, withSummary } from './summary.ts';
import { nextStretch, SUMMARY_SYSTEM, summaryPrompt } from './summary-prompt.ts';

export interface SummaryRequest {
  system: string;
  prompt: string;
  maxTokens: number;
  signal?: AbortSignal;
}

export interface CompactionCard {
  id: string;
  phase: 'start' | 'done' | 'failed';
  before?: number;
  after?: number;
}

export interface CompactionPorts {
  /** The key of this conversation in `compactRequests`. */
  sid: string;
  enabled(): boolean;
  /** Whether the history is folded in tiers, and so never rewritten. */
  tiered?(): boolean;
  cap?(): number | undefined;
  todos?(): Todo[];
  summarize(request: SummaryRequest): Promise<AssistantMessage>;
  /** Makes these the agent's messages. */
  commit(messages: Message[]): void;
  card(card: CompactionCard): void;
  log(...parts: unknown[]): void;
}

/** Shares of the context window. */
const DUE = 0.8;
const SMALL_ENOUGH = 0.6;
const KEPT = 0.2;
const SUMMARY_INPUT = 0.6;
const SUMMARY_OUTPUT = 0.15;
const GROWTH_BEFORE_NEXT_TRY = 0.05;

const MAX_KEPT = 20_000;
const MAX_SUMMARY = 8000;
/** Of so many tokens, a summary in fewer than these has kept nothing. */
const LONG_TALK = 2000;
const SHORTEST_SUMMARY = 40;

const shorterPlease = (tokens: number) =>
  `\n\nAn earlier attempt was cut off at the length limit. Write at most ${Math.round(tokens / 3)} words, and reach the end.`;

/** The agent loop's hook before each request: prunes a history that nears the window, and sums up if it must. */
export function compactionHook(ports: CompactionPorts): PrepareRequest {
  let cards = 0;
  /** The size at which compaction last failed to get below the limit. Trying at every request would only cost. */
  let stuckAt = 0;

  async function writeSummary(older: Message[], window: number, focus: string | undefined, signal?: AbortSignal) {
    const maxTokens = Math.round(Math.min(MAX_SUMMARY, window * SUMMARY_OUTPUT));
    let summary = summaryIn(older)?.body;
    let budget = window * SUMMARY_INPUT;
    let failures = 0;
    let wasCut = false;
    for (let at = 0; at < older.length; ) {
      const room = Math.max(budget / 4, budget - roughTokens(summary ?? ''));
      const { lines, count } = nextStretch(older.slice(at), room);
      const prompt = summaryPrompt(lines, summary, focus) + (wasCut ? shorterPlease(maxTokens) : '');
      const reply = await ports.summarize({ system: SUMMARY_SYSTEM, prompt, maxTokens, signal });
      const text = textOf(reply).trim();
      const size = roughTokens(lines.join('\n'));
      const hasFailed = reply.stopReason === 'error' || reply.stopReason === 'aborted' || !text;
      const isTooShort = !hasFailed && size > LONG_TALK && roughTokens(text) < SHORTEST_SUMMARY;
      // What is to be done next stands at its end. A second one that is cut is better than none.
      const isCut: boolean = reply.stopReason === 'length' && !wasCut;
      if (!hasFailed && !isTooShort && !isCut) {
        summary = text;
        at += count;
        wasCut = false;
        continue;
      }
      wasCut ||= isCut;
      if (isCut && text) continue;
      const hasOverflown = isOverflow(reply);
      if (++failures === 3 || (!hasOverflown && !isTooShort)) throw new Error(reply.errorMessage ?? 'no summary came');
      // The real window is smaller than the model's record says.
      if (hasOverflown) budget = size / 2;
    }
    return summary ?? '';
  }

  async function compact(messages: Message[], window: number, signal?: AbortSignal): Promise<Message[]> {
    const asked = compactRequests.get(ports.sid);
    compactRequests.delete(ports.sid);
    const before = estimateContext(messages);
    if (before < window * DUE) stuckAt = 0;
    if (!asked && before < Math.max(window * DUE, stuckAt + window * GROWTH_BEFORE_NEXT_TRY)) return messages;

    const pruned = pruneHistory(messages, Date.now(), {
      tail: Math.min(PRUNE_LIMITS.tail, window * KEPT * 2),
      minSaving: Math.min(PRUNE_LIMITS.minSaving, window * GROWTH_BEFORE_NEXT_TRY),
    });
    // Measured against the provider's own count, which a guess over the whole history may miss by far.
    const sizeOf = (shorter: Message[]) => Math.round((before * totalTokens(shorter)) / totalTokens(messages));
    const isEnough = !asked && pruned !== null && sizeOf(pruned) < window * SMALL_ENOUGH;
    const cut = isEnough ? -1 : summaryCut(messages, Math.min(MAX_KEPT, window * KEPT), asked !== undefined);
    if (!pruned && cut < 0) return messages;

    const id = `compact-${Date.now()}-${++cards}`;
    ports.card({ id, phase: 'start' });
    let result = pruned ?? messages;
    try {
      if (cut >= 0) {
        const older = messages.slice(0, cut);
        const body = await writeSummary(older, window, asked?.focus, signal);
        result = withSummary(older, result.slice(cut), body, ports.todos?.() ?? [], Date.now());
      }
      ports.log('compacted', `before=${before}`, `after=${sizeOf(result)}`, cut < 0 ? 'pruned' : 'summary');
      ports.card({ id, phase: 'done', before, after: sizeOf(result) });
    } catch (error) {
      ports.log('compact-failed', (error as Error).message.slice(0, 200));
      ports.card({ id, phase: 'failed' });
      if (signal?.aborted) return messages;
    }
    stuckAt = sizeOf(result) < window * DUE ? 0 : sizeOf(result);
    return result;
  }

  return async ({ context, model }, signal) => {
    if (signal?.aborted || !ports.enabled()) return undefined;
    const folded = foldScreenResults(context.messages) ?? context.messages;
    const messages = await compact(folded, effectiveWindow(model.contextWindow, ports.cap?.()), signal);
    if (messages === context.messages) return undefined;
    ports.commit(messages);
    return { context: { ...context, messages } };
  };
}
