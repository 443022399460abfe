import { existsSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { ended, isolatedData, launch, startApplication } from './application.ts';

const close = (page: Page) => page.evaluate(() => void window.kq.closeWindow());

it('goes on without a window while there is work, and brings the same page back', async () => {
  const data = isolatedData();
  writeFileSync(join(data, 'duty'), '');
  const application = await startApplication(data);
  const [page] = await application.pages(1);
  await page!.evaluate(() => Object.assign(window, { typed: 'half a sentence' }));
  await close(page!);
  await wait(1500);
  expect(application.process.exitCode).toBeNull();

  expect(await ended(launch(data))).toBe(0);
  const [same] = await application.pages(1);
  expect(await same!.evaluate(() => (window as unknown as { typed: string }).typed)).toBe('half a sentence');
  rmSync(join(data, 'duty'));
  await wait(500);
  await close(same!);
  expect(await ended(application.process)).toBe(0);
});

it('ends with its last window although one works for bots in the background', async () => {
  const data = isolatedData();
  writeFileSync(join(data, 'host'), '');
  const application = await startApplication(data);
  const [page] = await application.pages(1);
  while (!existsSync(join(data, 'at work'))) await wait(20);
  await close(page!);
  expect(await ended(application.process)).toBe(0);
});

it('waits for whoever holds the quit', async () => {
  const data = isolatedData();
  writeFileSync(join(data, 'hold'), '');
  const application = await startApplication(data);
  await application.pages(1);
  application.process.kill('SIGTERM');
  expect(await ended(application.process)).toBe(0);
  expect(existsSync(join(data, 'finished'))).toBe(true);
});
