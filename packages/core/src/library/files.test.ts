/*
 * Checks the path helpers on edge cases, then takes one MemoryFS through writes, listings, refused
 * changes and a rename, where each step relies on the files that earlier ones left.
 */
import { expect, test } from 'vitest';
import { baseName, extOf, joinPath, MemoryFS, sourceKindOf } from './index.ts';

test('paths', () => {
  expect([joinPath('a/', '', '/b'), joinPath('', ''), baseName('a/b.txt'), baseName('c')]).toEqual([
    'a/b',
    '',
    'b.txt',
    'c',
  ]);
  // Only a dot in the last segment with something before it counts: 'x.y/a' and '.md' both give
  // ''.
  expect(['.md', 'a.tar.GZ', 'a', 'x.y/a', 'a.'].map(extOf)).toEqual(['', 'gz', '', '', '']);
  const names = [
    'A.MD',
    'b.markdown',
    'c.htm',
    'd.doc',
    'e.csv',
    'f.ppt',
    'g.srt',
    'h.weblink',
    'i.png',
    'j.json',
    '.md',
  ];
  expect(names.map(sourceKindOf)).toEqual([
    'md',
    'md',
    'html',
    'docx',
    'sheet',
    'slides',
    'subtitle',
    'web',
    undefined,
    undefined,
    undefined,
  ]);
});

test('a library in memory', async () => {
  const fs = new MemoryFS();
  const bytes = new Uint8Array([1]);
  await fs.writeText('a/b.txt', 'text');
  await fs.writeBinary('a/b/c.bin', bytes);
  await fs.mkdir('d/e');
  expect(await fs.list('')).toEqual([
    { name: 'a', dir: true },
    { name: 'd', dir: true },
  ]);
  expect(await fs.list('a')).toEqual([
    { name: 'b.txt', dir: false },
    { name: 'b', dir: true },
  ]);
  expect([await fs.readBinary('a/b.txt'), await fs.readText('a/b/c.bin'), await fs.list('none')]).toEqual([
    null,
    null,
    [],
  ]);

  // The third argument is what the file must hold for the write to happen. It holds 'text', so
  // neither 'other' nor null matches.
  expect(await fs.writeText('a/b.txt', 'new', 'other')).toBe(false);
  expect(await fs.writeText('a/b.txt', 'new', null)).toBe(false);
  // A folder that still has files in it stays, as the next read shows.
  await fs.remove('a');
  expect(await fs.readText('a/b.txt')).toBe('text');
  await fs.rename('a', 'x/y');
  expect([await fs.readText('x/y/b.txt'), await fs.readBinary('x/y/b/c.bin'), await fs.list('a')]).toEqual([
    'text',
    bytes,
    [],
  ]);
});
