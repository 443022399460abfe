/*
 * Adds up what bots use, in tokens, calls and money, by local day and month. Usage comes from the
 * provider or, where it told none, from an estimate of the tokens. The ledger keeps running totals
 * in memory and starts them anew when the clock reaches another day or month, while usageReport
 * computes its figures afresh from the rows it is given. Both tell apart the price of a call and
 * what was really paid.
 */
import type { AnyModel } from '@earendil-works/pi-ai';
import { calculateCost } from '@earendil-works/pi-ai';
import type { BotId, BotUsage } from '@lumivane/core/bots';
import { estimateContext } from '../../compaction/index.ts';
import { userMessage } from '../../messages/index.ts';
import type { Completion, UsageRow } from '../ports/index.ts';

export interface UsageTotals {
  input: number;
  output: number;
  cacheRead: number;
  cacheWrite: number;
  calls: number;
  /** As the provider prices them, subscriptions included. */
  cost: number;
  /** What was really paid. */
  usd: number;
}

/**
 * The shared zero. It also gives add its list of fields, so it must hold every field of the totals
 * and must not be changed in place.
 */
const none: UsageTotals = { input: 0, output: 0, cacheRead: 0, cacheWrite: 0, calls: 0, cost: 0, usd: 0 };

/**
 * A call on a subscription keeps its cost but adds nothing to usd. With a cost of 4 it gives cost
 * 4 and usd 0.
 */
const totalsOf = ({ input, output, cacheRead, cacheWrite, calls, cost, subscription }: BotUsage): UsageTotals => ({
  input,
  output,
  cacheRead,
  cacheWrite,
  calls,
  cost,
  usd: subscription ? 0 : cost,
});

/**
 * Returns a new object and leaves both arguments as they were, which is what allows none to serve
 * as the start everywhere.
 */
function add(to: UsageTotals, from: UsageTotals): UsageTotals {
  const sum = { ...to };
  for (const key of Object.keys(none) as (keyof UsageTotals)[]) sum[key] += from[key];
  return sum;
}

/**
 * Month and day are padded to two digits, so keys have a fixed length and the first seven
 * characters name the month: 2026-05-02 gives 2026-05.
 */
export function dayKey(time: number): string {
  const date = new Date(time);
  const two = (part: number) => String(part).padStart(2, '0');
  return `${date.getFullYear()}-${two(date.getMonth() + 1)}-${two(date.getDate())}`;
}
const monthKey = (time: number) => dayKey(time).slice(0, 7);

const tokensOf = (text: string) => estimateContext([userMessage(text)]);

/** For calls whose provider told no usage. */
export function estimateUsage(
  model: AnyModel,
  prompt: string,
  output?: number | string | null,
  { subscription = false } = {},
): BotUsage {
  // Output may be the text itself, whose tokens are then estimated, or a number of tokens that is
  // taken as it is. Null or nothing counts as 0.
  const tokens = {
    input: tokensOf(prompt),
    output: typeof output === 'string' ? tokensOf(output) : (output ?? 0),
    cacheRead: 0,
    cacheWrite: 0,
  };
  const cost = calculateCost(model, {
    ...tokens,
    totalTokens: tokens.input + tokens.output,
    cost: { input: 0, output: 0, cacheRead: 0, cacheWrite: 0, total: 0 },
  });
  return { ...tokens, cost: cost.total, calls: 1, ...(subscription && { subscription }) };
}

/** What a request beside a conversation has cost. Nothing where it failed and its provider told no usage. */
export function usageBeside(
  model: AnyModel,
  prompt: string,
  { usage, error, text }: Completion,
  subscription: boolean,
): BotUsage | undefined {
  // Usage that the provider reported wins, even if the request failed. An estimate is made only
  // for a request without an error.
  return usage ?? (error ? undefined : estimateUsage(model, prompt, text, { subscription }));
}

/** The running totals of today and this month, by the local calendar. */
export function createUsageLedger({ now }: { now(): number }) {
  // The empty day equals no real one, so the first roll sets everything up.
  let day = '';
  let today = none;
  let month = 0;
  let byBot = new Map<BotId, UsageTotals>();

  // Must run before the totals are read or added to, as nothing else notices that a day has
  // passed. The month's sum is cleared only if the month has changed too: from 2026-05-02 to
  // 2026-05-03 it stays.
  function roll(): void {
    const current = dayKey(now());
    if (current === day) return;
    if (current.slice(0, 7) !== day.slice(0, 7)) month = 0;
    day = current;
    today = none;
    byBot = new Map();
  }

  // A row counts by its own time, not by the time of settling. One from earlier this month goes
  // into the month alone, one from today into all totals, and one from another month into none.
  function settle({ at, botId, usage }: UsageRow): void {
    roll();
    const totals = totalsOf(usage);
    if (monthKey(at) === day.slice(0, 7)) month += totals.usd;
    if (dayKey(at) !== day) return;
    today = add(today, totals);
    byBot.set(botId, add(byBot.get(botId) ?? none, totals));
  }

  return {
    settle,
    load(rows: UsageRow[]): void {
      // Forgetting the day makes roll clear the month as well, so loading again replaces the
      // totals instead of doubling them.
      day = '';
      roll();
      for (const row of rows) settle(row);
    },
    totals(botId?: BotId): { day: UsageTotals; botDay: UsageTotals; month: number } {
      roll();
      // Copies are handed out, so a caller can't alter the running totals. Without a bot, or for
      // one that has used nothing today, botDay is all zeros.
      return { day: { ...today }, botDay: { ...((botId && byBot.get(botId)) || none) }, month };
    },
  };
}

export type UsageLedger = ReturnType<typeof createUsageLedger>;

export interface UsageReport {
  today: UsageTotals;
  month: { usd: number };
  days: (UsageTotals & { date: string })[];
  byBot: Record<BotId, { today: UsageTotals; month: { usd: number } }>;
}

/** The last days up to today, the oldest first, and this month by bot. */
export function usageReport(rows: UsageRow[], now: number, days: number): UsageReport {
  const noon = new Date(now);
  // At least one day is listed, also when days is 0 or not a number. Each date is built at noon,
  // away from the shifts of clock changes around midnight, and Date carries a day below 1 into the
  // month before: on 2 May, two days ago is day 0, hence 30 April.
  const dates = Array.from({ length: Math.max(1, Math.floor(days) || 1) }, (_, ago) =>
    dayKey(new Date(noon.getFullYear(), noon.getMonth(), noon.getDate() - ago, 12).getTime()),
  ).reverse();
  // Every date starts at zero, so days without use still appear in the report.
  const byDay = new Map(dates.map((date) => [date, none]));
  const byBot: UsageReport['byBot'] = {};
  let month = 0;
  for (const { at, botId, usage } of rows) {
    const totals = totalsOf(usage);
    const date = dayKey(at);
    const known = byDay.get(date);
    if (known) byDay.set(date, add(known, totals));
    // Rows of other months may count for their day above, but not for the month or the bots.
    if (monthKey(at) !== monthKey(now)) continue;
    month += totals.usd;
    const bot = byBot[botId] ?? { today: none, month: { usd: 0 } };
    byBot[botId] = {
      today: date === dayKey(now) ? add(bot.today, totals) : bot.today,
      month: { usd: bot.month.usd + totals.usd },
    };
  }
  return {
    today: byDay.get(dayKey(now)) ?? none,
    month: { usd: month },
    days: dates.map((date) => ({ date, ...(byDay.get(date) ?? none) })),
    byBot,
  };
}
