/*
 * Runs `reserveName` against real temporary folders, once with two calls racing for a taken name
 * and then with names longer than a disk allows.
 */
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { reserveName } from './downloads.ts';

it('never takes the name of another file, also when several arrive at once', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'downloads-'));
  writeFileSync(join(folder, 'a.b.pdf'), 'old');
  // Both calls find `a.b.pdf` taken and go on to `a.b (1).pdf`; the one that loses there moves on
  // to `(2)`.
  const paths = await Promise.all([1, 2].map(() => reserveName(folder, 'a.b.pdf')));
  expect(new Set(paths).size).toBe(2);
  expect(readdirSync(folder).sort()).toEqual(['a.b (1).pdf', 'a.b (2).pdf', 'a.b.pdf']);
  rmSync(folder, { recursive: true });
});

it.each([
  ['.pdf', 84],
  ['.pdf', 120],
  ['。第 1.5 节', 100],
])('keeps a long name with %s short enough for the disk', async (ending, length) => {
  const folder = mkdtempSync(join(tmpdir(), 'downloads-'));
  // `长` takes three bytes, so 84 of them with `1. ` and `.pdf` make 259, four over the limit of
  // 255.
  for (let n = 0; n < 3; n++) await reserveName(folder, `1. ${'长'.repeat(length)}${ending}`);
  const names = readdirSync(folder);
  expect(names).toHaveLength(3);
  if (ending === '.pdf') expect(names.every((name) => /^1\. 长{75,}.*\.pdf$/.test(name))).toBe(true);
  rmSync(folder, { recursive: true });
});
