import { readdirSync, readFileSync } from 'node:fs';
import { link } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { folderWith } from '../../../../tests/harness/folder.ts';
import { findRolloutAny } from './codex-rollouts.ts';
import { AlreadyExists, createNewFile, createRowsFile, holds } from './new-file.ts';
import { PIECE_BYTES, readJsonl } from './rows.ts';

vi.mock('node:fs/promises', async (original) => {
  const real = await original<typeof import('node:fs/promises')>();
  return { ...real, link: vi.fn(real.link) };
});

it.each([true, false])('never replaces a file (hard links: %s)', async (hasLinks) => {
  if (!hasLinks) vi.mocked(link).mockRejectedValue({ code: 'EPERM' });
  const folder = join(folderWith({}), 'a');
  const file = join(folder, 'b.jsonl');
  await createNewFile(file, '潮');
  await expect(createNewFile(file, 'other')).rejects.toBeInstanceOf(AlreadyExists);
  expect([readdirSync(folder), readFileSync(file, 'utf8')]).toEqual([['b.jsonl'], '潮']);
});

it('writes and reads rows of any length', async () => {
  const file = join(folderWith({}), 'a.jsonl');
  const texts = ['潮', '潮'.repeat(PIECE_BYTES), ...Array.from({ length: 99 }, (_, at) => `${at}潮`.repeat(3000)), ''];
  const rows = texts.map((text) => ({ text }));
  const written = await createRowsFile(file, rows);
  expect(readFileSync(file, 'utf8')).toBe(rows.map((row) => `${JSON.stringify(row)}\n`).join(''));
  expect((await readJsonl(file)).map(({ j }) => j)).toEqual(rows);
  expect([await holds(file, written), await holds(file, { ...written, checksum: 0 })]).toEqual([true, false]);
});

it('finds a rollout by its whole thread id', () => {
  const home = folderWith({
    'sessions/2026/11/20/rollout-t-thread-01.jsonl': '',
    'sessions/2026/12/01/rollout-t-thread-01.jsonl.zst': '',
    'sessions/2026/12/01/rollout-t-thread-02.jsonl.zst': '',
    'archived_sessions/rollout-t-thread-03.jsonl': '',
    'archived_sessions/rollout-t-thread-03.jsonl.zst': '',
  });
  const ids = ['thread-01', 'thread-02', 'thread-03', 'rollout-', '../x'];
  expect(ids.map((id) => findRolloutAny(home, id)?.zst)).toEqual([false, true, true, undefined, undefined]);
});
