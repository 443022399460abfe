/*
 * Turns a message history into the metrics of one run. `runMetrics` picks the run's messages by
 * time, starts a record of zeroes and hands it to the counting functions, which add to it in
 * place. The order matters: the cache hit rate needs the token sums from the replies, and
 * `otherMs` needs the finished model and tool times. Figures that can't be worked out stay null
 * instead of 0. `withSubs` attaches the sums of further runs without adding them to the run's own
 * counters.
 */
import type { RunMetrics, SubMetrics } from '@lumivane/core/channels';
import {
  type AssistantMessage,
  blocksOf,
  isInterrupted,
  type Message,
  type ToolResultMessage,
  textOf,
  toolCallsOf,
} from '../messages/index.ts';
import { countPhoneTool } from './phone-timing.ts';
import { amount, median, percentile } from './statistics.ts';
import { usageOf } from './usage.ts';

const TOKENS = ['input', 'cacheRead', 'cacheWrite', 'output'] as const;
const SUB_COUNTERS = ['modelCalls', 'modelMs', 'toolMs', 'phoneSteps', ...TOKENS] as const;
/**
 * Each key listed here starts at 0. A counter that is added to but not listed would start as
 * undefined and turn into NaN.
 */
const COUNTERS = [
  ...SUB_COUNTERS,
  ...(['totalMs', 'otherMs', 'callsNoTiming', 'retries', 'retryWaitMs', 'redirects'] as const),
  ...(['toolCalls', 'toolErrors', 'otherToolMs', 'cacheBreaks', 'breakMissTok', 'breakLossTok'] as const),
  ...(['phoneObserveMs', 'phoneActMs', 'uiWaitMs', 'fixedWaitMs', 'userMs', 'lookMs', 'bridgeMs', 'shots'] as const),
];

const zeroes = <K extends string>(keys: readonly K[]) =>
  Object.fromEntries(keys.map((key) => [key, 0])) as Record<K, number>;

/** Whether a request with this prefix verdict lost nothing that the provider had cached. */
export const keepsCache = (verdict: string): boolean => ['first', 'same', 'append', 'removed'].includes(verdict);

/** A reply that was redirected before the provider counted anything is none. */
export const isModelCall = (reply: AssistantMessage): boolean => !isInterrupted(reply) || usageOf(reply) !== undefined;

/** A run is cut out by time, because compaction moves its place in the history. */
export const runMessages = (messages: readonly Message[], since = 0): Message[] =>
  messages.filter((message) => message.role !== 'system' && amount(message.timestamp) >= since);

/**
 * A run that ends on anything but an assistant message was still waiting for a reply, and one that
 * ends on tool calls was waiting for their results. Both are unfinished.
 */
function outcomeOf(last: Message | undefined): string {
  if (last?.role !== 'assistant' || isInterrupted(last)) return 'unfinished';
  if (['error', 'aborted', 'length'].includes(last.stopReason)) return last.stopReason;
  if (toolCallsOf(last).length > 0) return 'unfinished';
  return textOf(last).trim() ? 'done' : 'empty';
}

const modelTime = (reply: AssistantMessage) => amount(reply.lumivane?.t?.ms ?? reply.durationMs);

/**
 * Null when no duration is known, because a start alone doesn't tell the end. A start of 10,000
 * with 2500 ms gives 12,500.
 */
function endOf(reply: AssistantMessage): number | null {
  const ms = modelTime(reply);
  return ms > 0 ? amount(reply.lumivane?.t?.at ?? reply.timestamp) + ms : null;
}

function countReply(metrics: RunMetrics, reply: AssistantMessage): void {
  const { t: stamp, retry } = reply.lumivane ?? {};
  // A redirected reply with counted tokens adds to both `redirects` and `modelCalls`; without them
  // it adds to `redirects` only.
  if (isInterrupted(reply)) metrics.redirects++;
  if (isModelCall(reply)) {
    metrics.modelCalls++;
    if (modelTime(reply) === 0) metrics.callsNoTiming++;
  }
  metrics.modelMs += modelTime(reply);
  for (const kind of TOKENS) metrics[kind] += amount(reply.usage?.[kind]);
  metrics.retries += amount(stamp?.retries ?? retry?.n);
  metrics.retryWaitMs += amount(retry?.waitMs);
  if (stamp?.net) metrics.net[stamp.net]++;
  metrics.net.failMs += amount(stamp?.nf);
  // Later replies overwrite earlier ones, so the last reply that names a model decides for the
  // whole run.
  if (reply.model) {
    metrics.model = reply.provider ? `${reply.provider}/${reply.model}` : reply.model;
    metrics.thinking = reply.thinkingLevel;
  }
}

function countCache(metrics: RunMetrics, calls: AssistantMessage[]): void {
  // A call without a verdict passes as `first`, and so never counts as a cache break.
  const verdictOf = (call: AssistantMessage) => call.lumivane?.t?.pre?.f ?? 'first';
  const firstTokenTimes = (some: AssistantMessage[]) => some.map((call) => call.lumivane?.t?.ttft);
  const breaks = calls.filter((call) => !keepsCache(verdictOf(call)));
  for (const call of breaks) {
    // With 3000 input and 9000 cache-write tokens, 12,000 were missed. If `add` is 2000, the loss
    // is 10,000; an `add` above the missed tokens gives a loss of 0.
    const missed = amount(call.usage?.input) + amount(call.usage?.cacheWrite);
    metrics.cacheBreaks++;
    metrics.breakMissTok += missed;
    metrics.breakLossTok += amount(missed - amount(call.lumivane?.t?.pre?.add));
  }
  const withBreak = median(firstTokenTimes(breaks));
  // `first` and `removed` keep the cache too, but are left out of the normal case.
  const normal = median(firstTokenTimes(calls.filter((call) => ['same', 'append'].includes(verdictOf(call)))));
  // Medians of 1800 and 700 ms give 1100. The difference may be negative, and it is null when
  // either group has no times.
  metrics.breakExtraMs = withBreak === null || normal === null ? null : Math.round(withBreak - normal);
  metrics.ttftMed = median(firstTokenTimes(calls));
  metrics.ttftP90 = percentile(firstTokenTimes(calls), 0.9);
  const allInput = metrics.input + metrics.cacheRead + metrics.cacheWrite;
  // 6000 cached tokens of 8000 input tokens in all give 0.75. `cacheRead` is not contained in
  // `input`, so the three are summed.
  metrics.hitRate = allInput > 0 ? metrics.cacheRead / allInput : null;
}

function countTools(metrics: RunMetrics, results: ToolResultMessage[]): void {
  // The names are the model's, and it may call a tool `constructor`.
  const byTool = new Map<string, RunMetrics['byTool'][string]>();
  for (const result of results) {
    // The phone's total stands in only when `durationMs` is missing; a recorded 0 is kept.
    const ms = amount(result.durationMs ?? result.lumivane?.t?.ph?.ms);
    const failed = result.isError ? 1 : 0;
    const [calls, spent, errors] = byTool.get(result.toolName) ?? [0, 0, 0];
    byTool.set(result.toolName, [calls + 1, spent + ms, errors + failed]);
    metrics.toolCalls++;
    metrics.toolMs += ms;
    metrics.toolErrors += failed;
    if (result.toolName?.startsWith('phone_')) countPhoneTool(metrics, result, ms);
    else metrics.otherToolMs += ms;
  }
  // `Object.fromEntries` defines own properties, so even a tool named `__proto__` becomes an
  // ordinary entry.
  metrics.byTool = Object.fromEntries(byTool);
}

/**
 * A summary that shares its message with a further block still counts as something the user sent,
 * and can open the run.
 */
const isOnlySummary = (message: Message) => message.lumivane?.summary !== undefined && blocksOf(message).length < 2;

/** Sums up the run that began at `since`. */
export function runMetrics(
  messages: readonly Message[],
  { since = 0, endedAt, outcome }: { since?: number; endedAt?: number; outcome?: string } = {},
): RunMetrics {
  const run = runMessages(messages, since);
  const opening = run.find((message) => message.role === 'user' && !isOnlySummary(message));
  const replies = run.filter((message) => message.role === 'assistant');
  // For `at`, `||` passes over a 0 as well as a missing time: first the opening message, then
  // `since`, then the first message of the run.
  const metrics: RunMetrics = {
    v: 1,
    at: amount(opening?.timestamp) || amount(since) || amount(run[0]?.timestamp),
    outcome: outcome ?? outcomeOf(run.at(-1)),
    ...zeroes(COUNTERS),
    firstFeedbackMs: null,
    ttftMed: null,
    ttftP90: null,
    hitRate: null,
    breakExtraMs: null,
    byTool: {},
    byNative: {},
    effects: [0, 0, 0],
    net: zeroes(['web', 'native', 'mixed', 'node', 'failMs']),
  };

  // Replayed steps add to the phone and tool times, but not to `toolCalls` or `byTool`. With
  // several replays, the sums cover all of them while `replay` holds the last.
  for (const { lumivane } of run) {
    if (!lumivane?.replay) continue;
    metrics.replay = lumivane.replay;
    metrics.phoneSteps += amount(lumivane.replay.steps);
    metrics.toolMs += amount(lumivane.replay.ms);
    metrics.phoneActMs += amount(lumivane.replay.ms);
  }
  for (const reply of replies) countReply(metrics, reply);
  countCache(metrics, replies.filter(isModelCall));
  countTools(
    metrics,
    run.filter((message) => message.role === 'toolResult'),
  );

  // If the first reply with text or a tool call has no known duration, `firstFeedbackMs` stays
  // null; a later reply is not taken instead.
  const feedback = replies.find((reply) => textOf(reply).trim() || toolCallsOf(reply).length > 0);
  const feedbackAt = feedback ? endOf(feedback) : null;
  if (feedbackAt !== null) metrics.firstFeedbackMs = amount(feedbackAt - metrics.at);
  // A reply's timestamp can lie before its end, so the ends are compared too. With `at` 10,000 and
  // a last reply that starts at 14,000 and takes 3000, the total is 7000 when no `endedAt` is
  // given.
  const times = [...run.map((message) => message.timestamp), ...replies.map(endOf)];
  const latest = times.reduce<number>((most, time) => Math.max(most, amount(time)), 0);
  metrics.totalMs = Math.round(amount((endedAt ?? latest) - metrics.at));
  // Tool times that overlap can sum to more than the time elapsed, and `amount` then makes this 0.
  metrics.otherMs = amount(metrics.totalMs - metrics.modelMs - metrics.toolMs);
  return metrics;
}

/**
 * Without sub-runs the same object comes back, otherwise a shallow copy. `amount` lets a record
 * that lacks a counter add 0.
 */
export function withSubs(metrics: RunMetrics, subRuns: readonly RunMetrics[]): RunMetrics {
  if (subRuns.length === 0) return metrics;
  const subs: SubMetrics = { n: subRuns.length, ...zeroes(SUB_COUNTERS) };
  for (const run of subRuns) for (const counter of SUB_COUNTERS) subs[counter] += amount(run[counter]);
  return { ...metrics, subs };
}
