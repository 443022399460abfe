/*
 * Condenses a transcript into what a turn can be scored by: the final answer, the evidence the
 * phone gave, the tools used, and timing figures. Entries are filtered once, and the same messages
 * then feed the metrics and a single pass in order. In that pass user messages matter only if they
 * carry a replay, assistant messages give the answer and the calls, and tool results give errors,
 * misses and evidence.
 */
import { isInterrupted, type Message, textOf, toolCallsOf } from '@lumivane/ai/messages';
import { runMetrics } from '@lumivane/ai/metrics';
import type { RunMetrics } from '@lumivane/core/channels';
import { chatRunMetrics } from './run-metrics.ts';

export interface Evidence {
  tool: string;
  text: string;
}

export type EndState = 'done' | 'error' | 'takeover' | 'cancelled' | 'step_limit' | 'timeout';

export interface Digest {
  answer: string;
  evidence: Evidence[];
  /**
   * Texts passed to `phone_share` or typed by `phone_act` steps, taken from the calls, whatever
   * their results were.
   */
  typed: string[];
  tools: Record<string, number>;
  toolErrors: number;
  misses: number;
  paused: boolean;
  metrics: RunMetrics;
  breaks: ReturnType<typeof chatRunMetrics.breakList>;
  stop?: string;
  error?: string;
  replay?: { mode: string; steps: number; done?: number; total?: number };
  /**
   * `digestTranscript` leaves this and the fields below unset; they are added to the digest
   * afterwards.
   */
  end?: EndState;
  reason?: string;
  /** By app and text, whether the phone showed it afterwards. */
  screenHas?: Record<string, boolean>;
  probes?: Record<string, string>;
}

/**
 * The `g` flag makes `match` return every hit, so two misses in one result count as two. `PAUSED`
 * must stay without it, since `test` would then remember its position between calls.
 */
const MISS = /没找到|没等到|界面没变|was not found|waited in vain|did not change/g;
const PAUSED = /手机操作先停下了|Phone control has been stopped/;
/**
 * Each language has its own pair of groups, of which only one is filled: 1 and 2 for the Chinese
 * text, 3 and 4 for the English.
 */
const REPLAYED = /走了 (\d+)\/(\d+) 步|so (\d+) of (\d+) steps/;

/** What a conversation shows of one turn. */
export function digestTranscript(transcript: readonly unknown[], { since = 0 }: { since?: number } = {}): Digest {
  // With a positive `since`, messages without a timestamp drop out too, as the comparison with
  // undefined is false.
  const messages = transcript.filter(
    (entry): entry is Message =>
      typeof entry === 'object' &&
      entry !== null &&
      (entry as Message).role !== 'system' &&
      (since <= 0 || (entry as Message).timestamp >= since),
  );
  const digest: Digest = {
    answer: '',
    evidence: [],
    typed: [],
    tools: {},
    toolErrors: 0,
    misses: 0,
    paused: false,
    metrics: runMetrics(messages, { since }),
    breaks: chatRunMetrics.breakList(messages, { since }),
  };
  for (const message of messages) {
    const text = textOf(message);
    if (message.role === 'user') {
      const { replay } = message.lumivane ?? {};
      if (!replay) continue;
      // "so 3 of 5 steps" gives 3 done of 5. If the text doesn't match, both numbers fall back to
      // `replay.steps`.
      const [, done, total, doneToo, totalToo] = REPLAYED.exec(text) ?? [];
      digest.replay = {
        mode: replay.mode,
        steps: replay.steps,
        done: Number(done ?? doneToo ?? replay.steps),
        total: Number(total ?? totalToo ?? replay.steps),
      };
      digest.evidence.push({ tool: 'phone_replay', text });
    } else if (message.role === 'assistant') {
      // Overwritten by each assistant message, so the last one decides, and an earlier error is
      // cleared by a later message without one. The answer below is kept instead when a message is
      // blank or interrupted.
      digest.stop = message.stopReason;
      digest.error = message.errorMessage;
      if (text.trim() && !isInterrupted(message)) digest.answer = text.trim();
      for (const { name, arguments: input } of toolCallsOf(message)) {
        digest.tools[name] = (digest.tools[name] ?? 0) + 1;
        if (name === 'phone_share' && typeof input.text === 'string') digest.typed.push(input.text);
        if (name === 'phone_act' && Array.isArray(input.steps))
          for (const step of input.steps) if (step?.action === 'type') digest.typed.push(String(step.text));
      }
    } else if (message.role === 'toolResult') {
      // Counted before the filter on the name, so errors of all tools are included, whereas misses
      // and evidence come from `phone_` tools alone.
      if (message.isError) digest.toolErrors++;
      if (!message.toolName.startsWith('phone_')) continue;
      digest.misses += text.match(MISS)?.length ?? 0;
      digest.paused ||= PAUSED.test(text);
      // A failed result may still add misses or a pause, but it is no evidence.
      if (!message.isError) digest.evidence.push({ tool: message.toolName, text });
    }
  }
  return digest;
}
