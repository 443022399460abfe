/*
 * Runs one save in a real folder that holds the partial file of an earlier export, and looks at
 * what is left on the disk.
 */
import { existsSync, readdirSync, readFileSync, utimesSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { folderWith } from '../../../tests/harness/folder.ts';
import { createEngineSave } from './engine-saves.ts';

it('takes away what an engine that was killed has left of its exports', async () => {
  const half = '.Song.wav.1.a.partial';
  const folder = folderWith({ [half]: 'half a song' });
  // Dated back, the partial file can't be taken for one that is being written just now.
  const anHourAgo = new Date(Date.now() - 3_600_000);
  utimesSync(join(folder, half), anHourAgo, anHourAgo);
  const saved: string[] = [];
  const save = createEngineSave((path) => saved.push(path));
  const path = join(folder, 'Song.wav');
  await save(path, Buffer.from('whole'));
  expect(existsSync(join(folder, half))).toBe(false);
  // The full listing also shows that the save left no temporary file of its own.
  expect([readdirSync(folder), readFileSync(path, 'utf8'), saved]).toEqual([['Song.wav'], 'whole', [path]]);
});
