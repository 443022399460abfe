/*
 * Runs loadHelper against a headless browser with a fresh profile, and in the last test against a
 * made-up protocol. Cases that hang on timing are forced by a copy of the browser whose `send`
 * withholds an answer or puts further orders before one; the tests' own orders go through the real
 * `send`. A mock decides whether the disk is full.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, it, onTestFinished, vi } from 'vitest';
import { HelperLost, loadHelper } from './helper.ts';
import { launchWith } from './instance.ts';
import type { Fields } from './protocol.ts';

/**
 * vi.mock is moved above the imports, so what its factory uses has to be hoisted too.
 */
const isFull = vi.hoisted(() => vi.fn(() => false));
vi.mock('./room.ts', () => ({ isFull }));

function newProfile(): string {
  const profile = mkdtempSync(join(tmpdir(), 'helper-'));
  // These callbacks run in reverse order: a browser whose closing is registered later is closed
  // before its profile is removed.
  onTestFinished(() => rmSync(profile, { recursive: true, maxRetries: 5 }));
  return profile;
}

const flags = ['--headless=new', '--no-sandbox', '--remote-debugging-pipe', '--enable-unsafe-extension-debugging'];
const open = (profile: string) => launchWith(profile, [`--user-data-dir=${profile}`, ...flags, 'about:blank']);

it('runs the worker of this version, not the one that the profile remembers', async () => {
  const profile = newProfile();
  // The worker's text decides its file name, so the second round gives the browser a name that
  // this profile doesn't know yet.
  for (const version of ['old', 'new']) {
    const browser = open(profile);
    const files = { 'worker.js': `globalThis.version = '${version}';` };
    const helper = await loadHelper(browser, profile, () => {}, { manifest: {}, files });
    await expect.poll(() => helper.evaluate('globalThis.version')).toBe(version);
    await browser.close();
  }
});

it('comes up also when a busy computer has kept its worker waiting', async () => {
  const profile = newProfile();
  const browser = open(profile);
  onTestFinished(() => browser.close());
  let kept = 0;
  const send: typeof browser.send = (method, ...rest) => {
    const answer = browser.send(method, ...rest);
    // The first binding is never answered. After 3 seconds loadHelper gives that worker up and
    // loads the extension again, now with 6 seconds of patience.
    return method === 'Runtime.addBinding' && kept++ === 0 ? new Promise(() => {}) : answer;
  };
  const helper = await loadHelper({ ...browser, send }, profile, () => {});
  expect(await helper.evaluate('chrome.runtime.getManifest().name')).toBe('Lumivane');
});

it('looks for the next worker when the one that it found has ended', async () => {
  const profile = newProfile();
  const browser = open(profile);
  onTestFinished(() => browser.close());
  const isThere = async ({ targetId }: { targetId?: string }) =>
    (await browser.send('Target.getTargets')).targetInfos.some((target: Fields) => target.targetId === targetId);
  let found = 0;
  const send: typeof browser.send = async (method, params = {}, ...rest) => {
    if (method === 'Target.attachToTarget' && found++ === 0) {
      // Loading again ends the worker that was just found. Once its target is gone, attaching to
      // it fails, and the search has to begin anew.
      await browser.send('Extensions.loadUnpacked', { path: join(profile, 'helper') });
      while (await isThere(params)) await sleep(5);
    }
    return browser.send(method, params, ...rest);
  };
  const helper = await loadHelper({ ...browser, send }, profile, () => {});
  expect(await helper.evaluate('6 * 7')).toBe(42);
  expect(found).toBeGreaterThan(1);
});

it('leaves a worker whose place another one has taken', async () => {
  const profile = newProfile();
  const browser = open(profile);
  onTestFinished(() => browser.close());
  // The first load becomes five, 10 ms apart; the count then stays at 4, so later loads go out
  // once.
  let loaded = 0;
  const send: typeof browser.send = async (method, ...rest) => {
    // A busy computer keeps the first worker waiting until its extension is loaded again.
    for (; method === 'Extensions.loadUnpacked' && loaded < 4; loaded++) {
      await browser.send(method, ...rest);
      await sleep(10);
    }
    return browser.send(method, ...rest);
  };
  const helper = await loadHelper({ ...browser, send }, profile, () => {});
  // While workers replace one another an order may get lost, but no wrong count may come back.
  for (let time = 0; time < 5; time++) {
    const count = helper.evaluate('chrome.windows.getAll().then((all) => all.length)');
    expect(await count.catch((error) => error)).toSatisfy((answer) => answer === 1 || answer instanceof HelperLost);
    await sleep(300);
  }
  expect(await helper.evaluate('chrome.windows.getAll().then((all) => all.length)')).toBe(1);
});

it('gives up where its worker can’t start for want of room', async () => {
  isFull.mockReturnValueOnce(true);
  // Each order gets this same answer without targets, so no worker is found, and after 3 seconds
  // isFull is asked.
  const send = () => sleep(1, { id: 'helper', targetInfos: [] });
  await expect(loadHelper({ send, on: () => () => {} }, newProfile(), () => {})).rejects.toThrow('The disk is full.');
});
