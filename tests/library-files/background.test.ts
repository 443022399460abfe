/*
 * Checks when the application may end and when it has to go on without a window. Tests that use
 * `main` steer it by files in the data folder, which `with-duty.ts` looks for: `duty`, `hold` and
 * `host`. A null exit code shows that the process still runs, and the code 0 that it ended by
 * itself.
 */
import { existsSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { expect, it, onTestFinished } from 'vitest';
import { gate, startFakeModel } from '../harness/fake-model.ts';
import { launch, startApplication } from '../harness/index.ts';
import { openZarize, say } from '../zarize/steps.ts';

const main = join(import.meta.dirname, 'with-duty.ts');

/**
 * The page does not hand back the promise, as it may be gone before that settles.
 */
const close = (page: Page) => page.evaluate(() => void window.kq.closeWindow());

it('goes on without a window while there is work, and brings the same page back', async () => {
  const application = await startApplication({ main, files: { 'data/duty': '' } });
  const { data } = application.sandbox;
  const [page] = await application.windows(1);
  // This lives only in the page's memory. A reload or a new page would lose it, so finding it
  // again proves that the page is the same.
  await page!.evaluate(() => Object.assign(window, { typed: 'half a sentence' }));
  await close(page!);
  await wait(1500);
  expect(application.process.exitCode).toBeNull();

  // A second launch on the same sandbox ends at once with 0, and the first process shows its
  // window again.
  expect(await launch(application.sandbox, { main }).ended()).toBe(0);
  const [same] = await application.windows(1);
  expect(await same!.evaluate(() => (window as unknown as { typed: string }).typed)).toBe('half a sentence');
  // The file is looked up whenever duties are asked for, so removing it ends the work without a
  // restart.
  rmSync(join(data, 'duty'));
  await wait(500);
  await close(same!);
  expect(await application.ended()).toBe(0);
});

it('asks before a restart or the last window ends an answer, and goes on until that is complete', async () => {
  const model = await startFakeModel();
  onTestFinished(model.close);
  // One answer for each dialog, in order: the change of language, the first close and the second
  // close.
  const [keepLanguage, keepWindow, goOn] = [0, 0, 2];
  const answers = [keepLanguage, keepWindow, goOn];
  const application = await startApplication({ language: 'en', env: model.env, answers });
  const { page } = application;
  const working = gate();
  // The gate stops the reply halfway, so the answer is still unfinished when the dialogs come.
  model.reply({ text: ['There are', working, ' twelve'] });
  await openZarize(page);
  await say(page, 'Go on');
  await page.getByText('There are').first().waitFor();
  expect(await page.evaluate(() => window.kq.setLang('zh', true))).toBe(false);
  await close(page);
  await wait(1000);
  await close(page);
  await wait(1000);
  expect(application.process.exitCode).toBeNull();
  working.open();
  await page.getByText('There are twelve').first().waitFor();
  expect(await application.ended()).toBe(0);
}, 120_000);

it('ends with its last window although one works for bots in the background', async () => {
  const application = await startApplication({ main, files: { 'data/host': '' } });
  const { data } = application.sandbox;
  const [page] = await application.windows(1);
  // The file appears once the bots' window has loaded. Closing earlier would not test that this
  // window fails to keep the application alive.
  while (!existsSync(join(data, 'at work'))) await wait(20);
  await close(page!);
  expect(await application.ended()).toBe(0);
});

it('waits for whoever holds the quit', async () => {
  const application = await startApplication({ main, files: { 'data/hold': '' } });
  const { data } = application.sandbox;
  expect(await application.quit()).toBe(0);
  // Written 300 ms after the first attempt to quit and just before the second, so it shows that
  // the quit was held.
  expect(existsSync(join(data, 'finished'))).toBe(true);
});
