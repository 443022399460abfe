/*
 * Fills a cache folder with files and folders of different ages, tidies it and looks at what is
 * left.
 */
import { existsSync, mkdirSync, utimesSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { folderWith } from '../../../../tests/harness/folder.ts';
import { readDescription, writeDescription } from './material.ts';
import { tidy } from './tidy.ts';

const DAY_MS = 24 * 3_600_000;

it('makes room in the cache: of sound that no song needs any more, and of exports that were killed', async () => {
  // The order matters: the first five are made 40 days old further down, the other two stay new.
  const files = ['old.json', 'old-2.f32', 'used.json', 'used-1.f32', 'cut.part', 'now.part', 'new-2.f32'];
  const folder = folderWith(Object.fromEntries(files.map((name) => [`sound/${name}`, ''])));
  const place = (name: string) => join(folder, 'sound', name);
  for (const name of ['render-a', 'render-b']) mkdirSync(join(folder, name));
  const used = { file: place('used-1.f32'), channels: 1, frames: 0, sampleRate: 48_000 } as const;
  await writeDescription(place('used'), used);
  const age = (path: string, days: number) => {
    const time = new Date(Date.now() - days * DAY_MS);
    utimesSync(path, time, time);
  };
  for (const name of files.slice(0, 5)) age(place(name), 40);
  age(join(folder, 'render-a'), 2);
  // This reading has to renew the time of the description, which would otherwise be 40 days old
  // and go after 30.
  expect(await readDescription(place('used'))).toEqual(used);

  await tidy(folder);
  const kept = files.filter((name) => existsSync(place(name)));
  // `used-1.f32` is still 40 days old, but the time of its description decides. `new-2.f32` has no
  // description, and without one nothing asks for its removal.
  expect(kept).toEqual(['used.json', 'used-1.f32', 'now.part', 'new-2.f32']);
  expect(['render-a', 'render-b'].map((name) => existsSync(join(folder, name)))).toEqual([false, true]);
});
