/*
 * Compares sending a message from a paired phone with sending one at the computer. Both pages have
 * the same chat open, and a fake model answers, so no real model's speed plays a part. Each round
 * sends once from the phone, times a bare request from there, and then sends once from the
 * computer. The computer's median plus that of the bare request is the baseline for the phone's.
 */
import { mkdirSync } from 'node:fs';
import type { Page } from 'playwright-core';
import { startFakeModel } from '../tests/harness/fake-model.ts';
import { closeAll, createSandbox, needShells } from '../tests/harness/index.ts';
import { pairedPhone, startForPhones } from '../tests/remote/steps.ts';
import { answered, composer, openZarize, say } from '../tests/zarize/steps.ts';
import { median, orSkip } from './measuring.ts';

const ROUNDS = 9;

// Both times begin when the page hears of the key or the tap: any browser passes a tap on only with its next frame.

/** From the key that sends the message until the page finds it in the chat's file. */
async function timeAtComputer(page: Page, file: string, text: string): Promise<number> {
  // Not awaited here: the listener has to be in place before the key is pressed, and the promise
  // resolves only after it. Waiting at this point would hang.
  const stored = page.evaluate(
    ([path, wanted]) =>
      new Promise<number>((done) => {
        // Capturing at the window starts the clock before handlers further down the page do their
        // work.
        addEventListener(
          'keydown',
          () => {
            const start = performance.now();
            void (async () => {
              // Asks again as soon as an answer is there, without a pause, so the result is late
              // by about one read at most. A file that does not exist yet just means another turn.
              while (!(await window.kq.fs.readText(path!))?.includes(wanted!));
              done(performance.now() - start);
            })();
          },
          { capture: true, once: true },
        );
      }),
    [file, text],
  );
  await composer(page).press('Enter');
  return stored;
}

/** From the tap on Send until the computer has said that it holds the message. */
async function timeAtPhone(phone: Page): Promise<number> {
  // As with the key, the page must be listening before the tap, so the promise is kept and awaited
  // last.
  const confirmed = phone.evaluate(
    () =>
      new Promise<number>((done) => {
        addEventListener(
          'click',
          () => {
            const start = performance.now();
            const isOpen = () => Object.keys(localStorage).some((name) => name.startsWith('kq:unconfirmed:'));
            let wasOpen = false;
            const look = setInterval(() => {
              // The clock starts before the page's own click handlers have run, so the first looks
              // may find no unconfirmed entry. Only an entry that was seen and then vanished
              // counts as confirmed; without this flag the first look could end the timing at
              // once.
              wasOpen ||= isOpen();
              if (!wasOpen || isOpen()) return;
              clearInterval(look);
              done(performance.now() - start);
            }, 1);
          },
          { capture: true, once: true },
        );
      }),
  );
  await phone.locator('.composer-go').tap();
  return confirmed;
}

const roundTrip = (phone: Page): Promise<number> =>
  phone.evaluate(async () => {
    const start = performance.now();
    await window.kq.fs.list('');
    return performance.now() - start;
  });

export default async function* phoneHubBench() {
  await using model = await startFakeModel('Hi');
  const shells = needShells(orSkip);
  try {
    const sandbox = createSandbox();
    const shop = sandbox.path('home/shop');
    mkdirSync(shop, { recursive: true });
    const { app, port } = await startForPhones(
      {},
      { sandbox, env: { ...shells, ...model.claudeEnv }, answers: [[shop]] },
    );
    const { page } = app;
    await page.evaluate(() => window.kq.agent.corvash.detect(true));
    const phone = await pairedPhone(app, port, 'operate');
    await phone.getByRole('button', { name: /^引擎/ }).tap();
    await phone.getByRole('menuitemradio', { name: /Corvash/ }).tap();
    await phone.getByRole('button', { name: /Claude Code/ }).waitFor();
    await say(phone, 'Round 0');
    await answered(phone, 'Hi');
    await openZarize(page);
    await page.locator('.vibe-row-open', { hasText: 'Round 0' }).first().click();
    await answered(page, 'Hi');
    // The sandbox is new and Round 0 started the chat, so the first entry is taken as its file.
    const [chat] = await page.evaluate(() => window.kq.fs.list('.vibe/.ai/chats'));
    const file = `.vibe/.ai/chats/${chat!.name}`;

    const [there, here, trips]: number[][] = [[], [], []];
    for (let round = 1; round <= ROUNDS; round++) {
      await composer(phone).fill(`From afar ${round}`);
      there!.push(await timeAtPhone(phone));
      // Both pages are waited for before the next timing starts, so that work left over from this
      // message does not slow the next one.
      await answered(phone, `From afar ${round}`);
      await answered(page, `From afar ${round}`);
      trips!.push(await roundTrip(phone));
      await composer(page).fill(`From here ${round}`);
      here!.push(await timeAtComputer(page, file, `From here ${round}`));
      await answered(page, `From here ${round}`);
      await answered(phone, `From here ${round}`);
    }
    // With medians of 30 ms at the computer and 4 ms for the round trip, the phone is held against
    // 34 ms.
    const baseline = median(here!) + median(trips!);
    yield {
      name: 'a message to a shell, until it is confirmed',
      value: median(there!),
      baseline,
      unit: 'ms',
      aim: 1.5,
    };
  } finally {
    await closeAll();
  }
}
