/*
 * Tries Materials on real files in a folder of its own. A first find gives undefined and sets the
 * work going, next waits for it, and a later find gives what came of it.
 */
import { readdirSync, renameSync } from 'node:fs';
import { join } from 'node:path';
import type { Tables } from '@lumivane/core/music';
import { expect, it } from 'vitest';
import { folderWith } from '../../../../tests/harness/folder.ts';
import { encodeWav } from '../signal/index.ts';
import { Materials } from './materials.ts';

const sound = encodeWav(new Float32Array(200).fill(0.5), { sampleRate: 48_000 });

function start() {
  const folder = folderWith({ 'voice.wav': sound });
  const song = { folder, tables: {} as Tables };
  const materials = new Materials(join(folder, 'cache'), () => undefined);
  // With ownRate no sample rate is looked up in the tables, which are empty here.
  const find = (path: string, more: object = {}) => materials.find(song, { path, ownRate: true, ...more });
  return { folder, materials, find };
}

it('finds a recording again whose disk went away while it was being decoded', async () => {
  const { folder, materials, find } = start();
  const file = join(folder, 'voice.wav');
  expect(find('voice.wav')).toBeUndefined();
  renameSync(file, `${file}.away`);
  await materials.next();
  expect(find('voice.wav')).toBe('missing');
  // Size and time of change are as before, and so is the key: a 'missing' remembered under it
  // would stay.
  renameSync(`${file}.away`, file);
  expect(find('voice.wav')).toBeUndefined();
  await materials.next();
  expect(find('voice.wav')).toMatchObject({ frames: 100 });
  materials.stop();
});

it('takes a name that is too long for this disk for one that is missing', () => {
  // Three bytes for each sign in UTF-8 make 304 with the ending, where many file systems allow
  // 255.
  expect(start().find(`${'声'.repeat(100)}.wav`)).toBe('missing');
});

it('keeps only the latest versions also of a voice that is retuned faster than that can be made', async () => {
  const { folder, materials, find } = start();
  const retune = (cents: number) =>
    find('voice.wav', { clip: 'take', tuning: [{ startSeconds: 0, endSeconds: 0.001, cents }] });
  for (let cents = 1; cents <= 14; cents++) retune(cents);
  while (materials.busy) await materials.next();
  // Versions still being made are not removed, so it takes one more request after the wait to
  // clear them.
  retune(15);
  while (materials.busy) await materials.next();
  const kept = () => readdirSync(join(folder, 'cache', 'sound')).filter((name) => name.endsWith('.f32')).length;
  await expect.poll(kept, { timeout: 3000 }).toBe(1 + 8);
  materials.stop();
});
