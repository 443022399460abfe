/*
 * Turns recorded model calls into figures at two levels. `breakList` reads one transcript and
 * lists the calls that broke the prompt cache, while `aggregate` takes the finished metrics of
 * many runs and reduces them to sums, averages, medians and shares. The two don't call each other;
 * they are bundled at the end for callers that want both.
 */
import type { Message } from '@lumivane/ai/messages';
import { isModelCall, keepsCache, median, percentile, runMessages } from '@lumivane/ai/metrics';
import type { RunMetrics } from '@lumivane/core/channels';

/** A model call for which the provider's prompt cache could not serve the history. */
export interface CacheBreak {
  /** Number of the call in its turn, from 1. */
  n: number;
  /** The part of the request that differed first, its role and its tool. */
  f: string;
  r?: string;
  tn?: string;
  /** Tokens that were not read from the cache, and how many of them had been sent before. */
  miss: number;
  /**
   * Never negative, and at most `miss`, as long as the added tokens aren't negative.
   */
  loss: number;
  ttft?: number;
}

/**
 * The index is taken after the filters but before calls that kept the cache are dropped, so `n`
 * counts all model calls of the turn: breaks at the second and third call are numbered 2 and 3.
 */
export function breakList(transcript: readonly Message[], { since }: { since?: number } = {}): CacheBreak[] {
  return runMessages(transcript, since)
    .filter((message) => message.role === 'assistant')
    .filter(isModelCall)
    .flatMap(({ usage, lumivane }, index) => {
      const { pre, ttft } = lumivane?.t ?? {};
      // A call without a recorded `pre` is skipped too, though it still uses up a number.
      if (!pre || keepsCache(pre.f)) return [];
      const miss = (usage?.input ?? 0) + (usage?.cacheWrite ?? 0);
      // Tokens new in this request had to be processed anyway, so they are subtracted: 1000 missed
      // with 300 added is a loss of 700.
      return { n: index + 1, f: pre.f, r: pre.r, tn: pre.tn, miss, loss: Math.max(0, miss - (pre.add ?? 0)), ttft };
    });
}

type Counter = 'modelCalls' | 'phoneSteps' | 'input' | 'cacheRead' | 'cacheWrite' | 'output';

/** Sums, medians and shares over many turns. */
export function aggregate(runs: readonly Partial<RunMetrics>[]) {
  type Read = (run: Partial<RunMetrics>) => number | null | undefined;
  // A missing value counts as 0 here, and so in `mean`, which still divides by all runs. The
  // medians and percentiles get the missing value itself.
  const sum = (read: Read) => runs.reduce((total, run) => total + (read(run) ?? 0), 0);
  const mean = (read: Read) => (runs.length > 0 ? sum(read) / runs.length : null);
  const middle = (read: Read) => median(runs.map(read));
  const p90 = (read: Read) => percentile(runs.map(read), 0.9);
  // Adds the subagents' count to the run's own. The result is always a number, so a run without
  // the counter enters the medians as 0.
  const withSubs =
    (counter: Counter): Read =>
    (run) =>
      (run[counter] ?? 0) + (run.subs?.[counter] ?? 0);

  const totalMs = sum((run) => run.totalMs);
  // Time over time, not a mean of ratios: 50 of 100 ms and 30 of 300 ms give 80 / 400 = 0.2. The
  // division by zero is avoided where `share` is built.
  const share = (read: Read) => sum(read) / totalMs;
  const [input, cacheRead, cacheWrite] = [
    sum(withSubs('input')),
    sum(withSubs('cacheRead')),
    sum(withSubs('cacheWrite')),
  ];
  const net = (path: keyof RunMetrics['net']) => sum((run) => run.net?.[path]);
  const outcomes: Record<string, number> = {};
  // Runs without an outcome are left out, so these counts may add up to less than `n`.
  for (const { outcome } of runs) if (outcome) outcomes[outcome] = (outcomes[outcome] ?? 0) + 1;

  // Ratios and averages without a basis are null rather than 0, while plain sums of nothing are 0.
  // Waiting for the user is taken off tool time run by run and stopped at 0, so one run can't
  // reduce another's share.
  return {
    n: runs.length,
    totalMed: middle((run) => run.totalMs),
    totalP90: p90((run) => run.totalMs),
    feedbackMed: middle((run) => run.firstFeedbackMs),
    callsAvg: mean(withSubs('modelCalls')),
    callsMed: middle(withSubs('modelCalls')),
    callsP90: p90(withSubs('modelCalls')),
    stepsMed: middle(withSubs('phoneSteps')),
    stepsP90: p90(withSubs('phoneSteps')),
    ttftMed: middle((run) => run.ttftMed),
    share:
      totalMs === 0
        ? null
        : {
            model: share((run) => run.modelMs),
            tool: share(({ toolMs = 0, userMs = 0 }) => Math.max(0, toolMs - userMs)),
            ui: share((run) => run.uiWaitMs),
            fixed: share((run) => run.fixedWaitMs),
            user: share((run) => run.userMs),
            other: share((run) => run.otherMs),
          },
    input,
    cacheRead,
    cacheWrite,
    output: sum(withSubs('output')),
    hitRate: input + cacheRead + cacheWrite > 0 ? cacheRead / (input + cacheRead + cacheWrite) : null,
    breaks: sum((run) => run.cacheBreaks),
    breaksAvg: mean((run) => run.cacheBreaks),
    breakLossTok: sum((run) => run.breakLossTok),
    breakLossAvg: mean((run) => run.breakLossTok),
    breakExtraMs: middle((run) => run.breakExtraMs),
    net: { web: net('web'), native: net('native'), mixed: net('mixed'), node: net('node'), failMs: net('failMs') },
    noTiming: sum((run) => run.callsNoTiming),
    outcomes,
  };
}

export const chatRunMetrics = { breakList, aggregate };
