/*
 * Checks how the messages of a run become its metrics, with figures small enough to work out by
 * hand. Replies carry usage and time stamps in their marks, tool results carry durations, and
 * `runMetrics` turns both into totals. Further cases cover adding sub-runs, phone timings and the
 * summing of usage.
 */
import { expect, it } from 'vitest';
import type { Message, MessageMarks } from '../messages/index.ts';
import { addTiming, addUsage, runMetrics, withSubs } from './index.ts';

const message = (role: string, timestamp: number, rest: object = {}) =>
  ({ role, timestamp, content: [{ type: 'text', text: 'x' }], ...rest }) as Message;
const reply = (timestamp: number, usage: object, lumivane: MessageMarks) =>
  message('assistant', timestamp, { provider: 'p', model: 'm', stopReason: 'stop', usage, lumivane });
const stamp = (ttft: number, f: string) => ({ t: { ms: 100, ttft, pre: { f, n: 1, add: 30, tail: 0 } } });

// The reply at 10 lies before `since` and doesn't count, nor does the negative output. The hit
// rate is 200 cached of 400 prompt tokens. The last reply breaks the cache: 60 + 20 = 80 tokens
// missed, 50 of them beyond the 30 newly added, and 70 - 10 = 60 ms slower to the first token than
// the appending request.
it('sums up one run, and prices its cache breaks', () => {
  const metrics = runMetrics(
    [
      reply(10, { input: 999 }, {}),
      message('user', 1000),
      reply(1010, { input: 100, output: 5 }, stamp(40, 'first')),
      message('toolResult', 1200, { toolName: 'constructor', durationMs: 50, isError: true }),
      reply(1200, { input: 20, cacheRead: 200 }, { ...stamp(10, 'append'), retry: { n: 2, waitMs: 7 } }),
      reply(1300, {}, { interrupted: true }),
      reply(1400, { input: 60, cacheWrite: 20, output: -1 }, stamp(70, 'system')),
    ],
    { since: 1000 },
  );
  expect(metrics).toMatchObject({ at: 1000, model: 'p/m', outcome: 'done', modelCalls: 3, redirects: 1, retries: 2 });
  expect(metrics).toMatchObject({ totalMs: 500, firstFeedbackMs: 110, modelMs: 300, toolMs: 50, otherMs: 150 });
  expect(metrics).toMatchObject({ input: 180, output: 5, hitRate: 0.5, ttftMed: 40 });
  expect(metrics).toMatchObject({ cacheBreaks: 1, breakMissTok: 80, breakLossTok: 50, breakExtraMs: 60 });
  // `constructor` exists on every plain object, so a careless lookup by tool name would find the
  // inherited function instead of no entry.
  expect(Object.entries(metrics.byTool)).toEqual([['constructor', [1, 50, 1]]]);
  expect(withSubs(metrics, [metrics, metrics]).subs).toMatchObject({ n: 2, modelCalls: 6, input: 360 });
  expect(withSubs(runMetrics([]), [])).toMatchObject({
    at: 0,
    hitRate: null,
    breakExtraMs: null,
    outcome: 'unfinished',
  });
});

// The interface wait is 10 settling plus 5 waiting, the bridge takes the 100 - 80 ms outside the
// native part, and the sleep that isn't a number counts as 0.
it('splits the time of a phone tool', () => {
  const steps = [
    { actMs: 30, settleMs: 10, changed: true },
    { waitMs: 5, sleepMs: 'x', effect: 'none' },
  ];
  const ph = { ...addTiming({}, 'act', 100, { ms: 80, readMs: 20, steps }), user: 50 };
  const result = message('toolResult', 1, { toolName: 'phone_act', durationMs: 150, lumivane: { t: { ph } } });
  expect(runMetrics([result])).toMatchObject({
    phoneObserveMs: 20,
    phoneActMs: 80,
    uiWaitMs: 15,
    fixedWaitMs: 0,
    bridgeMs: 20,
    phoneSteps: 2,
    effects: [1, 0, 1],
    byNative: { act: [1, 100] },
  });
});

// The second operand has no `subscription`, so the sum has none either, while `audioSecs` survives
// from one side alone.
it('counts a sum as by subscription only when all of it was', () => {
  const one = { input: 1, output: 1, cacheRead: 1, cacheWrite: 1, cost: 1, calls: 1 };
  const two = { input: 2, output: 2, cacheRead: 2, cacheWrite: 2, cost: 2, calls: 2 };
  expect(addUsage({ ...one, subscription: true, audioSecs: 3 }, one)).toEqual({ ...two, audioSecs: 3 });
});
