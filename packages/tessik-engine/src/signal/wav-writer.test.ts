/*
 * Checks that a WavWriter takes a gap far beyond 32-bit sizes and still puts the sound after it in
 * the right place.
 */
import { open } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { folderWith } from '../../../../tests/harness/folder.ts';
import { WavWriter } from './wav-writer.ts';

it('goes on after a weekend for which the computer slept', async () => {
  const path = join(folderWith({}), 'take.wav');
  const writer = new WavWriter(path, 1, 48_000);
  const weekend = 60 * 3600 * 48_000;
  writer.write(Float32Array.of(0.5));
  writer.skip(weekend);
  writer.write(Float32Array.of(0.25));
  writer.close();
  expect([writer.problem, writer.frames]).toEqual([undefined, weekend + 2]);
  await using file = await open(path);
  const { size } = await file.stat();
  // A float head takes 58 bytes and a mono frame 4. The file's size is measured because the counts
  // in the head stop at 0xffffffff.
  expect((size - 58) / 4).toBe(weekend + 2);
  const { buffer } = await file.read(Buffer.alloc(4), 0, 4, size - 4);
  expect(buffer.readFloatLE()).toBe(0.25);
});
