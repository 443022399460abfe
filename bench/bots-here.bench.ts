/*
 * Measures what bots cost on this computer in three comparisons: a library call by a bot against
 * one by an agent in the window, audit lines against plain flushed lines, and the start with a bot
 * and a routine against the start without. The two sides of each comparison take turns, so that a
 * drift in the machine's speed meets both. The first turn of the calls and of the starts is left
 * out, and the audit is timed three times to take the middle pair.
 */
import { mkdtempSync } from 'node:fs';
import { open, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { AuditEvent } from '@lumivane/ai/bots/ports';
import { createBotStore, vaultRef } from '../src/main/bots/store/index.ts';
import { linesOf, rpc, until } from '../tests/bots/steps.ts';
import { type ModelRequest, type Reply, startFakeModel } from '../tests/harness/fake-model.ts';
import { startApplication } from '../tests/harness/index.ts';
import { sandboxWithSets } from './libraries.ts';
import { byTurns, median, middlePair, timed, timeToShelf } from './measuring.ts';

const SET = 'Set 0';
const FIRST_COUNTED = 10;
const CALLS = 40;
/** In turn, since whoever comes later finds the code warm that both use. The first is not counted. */
const TURNS = 12;
/** A bot that repeats itself is stopped. */
const find = (card: number) => ({ name: 'app_find_cards', args: { set: SET, query: `card ${card}` } });

/** For a bot and for an agent in the window, the usual time from the model's asking to its being told. */
async function timeLibraryCalls() {
  // Swapped by `timesOf` for each measurement; the model looks it up at each request that has
  // tools. Requests without tools get a plain title.
  let script = (_: ModelRequest): Reply | string => '';
  await using model = await startFakeModel((request) => (request.tools.length > 0 ? script(request) : 'Title'));
  const app = await startApplication({ sandbox: sandboxWithSets(3), env: model.env, language: 'en' });
  const { page } = app;
  await page.getByText(SET, { exact: true }).first().waitFor({ state: 'attached' });

  // Measures from the model's side. The time between giving out a call and receiving the next
  // request covers the call and all that surrounds it. The first request has no predecessor and
  // only starts the clock.
  async function timesOf(go: () => Promise<unknown>): Promise<number> {
    const times: number[] = [];
    let asked = 0;
    script = ({ last }) => {
      if (asked > 0) times.push(performance.now() - asked);
      // A call that fails fast would otherwise pass for a quick one.
      if (asked > 0 && !last.includes('1 card(s) found')) throw new Error(`It answered: ${last.slice(0, 200)}`);
      asked = performance.now();
      // Asks for cards 20 to 59, a new one each time. The 41st request brings the 40th time and is
      // answered with `Done`, which ends the run.
      return times.length < CALLS ? { tools: [find(times.length + 20)] } : 'Done';
    };
    await go();
    // Leaves out the first nine times and takes the median of the other 31.
    return median(times.slice(FIRST_COUNTED - 1));
  }
  try {
    const times = { bot: [] as number[], agent: [] as number[] };
    for (let turn = 0; turn < TURNS; turn++) {
      // A new bot for each turn, so its chat holds no line of an earlier run that could end the
      // wait below too soon.
      const { config } = await rpc<{ config: { primaryChat: string } }>(page, 'bots.create', { name: `Ada ${turn}` });
      const chatId = config.primaryChat;
      const bot = await timesOf(async () => {
        await rpc(page, 'chat.send', { chatId, text: 'Go' });
        await until(async () =>
          (await linesOf(page, chatId)).find(({ t, status }) => t === 'run' && status === 'done'),
        );
      });
      const agent = await timesOf(() =>
        page.evaluate(
          async ([sid, root]) => {
            await window.kq.agent.configure(sid, { root, perm: 'bypass' });
            await window.kq.agent.prompt(sid, 'Go');
          },
          [`.vibe::bench${turn}`, app.sandbox.home] as const,
        ),
      );
      times.bot.push(bot);
      times.agent.push(agent);
    }
    return byTurns(times.bot.slice(1), times.agent.slice(1));
  } finally {
    await app.close();
  }
}

const LINES = 1000;
/** So many at a time, in turn: within seconds the disk may come to take half as long again. */
const AT_ONCE = 20;

/**
 * Gives the total milliseconds for 1000 lines each way, in 50 rounds of 20 lines. Both files lie
 * in the same temporary folder, which is removed even after a failure.
 */
async function timeAudit(): Promise<{ audit: number; plain: number }> {
  const folder = mkdtempSync(join(tmpdir(), 'lumivane-audit-'));
  const event = (at: number): AuditEvent => ({
    ...{ at, hostId: 'h_bench', by: 'bot', k: 'call', botId: 'b_ada', chatId: 'c1', runId: 'r1', callId: `call_${at}` },
    ...{ tool: 'app_find_cards', effect: 'read_local', risk: 'low', verdict: 'allow', why: 'low', taint: [] },
  });
  try {
    const { audit } = createBotStore(folder).vault(vaultRef(folder));
    const now = Date.now();
    // One line goes ahead untimed, so that what a first append has to set up isn't counted.
    await audit.append(event(now));
    await using file = await open(join(folder, 'plain.jsonl'), 'a');
    const times = { audit: 0, plain: 0 };
    for (let line = 0; line < LINES; line += AT_ONCE) {
      const events = Array.from({ length: AT_ONCE }, (_, at) => event(now + line + at));
      times.audit += await timed(async () => {
        for (const one of events) await audit.append(one);
      });
      times.plain += await timed(async () => {
        for (const one of events) {
          // Written and synced line by line, as the appends are awaited one by one. Syncing once
          // for 20 lines would make the comparison unfair.
          await file.write(`${JSON.stringify({ ...one, chain: 'f'.repeat(64) })}\n`);
          await file.sync();
        }
      });
    }
    return times;
  } finally {
    await rm(folder, { recursive: true });
  }
}

const STARTS = 12;

/**
 * Two sandboxes start out alike, and one of them gets a bot with a daily routine. Their starts
 * then alternate, and eleven of the twelve pairs count.
 */
async function timeStarts() {
  const [plain, inhabited] = [sandboxWithSets(3), sandboxWithSets(3)];
  const app = await startApplication({ sandbox: inhabited, language: 'en' });
  const { bot } = await rpc<{ bot: { id: string } }>(app.page, 'bots.create', { name: 'Ada' });
  const spec = { kind: 'daily', time: '04:00' };
  await rpc(app.page, 'routines.create', { botId: bot.id, name: 'Water', prompt: 'Water the roses', spec });
  // The application must be gone before the timed starts use the same sandbox.
  await app.quit();
  const times = { withBot: [] as number[], without: [] as number[] };
  for (let round = 0; round < STARTS; round++) {
    times.without.push(await timeToShelf(plain, SET));
    times.withBot.push(await timeToShelf(inhabited, SET));
  }
  return byTurns(times.withBot.slice(1), times.without.slice(1));
}

export default async function* measure() {
  const calls = await timeLibraryCalls();
  yield { name: 'a bot finds a card, against an agent in the window', ...calls, unit: 'ms', aim: 1.2 };
  // Awaited one after another, so the three rounds don't compete for the disk.
  const rounds = [await timeAudit(), await timeAudit(), await timeAudit()];
  yield {
    name: '1,000 audit lines, each flushed',
    ...middlePair(rounds.map(({ audit, plain }) => [audit, plain])),
    unit: 'ms',
    aim: 1.3,
  };
  yield { name: 'the shelf with a bot and a routine', ...(await timeStarts()), unit: 'ms', aim: 1.05 };
}
