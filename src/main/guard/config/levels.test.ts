/*
 * Runs the level memory on real data folders. It lives in module variables, so resetting the
 * modules and importing them anew stands for a restart, after which only what reached the disk is
 * known.
 */
import { readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, it, vi } from 'vitest';
import { folderWith } from '../../../../tests/harness/folder.ts';

const FILE = 'chat-levels.json';
beforeEach(() => vi.resetModules());

/** The module as after a start on this data folder. */
async function start(data: string) {
  // After a reset the runtime is a new instance too; the folder must be set on the one that
  // `levels.ts` then imports.
  const runtime = await import('@lumivane/runtime');
  runtime.setFolder('userData', data);
  return import('./levels.ts');
}

it('believes the files of chats that worked here before, until they are given a level', async () => {
  const data = folderWith({
    'logs/agent.log': '2026-01-01T00:00:00.000Z .vibe::logged run-metrics 1\n',
    'checkpoints/.vibe_saved/a.json': '{}',
  });
  const first = await start(data);
  // The log's second word makes `logged` an earlier chat, the checkpoint folder `saved`; `foreign`
  // has neither.
  const own = () => ['logged', 'saved', 'foreign'].map((id) => first.isOwnLevel(`.vibe::${id}`, 'bypass'));
  expect([own(), first.isOwnLevel('.vibe::foreign', 'edits')]).toEqual([[true, true, false], true]);
  // `manual` is not stored, but it takes the chat out of `earlier`, so `bypass` in its file stops
  // counting.
  first.rememberLevel('.vibe::logged', 'manual');
  first.rememberLevel('.vibe::foreign', 'auto');
  expect([own(), first.isOwnLevel('.vibe::foreign', 'auto')]).toEqual([[false, true, false], true]);

  vi.resetModules();
  const second = await start(data);
  expect(second.isOwnLevel('.vibe::foreign', 'auto')).toBe(true);
  expect(second.isOwnLevel('.vibe::logged', 'bypass')).toBe(false);
});

it('takes a damaged memory for none, and keeps it aside', async () => {
  const data = folderWith({ [FILE]: '{"levels":', 'checkpoints/.vibe_saved/a.json': '{}' });
  const { isOwnLevel, rememberLevel } = await start(data);
  // Only a missing file makes checkpoints count, not a damaged one.
  expect(isOwnLevel('.vibe::saved', 'bypass')).toBe(false);
  rememberLevel('.vibe::saved', 'bypass');
  expect(JSON.parse(readFileSync(join(data, FILE), 'utf8')).levels).toEqual({ '.vibe::saved': 'bypass' });
  // The new file and the one set aside, whose name starts alike.
  expect(readdirSync(data).filter((name) => name.startsWith(FILE))).toHaveLength(2);
});

it('replaces nothing that it could not read', async () => {
  const data = folderWith({ 'checkpoints/.vibe_saved/a.json': '{}' });
  const file = join(data, FILE);
  // A link to itself fails with another code than ENOENT, so the file counts as unread, not as
  // absent.
  symlinkSync(file, file);
  const { isOwnLevel, rememberLevel } = await start(data);
  rememberLevel('.vibe::new', 'bypass');
  rmSync(file);
  writeFileSync(file, '{"levels":{".vibe::old":"auto"},"earlier":[]}');
  // The file is readable again, but this start still only remembers in memory and leaves
  // `.vibe::old` in place.
  rememberLevel('.vibe::newer', 'auto');
  expect(isOwnLevel('.vibe::new', 'bypass')).toBe(true);
  vi.resetModules();
  expect((await start(data)).isOwnLevel('.vibe::old', 'auto')).toBe(true);
});
