/*
 * Builds a home folder with Chrome and Edge profiles for three platforms and checks which are
 * offered, under what labels, and what reading one returns. The platform is an argument, so the
 * cases don't depend on the system that runs them.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { findSources, readSource } from './sources.ts';

it.each([
  ['linux', '.config/google-chrome', '.config/microsoft-edge', []],
  ['win32', 'AppData/Local/Google/Chrome/User Data', 'AppData/Local/Microsoft/Edge/User Data', []],
  ['darwin', 'Library/Application Support/Google/Chrome', 'Library/Application Support/Microsoft Edge', ['Safari']],
])('finds the profiles that have bookmarks on %s', async (platform, chrome, edge, more) => {
  const home = mkdtempSync(join(tmpdir(), 'bookmarks-'));
  onTestFinished(() => rmSync(home, { recursive: true }));
  // `Profile 2` counts with nothing but an empty account file. `Profile 3` has no bookmarks, and
  // `Guest Profile` is not among the accepted names.
  const files = {
    [`${chrome}/Local State`]: '{"profile":{"info_cache":{"Default":{"name":"Me"}}}}',
    [`${chrome}/Default/AccountBookmarks`]: 'account',
    [`${chrome}/Default/Bookmarks`]: 'local',
    [`${chrome}/Profile 2/AccountBookmarks`]: '',
    [`${chrome}/Profile 3/History`]: '',
    [`${chrome}/Guest Profile/Bookmarks`]: '',
    [`${edge}/Default/Bookmarks`]: '',
  };
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(join(home, path)), { recursive: true });
    writeFileSync(join(home, path), text);
  }
  // With an empty `env` every lookup falls back to folders below `home`.
  const computer = { platform, home, env: {} };
  expect((await findSources(computer)).map(({ label }) => label)).toEqual([
    'Chrome · Me',
    'Chrome · Profile 2',
    'Edge',
    ...more,
  ]);
  expect(await readSource(computer, 'Chrome:Default')).toEqual({ kind: 'chrome', texts: ['local', 'account'] });
  // An id that was not offered cannot be read either, though its file exists.
  await expect(readSource(computer, 'Chrome:Guest Profile')).rejects.toThrow('没找到这个浏览器');
});
