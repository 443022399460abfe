/*
 * Writes small voice folders and checks what `readBankFolder` makes of them: names in several
 * encodings first, then settings that point outside, repeat themselves or hold no numbers.
 */
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { folderWith } from '../../../../../tests/harness/folder.ts';
import { readBankFolder } from './folder.ts';

const bytes = (...parts: (string | number[])[]) =>
  Buffer.concat(parts.map((part) => (typeof part === 'string' ? Buffer.from(part) : Buffer.from(part))));

it.each([
  { encoding: 'UTF-8', line: bytes('か.wav=か,10,20,-30,5,2\r\n'), name: 'か' },
  { encoding: 'Shift-JIS', line: bytes([0x82, 0xa9], '.wav=', [0x82, 0xa9], ',10,20,-30,5,2\r\n'), name: 'か' },
  { encoding: 'GB18030', line: bytes([0xb5, 0xc4], '.wav=', [0xb5, 0xc4], ',10,20,-30,5,2\r\n'), name: '的' },
])('reads names in $encoding', async ({ line, name }) => {
  // The settings name a `.wav` but only an `.ogg` lies there, so the sound has to be found by its
  // name without the ending.
  const folder = folderWith({ 'oto.ini': line, [`${name}.ogg`]: '' });
  const bank = await readBankFolder(folder);
  expect([...bank!.entries.values()]).toEqual([
    { alias: name, file: join(folder, `${name}.ogg`), offset: 10, fixed: 20, cutoff: -30, preutterance: 5, overlap: 2 },
  ]);
});

it('takes from its settings only what lies there, and only numbers', async () => {
  // `A.WAV` finds `a.wav` whatever the case, and its empty alias becomes the file's name, `a`.
  // `NaN`, `1e999` and `x` are not finite and count as 0, -4 is raised to 0, and the missing
  // overlap is 0 too. The next line's `a` comes too late, as the first entry of a name stays.
  const folder = folderWith({
    'outside.wav': '',
    'voice/oto.ini': [
      '../outside.wav=out,1,2,3,4,5',
      '/etc/hosts=hosts,1,2,3,4,5',
      'high/ka.wav=ka,1,2,3,4,5',
      'oto.ini=text,1,2,3,4,5',
      'A.WAV=,NaN,1e999,x,-4',
      'a.wav=a,7,7,7,7,7',
      '=nobody',
      'nonsense',
    ].join('\n'),
    'voice/a.wav': '',
    'voice/high/oto.ini': 'ka.wav=ka_C4,3,0,0,0,0',
    'voice/high/ka.wav': '',
    'voice/character.txt': 'name=Ann\nauthor = Ben\nimage=../outside.wav',
    'voice/readme.txt': 'Sing freely.',
    'voice/prefix.map': 'C4\t\t_C4\nH9\tx\ty\n',
  });
  const bank = await readBankFolder(join(folder, 'voice'));
  expect(bank).toMatchObject({ name: 'Ann', author: 'Ben', terms: 'Sing freely.' });
  expect(bank!.picture).toBeUndefined();
  // `H9` is no note name, so its row is dropped.
  expect([...bank!.affixes]).toEqual([[60, { prefix: '', suffix: '_C4' }]]);
  // `ka` is missing because a line reaches only files beside its own `oto.ini`.
  expect([...bank!.entries.values()]).toMatchObject([
    { alias: 'a', offset: 0, fixed: 0, cutoff: 0, preutterance: 0, overlap: 0 },
    { alias: 'ka_C4', offset: 3, file: join(folder, 'voice', 'high', 'ka.wav') },
  ]);
});
