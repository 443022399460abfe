import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { reserveName } from './downloads.ts';

it('never takes the name of another file, also when several arrive at once', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'downloads-'));
  writeFileSync(join(folder, 'a.b.pdf'), 'old');
  const paths = await Promise.all([1, 2].map(() => reserveName(folder, 'a.b.pdf')));
  expect(new Set(paths).size).toBe(2);
  expect(readdirSync(folder).sort()).toEqual(['a.b (1).pdf', 'a.b (2).pdf', 'a.b.pdf']);
  rmSync(folder, { recursive: true });
});
