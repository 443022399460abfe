/*
 * Checks which servers a song's path may lead to under Windows rules, and that a server the user
 * chose is still known after a restart. The system is passed as 'win32', so the test runs alike
 * everywhere; a refused path ends in a question mark.
 */
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { choose, placeNamed, rememberServers } from './confine.ts';

it('looks on another computer only where the song lies there, or the user has chosen a file', async () => {
  const isLookedFor = (folder: string, path: string) => !placeNamed(folder, path, 'win32').endsWith('?');
  const cases: [string, string, boolean][] = [
    ['C:\\song', 'a.wav', true],
    ['C:\\song', 'D:\\loops\\a.wav', true],
    ['C:\\song', '//evil.example/share/a.wav', false],
    ['C:\\song', '\\\\?\\UNC\\evil.example\\share\\a.wav', false],
    ['\\\\?\\C:\\song', '\\\\?\\C:\\a.wav', true],
    ['\\\\NAS\\music', '//nas/loops/a.wav', true],
  ];
  for (const [folder, path, isFound] of cases) expect([path, isLookedFor(folder, path)]).toEqual([path, isFound]);
  const folder = join(mkdtempSync(join(tmpdir(), 'engine-')), 'cache');
  rememberServers(folder);
  choose('\\\\studio\\sounds\\b.wav');
  expect(isLookedFor('C:\\song', '//Studio/sounds/a.wav')).toBe(true);

  // The fresh module starts with no chosen servers, so `studio` can only come from the file that
  // `choose` wrote.
  vi.resetModules();
  const later = await import('./confine.ts');
  later.rememberServers(folder);
  const isFound = (path: string) => !later.placeNamed('C:\\song', path, 'win32').endsWith('?');
  expect(['//studio/sounds/a.wav', '//evil.example/a.wav'].map(isFound)).toEqual([true, false]);
});
