/*
 * Checks that the application contacts no host by itself once automatic fetching is off, and does
 * so again on a click. Requests are gathered from two places, a log of host names and a counter on
 * a local update server, which `asked` joins into one sorted list. Both starts share a sandbox, so
 * the switch set in the first has to hold in the second.
 */
import { once } from 'node:events';
import { existsSync, readFileSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, it, onTestFinished } from 'vitest';
import { createSandbox, startApplication } from '../harness/index.ts';

/** The first looks come at most 15 seconds after a window has opened. */
const FIRST_LOOKS = 18_000;
/**
 * `updates` is no host name but the label `asked` gives to requests that reach the local server.
 */
const HOSTS = ['models.dev', 'raw.githubusercontent.com', 'updates'];

it('asks the network for nothing by itself once that is switched off, and for everything on a click', async () => {
  const sandbox = createSandbox();
  const log = sandbox.path('asked');
  let checks = 0;
  const site = createServer((_, response) => {
    checks++;
    response.end(JSON.stringify({ version: '0.0.1', files: {} }));
  }).listen(0, '127.0.0.1');
  await once(site, 'listening');
  onTestFinished(() => void site.close());
  const asked = () => {
    const hosts = existsSync(log) ? readFileSync(log, 'utf8').trim().split('\n') : [];
    return [...new Set([...hosts, ...(checks > 0 ? ['updates'] : [])])].sort();
  };
  // Called between quitting and starting again, when no running instance can add to the log or the
  // counter.
  const forget = () => {
    checks = 0;
    rmSync(log, { force: true });
  };
  const address = `http://127.0.0.1:${(site.address() as AddressInfo).port}/`;
  const env = { KQ_UPDATE_URL: address, KQ_TEST_ASKED: log };
  const start = async () => {
    const shown = await startApplication({ sandbox, language: 'en', env });
    // The built-in browser has looks of its own.
    await shown.page.evaluate(async () => void (await window.kq.guests!.open()));
    return shown;
  };

  const first = await start();
  await expect.poll(asked, { timeout: 60_000 }).toEqual(expect.arrayContaining(HOSTS));
  await first.page.getByRole('button', { name: 'Settings' }).click();
  await first.page.getByRole('switch', { name: 'Fetch updates by itself' }).click();
  await first.page.getByText('Fetch all of them now').waitFor();
  await first.quit();

  forget();
  const { page } = await start();
  // That nothing was asked cannot be polled for, as an empty list is true from the start; the full
  // 18 seconds must pass, beyond the 15 in which first looks come.
  await sleep(FIRST_LOOKS);
  expect(asked()).toEqual([]);
  await page.getByRole('button', { name: 'Settings' }).click();
  await page.getByRole('button', { name: 'Fetch', exact: true }).click();
  await expect.poll(asked, { timeout: 30_000 }).toEqual(expect.arrayContaining(HOSTS));
});
