/*
 * Checks the 64-bit sizes in the head of a float WAV file, without adding any sound.
 */
import { expect, it } from 'vitest';
import { wavOf } from './wav.ts';

it('writes WAV files of more than 4 GB with sizes that fit', () => {
  const frames = 2 ** 29 + 1;
  const { file } = wavOf(frames, { sampleRate: 48_000 }, { bitDepth: '32f' });
  const head = Buffer.from(file.buffer, 0, 102);
  expect(head.toString('latin1', 0, 4)).toBe('RF64');
  // The ds64 chunk starts at byte 12 and its sizes 8 bytes later; a stereo float frame takes 8.
  expect([head.readBigUInt64LE(20), head.readBigUInt64LE(28)]).toEqual([BigInt(file.length - 8), BigInt(frames * 8)]);
});
