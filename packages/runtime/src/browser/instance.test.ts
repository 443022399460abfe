import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { launchWith } from './instance.ts';

it.skipIf(process.platform === 'win32')(
  'ends the browser behind a wrapper',
  async () => {
    const folder = mkdtempSync(join(tmpdir(), 'browser-'));
    onTestFinished(() => {
      vi.unstubAllEnvs();
      rmSync(folder, { recursive: true });
    });
    const wrapper = join(folder, 'wrapper');
    const up = String.raw`{"method":"up"}\000`;
    writeFileSync(wrapper, `#!/bin/sh\nsleep 60 &\nprintf '${up}' >&4\nwait\n`, { mode: 0o755 });
    vi.stubEnv('KQ_CHROMIUM', wrapper);
    const browser = launchWith(join(folder, 'profile'), []);
    await new Promise((resolve) => browser.on(resolve));
    const answer = expect(browser.send('Browser.getVersion')).rejects.toThrow('the browser has ended');
    await browser.kill();
    await answer;
  },
  10_000,
);
