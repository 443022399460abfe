/*
 * Tests the Windows mapping on whatever system runs it, there and back.
 */
import { expect, it } from 'vitest';
import { createDiskNames } from './names.ts';

const { toDiskName, fromDiskName, toDiskPath, fromDiskPath } = createDiskNames(true);

// `COM1.tar.gz` is still a device name despite its endings, so its first letter is stored.
it.each([
  ['Ch. 3: Limits?', 'Ch. 3\uf03a Limits\uf03f'],
  ['end. ', 'end\uf02e\uf020'],
  ['NUL', '\uf04eUL'],
  ['com1.txt', '\uf063om1.txt'],
  ['lpt²', '\uf06cpt²'],
  ['COM1.tar.gz', '\uf043OM1.tar.gz'],
  ['con.', 'con\uf02e'],
  ['console', 'console'],
  ['a\u0001b', 'a\uf001b'],
  ['..', '..'],
])('stores %j on Windows as %j', (name, onDisk) => {
  expect(toDiskName(name)).toBe(onDisk);
  expect(fromDiskName(onDisk)).toBe(name);
});

it('maps paths by segment', () => {
  expect(toDiskPath('set/sources/a?.pdf')).toBe('set/sources/a\uf03f.pdf');
  // Backslashes separate too on the way back.
  expect(fromDiskPath('set\\sources\\a\uf03f.pdf')).toBe('set/sources/a?.pdf');
});
