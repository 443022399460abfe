/*
 * Checks timers in two places at once: the bar that a window shows and `timers.json` in the
 * sandbox. `start` opens the application with a fake model that echoes its input, and
 * `startWaiting` adds a pending wake-up and a second window. The tests then shift a due time,
 * restart or change the library, read the file again through `stored`, and count model requests to
 * see that a timer ran neither twice nor not at all.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { ChatTimers } from '@lumivane/core/channels';
import type { Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { folderWith } from '../harness/folder.ts';
import type { Application } from '../harness/index.ts';
import { renewedApplication } from '../harness/vitest/shared.ts';
import { answered, chooseLibrary, openZarize, say } from '../zarize/steps.ts';

/**
 * Reads from disk on each call, so it can be polled and still works after the application has
 * quit. `{}` means that no timer is left.
 */
const stored = ({ sandbox }: Application): ChatTimers =>
  JSON.parse(readFileSync(join(sandbox.data, 'timers.json'), 'utf8'));

const renewed = renewedApplication(({ env }) => ({ env, language: 'en' }));

async function start(answers: string[][] = []) {
  const app = await renewed({ answers });
  const { page, model } = app;
  model.always(({ last }) => `Got: ${last}`);
  await openZarize(page);
  return { model, app };
}

async function startWaiting() {
  const { model, app } = await start();
  const args = { delay_seconds: 5, prompt: 'Check CI', reason: 'CI is running' };
  // Two replies for one message: the tool call, then the text once the tool has answered. A
  // wake-up is therefore the third request.
  model.reply({ tools: [{ name: 'schedule_wakeup', args }] }, 'Waiting.');
  await say(app.page, 'Watch the build');
  await answered(app.page, 'Waiting.');
  // The model asked for 5 seconds and is told 60, so short delays are raised to a minute.
  expect((await model.request(1)).last).toContain('(in 60 seconds)');
  const second = await app.newWindow();
  await second.locator('.timer-bar', { hasText: 'CI is running' }).waitFor();
  return { model, app, second };
}

it.for(['stays', 'closes'])('wakes up once when the first of two windows %s', async (first) => {
  const { model, app, second } = await startWaiting();
  const [key] = Object.keys(stored(app));
  // Brings the wake-up from a minute away to two seconds, under the key that the file already has.
  await app.page.evaluate(
    (key) => window.kq.schedules.setTimer(key, { wake: { at: Date.now() + 2000, prompt: 'Check CI' } }),
    key!,
  );
  // `void` drops the promise, so that `evaluate` doesn't wait for an answer from a window that is
  // going away.
  if (first === 'closes') await app.page.evaluate(() => void window.kq.closeWindow());
  await answered(second, 'Got: Check CI');
  // Leaves time for a second wake-up from the other window to show itself before the requests are
  // counted.
  await second.waitForTimeout(1500);
  expect(model.requests).toHaveLength(3);
  expect(stored(app)).toEqual({});
  expect(await second.locator('.timer-bar').count()).toBe(0);
});

it('drops a wake-up when the user writes, in whichever window', async () => {
  const { app, second } = await startWaiting();
  await say(second, 'Never mind');
  await expect.poll(() => stored(app), { timeout: 10_000 }).toEqual({});
  await app.page.locator('.timer-bar').waitFor({ state: 'detached' });
});

it('keeps a loop over a restart until it is stopped', async () => {
  const { model, app } = await start();
  await say(app.page, '/loop 10m count sheep');
  await answered(app.page, 'Got: count sheep');
  await app.quit();
  const [key, { loop }] = Object.entries(stored(app))[0]!;
  expect(loop).toMatchObject({ every: 600_000, runs: 1 });
  // Written after quitting, so that the running application can't overwrite it. `next: 1` is a
  // millisecond after the epoch, long overdue, so the loop runs upon restart instead of after ten
  // minutes.
  app.sandbox.write({ 'data/timers.json': JSON.stringify({ [key]: { loop: { ...loop, next: 1 } } }) });

  const again = await app.restart();
  await again.page.locator('.timer-bar', { hasText: 'Runs so far: 2' }).waitFor();
  await model.request(1);
  await say(again.page, '/loop stop');
  await expect.poll(() => stored(again)).toEqual({});
  // One request for each run; `/loop stop` itself never reaches the model.
  expect(model.requests).toHaveLength(2);
});

it('keeps a loop while another library is open, also over a restart', async () => {
  const other = folderWith();
  const { app } = await start([[other]]);
  const bar = (page: Page) => page.locator('.timer-bar', { hasText: 'Runs so far: 1' });
  await say(app.page, '/loop 10m count sheep');
  await answered(app.page, 'Got: count sheep');
  const runs = () => Object.values(stored(app)).map(({ loop }) => loop?.runs);
  await expect.poll(runs).toEqual([1]);
  // Taken once the first run is counted, or the later comparisons would fail on `runs` alone.
  const timers = stored(app);
  await chooseLibrary(app.page);
  await bar(app.page).waitFor({ state: 'detached' });
  await app.quit();
  expect(stored(app)).toEqual(timers);

  const again = await app.restart({ answers: [[app.sandbox.path('data/Library')]] });
  await openZarize(again.page);
  await chooseLibrary(again.page);
  const row = again.page.locator('.vibe-row-open', { hasText: 'count sheep' });
  await row.click();
  await bar(again.page).waitFor();
  expect(stored(again)).toEqual(timers);

  // Out of sight it would go on costing money.
  await row.getByRole('img', { name: 'Loop' }).waitFor();
  await row.click({ button: 'right' });
  await again.page.getByRole('menuitem', { name: 'Archive', exact: true }).click();
  await expect.poll(() => stored(again)).toEqual({});
});
