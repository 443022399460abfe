import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { findBrowser } from './find.ts';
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

it.runIf(process.platform === 'linux')(
  'gives a browser a locale that knows all names where the user has none',
  async () => {
    const folder = mkdtempSync(join(tmpdir(), 'browser-'));
    onTestFinished(() => {
      vi.unstubAllEnvs();
      rmSync(folder, { recursive: true });
    });
    const wrapper = join(folder, 'wrapper');
    writeFileSync(wrapper, '#!/bin/sh\nlocale charmap >&2\n', { mode: 0o755 });
    vi.stubEnv('KQ_CHROMIUM', wrapper);
    vi.stubEnv('LC_ALL', undefined);
    for (const language of [undefined, 'C', 'xx_XX.UTF-8', 'C.UTF-8']) {
      vi.stubEnv('LANG', language);
      expect((await launchWith(join(folder, 'profile'), []).ended).said, language).toBe('UTF-8');
    }
  },
);

it.skipIf(existsSync('/Applications'))('finds a browser also where a user without rights has installed it', () => {
  const home = mkdtempSync(join(tmpdir(), 'home-'));
  onTestFinished(() => rmSync(home, { recursive: true }));
  const place = (name: string) => join(home, 'Applications', `${name}.app`, 'Contents', 'MacOS', name);
  for (const name of ['Google Chrome', 'Chromium']) {
    mkdirSync(dirname(place(name)), { recursive: true });
    writeFileSync(place(name), '');
    expect(findBrowser('darwin', { HOME: home })).toBe(place(name));
  }
});

it.skipIf(process.platform === 'win32')('gives the browser its settings anew when they are damaged', async () => {
  const profile = mkdtempSync(join(tmpdir(), 'browser-'));
  onTestFinished(() => rmSync(profile, { recursive: true }));
  const file = join(profile, 'Default', 'Preferences');
  mkdirSync(dirname(file));
  writeFileSync(file, '{"translate":');
  await launchWith(profile, [], {}, '/bin/sh').ended;
  expect(JSON.parse(readFileSync(file, 'utf8'))).toMatchObject({ translate: { enabled: false } });
});
