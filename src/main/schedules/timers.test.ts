import { rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { AppWindow } from '@lumivane/runtime';
import { expect, it } from 'vitest';
import { folderWith } from '../../../tests/harness/folder.ts';
import { createChatTimers } from './timers.ts';

it('hands a page the timers whose file could not be read at the start', () => {
  const path = join(folderWith({ other: '' }), 'timers.json');
  symlinkSync(path, path);
  const timers = createChatTimers(path);
  rmSync(path);
  const stored = { '.vibe::a': { library: '/mine' }, '.vibe::b': { library: '/other' } };
  writeFileSync(path, JSON.stringify(stored));
  expect(timers.claim({ id: 1 } as AppWindow, '/mine')).toEqual({ '.vibe::a': stored['.vibe::a'] });
});
