/*
 * Checks what `readForChange` returns and which files it leaves behind, for missing, sound and
 * damaged files and for one that can't be opened.
 */
import { readdirSync, rmSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { isRecord } from '@lumivane/core/formats';
import { expect, it } from 'vitest';
import { folderWith } from '../../../tests/harness/folder.ts';
import { readForChange } from './index.ts';

/**
 * `{}` has no list, so `slice` throws here, which must count as finding nothing.
 */
const listIn = (stored: unknown) => (isRecord(stored) ? (stored.list as string[]).slice() : undefined);

it.each([
  [undefined, undefined, []],
  ['\uFEFF{"list":["a"]}', ['a'], ['x.json']],
  ['{"list":["a"', undefined, ['x.json', 'x.json.broken']],
  ['{}', undefined, ['x.json', 'x.json.broken']],
  ['[]', undefined, ['x.json', 'x.json.broken']],
])('finds in %s what may be changed, and keeps a damaged file aside', (text, found, names) => {
  const folder = folderWith(text === undefined ? { y: '' } : { 'x.json': text });
  rmSync(join(folder, 'y'), { force: true });
  expect(readForChange(join(folder, 'x.json'), listIn)).toEqual(found);
  expect(readdirSync(folder).sort()).toEqual(names);
});

it('takes a file that can’t be read just now for no empty one', () => {
  const file = join(folderWith({ y: '' }), 'x.json');
  // A link to itself fails with ELOOP, not ENOENT, so the error has to come through instead of
  // passing for a missing file.
  symlinkSync(file, file);
  expect(() => readForChange(file, listIn)).toThrow('ELOOP');
});
