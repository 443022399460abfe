/*
 * Plays successive starts of the application by creating new records on one file, and checks that
 * entries left by one run are offered to later ones until they are told.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setFolder } from '@lumivane/runtime';
import { expect, it, vi } from 'vitest';
import { folderWith } from '../../../tests/harness/folder.ts';
import { createWorkRecord } from './index.ts';

it('tells once what the last run left, and keeps it until then', async () => {
  const data = folderWith();
  setFolder('userData', data);
  const stored = () => JSON.parse(readFileSync(join(data, 'work.json'), 'utf8'));
  const start = () => createWorkRecord<string>('work.json');
  const first = start();
  first.set('commands', ['server', 'build']);
  first.set('commands', ['server']);
  await vi.waitFor(() => expect(stored()).toEqual(['server']));
  // A run's own work is not cut off: `set` had read the file before it was first saved, when there
  // was none.
  expect(first.cutOff(() => true)).toEqual([]);

  const second = start();
  second.set('workflows', ['review']);
  await vi.waitFor(() => expect(stored()).toEqual(['server', 'review']));
  expect(second.cutOff(() => true)).toEqual(['server']);
  second.told((name) => name === 'server');
  await vi.waitFor(() => expect(stored()).toEqual(['review']));
  expect(start().cutOff(() => true)).toEqual(['review']);

  // A file that is no valid JSON counts as empty instead of stopping the start.
  writeFileSync(join(data, 'work.json'), '{"torn');
  expect(start().cutOff(() => true)).toEqual([]);
});
