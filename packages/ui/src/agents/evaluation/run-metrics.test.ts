/*
 * Checks the numbering and loss of cache breaks, then the sums over runs, on figures small enough
 * to work out by hand.
 */
import type { Usage } from '@lumivane/core/channels';
import { expect, test } from 'vitest';
import { aggregate, breakList } from './run-metrics.ts';

const usage: Usage = { input: 1000, cacheRead: 9000, cacheWrite: 0, output: 5, calls: 1, cost: 0 };

test('cache breaks are numbered by model call, and runs are summed with their subagents', () => {
  const reply = (f: string, add = 0) => ({
    role: 'assistant',
    content: [],
    timestamp: 1,
    usage,
    lumivane: { t: { pre: { f, add } } },
  });
  const redirected = { role: 'assistant', content: [], timestamp: 1, lumivane: { interrupted: true } };
  const transcript = [reply('append'), redirected, reply('system', 300), reply('tools', 5000)] as never[];
  // The interrupted message takes no number, and the first call kept the cache. Call 2 loses 1000
  // − 300 = 700; call 3 added more than it missed, so its loss stops at 0.
  expect(breakList(transcript).map(({ n, miss, loss }) => [n, miss, loss])).toEqual([
    [2, 1000, 700],
    [3, 1000, 0],
  ]);
  expect(aggregate([])).toMatchObject({ n: 0, totalMed: null, callsAvg: null, share: null, hitRate: null });
  const run = {
    totalMs: 100,
    toolMs: 60,
    userMs: 10,
    modelCalls: 1,
    input: 1,
    subs: { modelCalls: 2, cacheRead: 3 } as never,
  };
  // Calls: (1 + 2 + 0) / 2. Hits: 3 of 1 + 3 tokens. Tools: 60 − 10 of 200 ms, as the second run's
  // negative part counts as 0.
  expect(aggregate([run, { totalMs: 100, userMs: 30 }])).toMatchObject({
    callsAvg: 1.5,
    hitRate: 0.75,
    share: { tool: 0.25 },
  });
});
