import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { loadHelper } from './helper.ts';
import { launchWith } from './instance.ts';

it('runs the worker of this version, not the one that the profile remembers', { timeout: 60_000 }, async () => {
  const profile = mkdtempSync(join(tmpdir(), 'helper-'));
  onTestFinished(() => rmSync(profile, { recursive: true, maxRetries: 5 }));
  const flags = ['--headless=new', '--no-sandbox', '--remote-debugging-pipe', '--enable-unsafe-extension-debugging'];
  for (const version of ['old', 'new']) {
    const browser = launchWith(profile, [`--user-data-dir=${profile}`, ...flags, 'about:blank']);
    const files = { 'worker.js': `globalThis.version = '${version}';` };
    const helper = await loadHelper(browser, profile, () => {}, { manifest: {}, files });
    await expect.poll(() => helper.evaluate('globalThis.version')).toBe(version);
    await browser.close();
  }
});
