/*
 * Checks the running ledger and the report over past days against the same few rows. They lie on
 * both sides of a change of month, and one is paid by subscription.
 */
import { expect, it } from 'vitest';
import type { UsageRow } from '../ports/index.ts';
import { createUsageLedger, usageReport } from './index.ts';

/**
 * Made from local parts, as days are counted by the local calendar; the tests thus hold in any
 * time zone.
 */
const at = (month: number, day: number) => new Date(2026, month - 1, day, 10).getTime();
const row = (time: number, botId: string, cost: number, subscription?: boolean): UsageRow => ({
  at: time,
  botId,
  usage: { input: 10, output: 1, cacheRead: 0, cacheWrite: 0, cost, calls: 1, subscription },
});
const rows = [
  row(at(4, 30), 'b_one', 8),
  row(at(5, 1), 'b_one', 1),
  row(at(5, 2), 'b_one', 2),
  row(at(5, 2), 'b_two', 4, true),
];

it('starts each day and month anew', () => {
  let now = at(5, 2);
  const ledger = createUsageLedger({ now: () => now });
  ledger.load(rows);
  // The day's cost is 2 + 4 = 6, but only 2 was paid, as the other call ran on a subscription. The
  // month is 1 + 2 = 3, without April's 8.
  expect(ledger.totals('b_one')).toMatchObject({ day: { cost: 6, usd: 2, calls: 2 }, botDay: { usd: 2 }, month: 3 });
  now = at(5, 3);
  ledger.settle(row(now, 'b_two', 1));
  expect(ledger.totals('b_one')).toMatchObject({ day: { usd: 1 }, botDay: { usd: 0 }, month: 4 });
  now = at(6, 1);
  // Reading the totals is enough to start the new month; no row has to be settled first.
  expect(ledger.totals()).toMatchObject({ day: { calls: 0 }, month: 0 });
});

it('reports the last days across a change of month, and this month by bot', () => {
  // 3.5 days are rounded down to 3, and the last check shows that 0 still gives one day.
  const report = usageReport(rows, at(5, 2), 3.5);
  expect(report.days.map(({ date, usd }) => [date, usd])).toEqual([
    ['2026-04-30', 8],
    ['2026-05-01', 1],
    ['2026-05-02', 2],
  ]);
  expect(report).toMatchObject({ today: { calls: 2 }, month: { usd: 3 }, byBot: { b_one: { month: { usd: 3 } } } });
  expect(usageReport([], at(5, 2), 0).days).toHaveLength(1);
});
