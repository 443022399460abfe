import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, it, onTestFinished, vi } from 'vitest';
import { loadHelper } from './helper.ts';
import { launchWith } from './instance.ts';

const isFull = vi.hoisted(() => vi.fn(() => false));
vi.mock('./room.ts', () => ({ isFull }));

function newProfile(): string {
  const profile = mkdtempSync(join(tmpdir(), 'helper-'));
  onTestFinished(() => rmSync(profile, { recursive: true, maxRetries: 5 }));
  return profile;
}

const flags = ['--headless=new', '--no-sandbox', '--remote-debugging-pipe', '--enable-unsafe-extension-debugging'];
const open = (profile: string) => launchWith(profile, [`--user-data-dir=${profile}`, ...flags, 'about:blank']);

it('runs the worker of this version, not the one that the profile remembers', { timeout: 60_000 }, async () => {
  const profile = newProfile();
  for (const version of ['old', 'new']) {
    const browser = open(profile);
    const files = { 'worker.js': `globalThis.version = '${version}';` };
    const helper = await loadHelper(browser, profile, () => {}, { manifest: {}, files });
    await expect.poll(() => helper.evaluate('globalThis.version')).toBe(version);
    await browser.close();
  }
});

it('comes up also when a busy computer has kept its worker waiting', { timeout: 60_000 }, async () => {
  const profile = newProfile();
  const browser = open(profile);
  onTestFinished(() => browser.close());
  let kept = 0;
  const send: typeof browser.send = (method, ...rest) => {
    const answer = browser.send(method, ...rest);
    return method === 'Runtime.addBinding' && kept++ === 0 ? new Promise(() => {}) : answer;
  };
  const helper = await loadHelper({ ...browser, send }, profile, () => {});
  expect(await helper.evaluate('chrome.runtime.getManifest().name')).toBe('Lumivane');
});

it('asks again when the browser doesn’t know its worker yet', { timeout: 60_000 }, async () => {
  const profile = newProfile();
  const browser = open(profile);
  onTestFinished(() => browser.close());
  let refused = 0;
  const send: typeof browser.send = async (method, params, ...rest) =>
    params?.expression === '6 * 7' && refused++ === 0
      ? { exceptionDetails: { text: 'Uncaught (in promise)', exception: { description: 'Error: No SW' } } }
      : browser.send(method, params, ...rest);
  const helper = await loadHelper({ ...browser, send }, profile, () => {});
  expect(await helper.evaluate('6 * 7')).toBe(42);
});

it('gives up where its worker can’t start for want of room', { timeout: 60_000 }, async () => {
  isFull.mockReturnValueOnce(true);
  const send = () => sleep(1, { id: 'helper', targetInfos: [] });
  await expect(loadHelper({ send, on: () => () => {} }, newProfile(), () => {})).rejects.toThrow('The disk is full.');
});
