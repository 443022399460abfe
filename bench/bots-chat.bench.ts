/*
 * Times two things in a bot's chat: opening a very long one against a short one, and the wait for
 * the first words of an answer against a bare request to the same model. The long and the short
 * chat are written straight into the bot's folder, and the application is restarted before they
 * are opened. The messages are then sent in the chat that was opened last, with the fake model
 * holding back the rest of its answer until the time is taken.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { setTimeout as sleep } from 'node:timers/promises';
import { type FakeModel, gate, startFakeModel } from '../tests/harness/fake-model.ts';
import { closeAll, startApplication } from '../tests/harness/index.ts';
import { bareRequest, byTurns, median, timed, timeToText } from './measuring.ts';

const TIME = '2026-01-01T00:00:00.000Z';

/** A bot's chat with so many lines: questions, answers, and what the bot did for them. */
function chatLines(id: string, count: number): string {
  const lines = Array.from({ length: count }, (_, at) => {
    const runId = `r${id}${at >> 2}`;
    // With a count divisible by four, the last line is an answer that carries the count itself,
    // such as `End of short 200.` `openChat` waits for exactly this text.
    const text = `End of ${id} ${at + 1}. The **total** adds the prices.\n\n- read the cart\n- add it up`;
    const body = [
      { t: 'user', text: `Question ${at}` },
      { t: 'tool', id: `t${id}${at}`, name: 'read_file', status: 'ok', detail: 'src/cart.js' },
      { t: 'run', status: 'done' },
      { t: 'text', text },
    ][at % 4];
    return JSON.stringify({ ...body, runId, seq: at + 1, at: Date.parse(TIME) + at, chatId: id });
  });
  return `${lines.join('\n')}\n`;
}

async function* chats(model: FakeModel) {
  const first = await startApplication({ env: model.env, language: 'en' });
  const { bot } = await first.page.evaluate(
    () => window.kq.bots.rpc('bots.create', { name: 'Ada' }) as never as Promise<{ bot: { id: string } }>,
  );
  const sizes = { short: 200, long: 20_000 };
  for (const [id, lastSeq] of Object.entries(sizes)) {
    const folder = first.sandbox.path('data/Library/.bots-local', bot.id, 'chats', id);
    mkdirSync(folder, { recursive: true });
    // `seq` starts at 1, so the last one equals the number of lines.
    const record = { id, botId: bot.id, kind: 'chat', title: id, created: TIME, updated: TIME, lastSeq };
    writeFileSync(`${folder}/chat.json`, JSON.stringify(record));
    writeFileSync(`${folder}/events.jsonl`, chatLines(id, lastSeq));
  }
  const { page, close } = await first.restart({ env: model.env, language: 'en' });
  await page.getByRole('button', { name: 'Bot', exact: true }).first().click();
  await page.getByRole('button', { name: /^Ada/ }).first().click();
  const composer = page.getByRole('textbox', { name: 'Message' });

  async function openChat(id: keyof typeof sizes): Promise<number> {
    await page.locator('.vp-title').first().click();
    const item = page.locator('[role^=menuitem]', { hasText: id });
    await item.waitFor();
    const time = await timeToText(page, () => item.click(), '.answer', `End of ${id} ${sizes[id]}.`);
    // Lets the work that follows the opening settle, so it doesn't fall into the next time.
    await sleep(500);
    return time;
  }
  const [short, long]: [number[], number[]] = [[], []];
  // Taking turns makes each opening a change from one chat to the other, and spreads a drift in
  // speed over both.
  for (let round = 0; round < 9; round++) {
    short.push(await openChat('short'));
    long.push(await openChat('long'));
  }
  yield {
    name: 'opening a bot’s chat of 20,000 lines, against one of 200',
    ...byTurns(long, short),
    unit: 'ms',
    aim: 1.5,
  };

  const [ours, bare]: [number[], number[]] = [[], []];
  for (let turn = 0; turn < 12; turn++) {
    bare.push(await timed(() => bareRequest(model)));
    // The model sends `No. 0` and then waits at the gate, so the first words are seen while the
    // answer is still under way.
    const rest = gate();
    model.reply({ text: [`No. ${turn}`, rest] });
    await composer.fill('Hello');
    // Whatever the typing set off is over before Enter starts the clock.
    await sleep(300);
    ours.push(await timeToText(page, () => composer.press('Enter'), '.answer', `No. ${turn}`));
    rest.open();
    // The next message waits until this answer is complete.
    await page.locator('.answer[aria-busy=false]', { hasText: `No. ${turn}` }).waitFor();
  }
  // A difference, not a ratio: medians of 90 and 60 ms would give 30.
  yield {
    name: 'a message to a bot until its first words, more than a bare request',
    value: median(ours) - median(bare),
    unit: 'ms',
    aim: 50,
  };
  await close();
}

export default async function* botsChatBench() {
  await using model = await startFakeModel();
  try {
    // Delegated inside the `try`, so the applications are closed even when a measurement throws.
    // The model is disposed of after that.
    yield* chats(model);
  } finally {
    await closeAll();
  }
}
