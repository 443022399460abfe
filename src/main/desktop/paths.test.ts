/*
 * Checks where the desktop tool's folders may lie: the socket folder is chosen by the length of
 * its path, and names that were prepared in a shared folder are refused or replaced. One test also
 * pins that Linux never counts as ready. The file tests share one fresh temporary folder and need
 * POSIX modes and links.
 */
import { chmodSync, lstatSync, mkdirSync, mkdtempSync, statSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { desktopReady } from './index.ts';
import { hostTmpFor, privateDir, tmpFallback } from './paths.ts';

const folder = mkdtempSync(join(tmpdir(), 'paths-'));
const modeOf = (path: string) => (statSync(path).mode & 0o777).toString(8);

it.each([
  [501, false],
  [12_345_678, true],
  [1_234_567_890, true],
])('finds room for the socket of user %i', (uid, falls) => {
  // With `/jx-ad/` this makes 56 characters, and the socket's name adds 41. User 501 then reaches
  // exactly 100, which still fits; eight digits make 105 and fall back.
  const usual = `/var/folders/${'x'.repeat(36)}`;
  expect(usual).toHaveLength(49);
  expect(hostTmpFor(usual, uid, (user) => `/tmp/jx-ad-${user}/`)).toBe(
    falls ? `/tmp/jx-ad-${uid}/` : `${usual}/jx-ad/`,
  );
  expect(hostTmpFor('/tmp/', uid)).toBe('/tmp/jx-ad/');
});

it('is never there on Linux, whatever is installed', () => {
  vi.stubEnv('KQ_AGENT_DESKTOP_BIN', process.execPath);
  vi.stubEnv('KQ_DESKTOP_PLATFORM', 'linux');
  expect(desktopReady()).toBe(false);
  vi.unstubAllEnvs();
});

it('never works in a folder that somebody else has prepared', () => {
  const open = join(folder, 'open');
  mkdirSync(open);
  chmodSync(open, 0o777);
  symlinkSync(open, join(folder, 'jx-ad-7'));
  const made = tmpFallback(folder, '7');
  expect(made).toMatch(/jx-ad-7-\w{6}\/$/);
  expect([modeOf(made), modeOf(open)]).toEqual(['700', '777']);
  // The call makes this folder itself, but the given owner doesn't match it, as if another user
  // had been first.
  expect(tmpFallback(folder, '8', 12_345)).toMatch(/jx-ad-8-\w{6}\/$/);

  for (const link of ['jx-ad-7', 'jx-ad-7/'])
    expect(() => privateDir(`${folder}/${link}`)).toThrow('is not a private directory of this user');
  expect(modeOf(open)).toBe('777');

  const own = join(folder, 'jx-ad-9');
  mkdirSync(own, { mode: 0o755 });
  expect(tmpFallback(folder, '9')).toBe(`${own}/`);
  expect([modeOf(own), modeOf(privateDir(join(folder, 'a/b')))]).toEqual(['700', '700']);
  expect(lstatSync(own).isDirectory()).toBe(true);
});
