import { expect, it } from 'vitest';
import { choose, placeNamed } from './index.ts';

it('looks on another computer only where the song lies there, or the user has chosen a file', () => {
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
  choose('\\\\studio\\sounds\\b.wav');
  expect(isLookedFor('C:\\song', '//Studio/sounds/a.wav')).toBe(true);
});
