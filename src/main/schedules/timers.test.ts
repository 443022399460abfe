/*
 * Checks two promises of the chat timers against real files: a failed first read is made up for
 * later, and equal chat keys in two libraries stay apart.
 */
import { rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { AppWindow } from '@lumivane/runtime';
import { expect, it } from 'vitest';
import { folderWith } from '../../../tests/harness/folder.ts';
import { createChatTimers } from './timers.ts';

it('hands a page the timers whose file could not be read at the start', () => {
  const path = join(folderWith({ other: '' }), 'timers.json');
  // A link to itself exists but can't be read, so the load at creation fails.
  symlinkSync(path, path);
  const timers = createChatTimers(path);
  rmSync(path);
  const stored = { '.vibe::a': { library: '/mine' }, '.vibe::b': { library: '/other' } };
  writeFileSync(path, JSON.stringify(stored));
  expect(timers.claim({ id: 1 } as AppWindow, '/mine')).toEqual({ '.vibe::a': stored['.vibe::a'] });
});

it('keeps the timer of a chat while its namesake in a copy of the library has one of its own', async () => {
  const timers = createChatTimers(join(folderWith({}), 'timers.json'));
  const wake = (prompt: string) => ({ wake: { at: 1, prompt, reason: '' } });
  const claimed = (library: string) => Object.entries(timers.claim({ id: 1 } as AppWindow, library));
  for (const library of ['/one', '/copy']) await timers.set(1, library, '.vibe::a', wake(library));
  expect(['/one', '/copy'].map(claimed)).toMatchObject([[['.vibe::a', wake('/one')]], [['.vibe::a', wake('/copy')]]]);
  // The first round deletes the copy's timer. The second finds none of its own, and must not fall
  // back on the one that `/one` holds under the plain key.
  for (let time = 0; time < 2; time++) await timers.set(1, '/copy', '.vibe::a', null);
  expect(['/one', '/copy'].map((library) => claimed(library).length)).toEqual([1, 0]);
});
