/*
 * Checks the reading of sound files against small ones built byte by byte. Helpers join chunks
 * into a WAV file, a test writes it into a folder, and what the decoder gives is compared with
 * samples known beforehand. A chunk may claim another size than its body has, which makes
 * unfinished and very long files easy to build.
 */
import { open, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { folderWith } from '../../../../tests/harness/folder.ts';
import { decodeWhole, readWavPlan } from './sound-file.ts';

const chunk = (name: string, body: Buffer, size = body.length) => {
  const head = Buffer.alloc(8);
  head.write(name, 'latin1');
  head.writeUInt32LE(size, 4);
  return Buffer.concat([head, body]);
};

/**
 * `frameBytes` is given where the bits don't fill whole bytes: one channel of 20 bits would get
 * 2.5 by default, but takes 3.
 */
function format(channels: number, bits: number, float = false, frameBytes = (channels * bits) / 8): Buffer {
  const body = Buffer.alloc(16);
  body.writeUInt16LE(float ? 3 : 1, 0);
  body.writeUInt16LE(channels, 2);
  body.writeUInt32LE(48_000, 4);
  body.writeUInt32LE(48_000 * frameBytes, 8);
  body.writeUInt16LE(frameBytes, 12);
  body.writeUInt16LE(bits, 14);
  return chunk('fmt ', body);
}

const wav = (...chunks: Buffer[]) => Buffer.concat([chunk('RIFF', Buffer.from('WAVE'), 0xffffffff), ...chunks]);
const frames = (...values: number[]) => Buffer.from(Int16Array.from(values, (value) => value * 2 ** 15).buffer);
const data = chunk('data', frames(0.5, -0.5, 0.25));
/**
 * 15 bytes, an odd number, so the chunk after it begins at an odd place unless a byte of padding
 * comes between.
 */
const title = Buffer.from('INFOINAM\x03\x00\x00\x00abc');

it.each<[string, Buffer, number[][]]>([
  [
    'an odd chunk and its padding',
    wav(format(1, 16), chunk('LIST', title), Buffer.alloc(1), data),
    [[0.5, -0.5, 0.25]],
  ],
  ['an odd chunk without padding', wav(format(1, 16), chunk('LIST', title), data), [[0.5, -0.5, 0.25]]],
  ['a size that was never written', wav(format(1, 16), chunk('data', frames(0.5, -0.5), 0)), [[0.5, -0.5]]],
  [
    'samples of 20 bits in three bytes',
    wav(format(1, 20, false, 3), chunk('data', Buffer.from([0, 0, 0x40, 0, 0, 0xc0]))),
    [[0.5, -0.5]],
  ],
  ['surround sound', wav(format(6, 16), chunk('data', frames(0, 0, 0.5, 0.5, 0.25, 0))), [[0.53], [0.35]]],
])('reads a WAV file with %s', async (_, content, expected) => {
  const path = join(folderWith({}), 'a.wav');
  await writeFile(path, content);
  const { channelData } = await decodeWhole(path);
  // Rounded, since the mixing gives long fractions: of the surround sound, left gets (0.5 + 0.25)
  // * 0.7071 = 0.53 and right 0.5 * 0.7071 = 0.35. The 0.5 of the fourth channel is in neither.
  expect(channelData.map((samples) => [...samples].map((value) => Math.round(value * 100) / 100))).toEqual(expected);
});

it('finds the loop that a FLAC file has kept of its WAV file', async () => {
  // One frame of silence after the blocks.
  const block = (type: number, body: Buffer) => {
    const head = Buffer.alloc(4);
    head.writeUInt32BE(body.length);
    // Set after the length, which fills all four bytes and would wipe out the type.
    head[0] = type;
    return Buffer.concat([head, body]);
  };
  const info = Buffer.alloc(34);
  info.writeUInt16BE(16, 0);
  info.writeUInt16BE(16, 2);
  info.writeUIntBE(48_000 << 4, 10, 3);
  info.set([0xf0, 0, 0, 0, 16], 13);
  const sampler = Buffer.alloc(60);
  sampler.writeUInt32LE(1, 28);
  sampler.writeUInt32LE(3, 44);
  sampler.writeUInt32LE(11, 48);
  // The high bit of 0x82 marks the last block, the 2 one of an application. The block before it
  // has the same type but holds `RIFF`, so the search has to go on past it.
  const kept = block(0x82, Buffer.concat([Buffer.from('riff'), chunk('smpl', sampler)]));
  const frame = Buffer.from('fff86a08000f0a0000003e80', 'hex');
  const path = join(folderWith({}), 'a.flac');
  await writeFile(
    path,
    Buffer.concat([Buffer.from('fLaC'), block(0, info), block(2, Buffer.from('riffRIFF')), kept, frame]),
  );
  expect(await decodeWhole(path)).toMatchObject({ loop: { start: 3, end: 12 }, sampleRate: 48_000 });
});

it.each([1, 999, 0xffffffff])('finds no sound in a file that claims %i frames a second', async (rate) => {
  const path = join(folderWith({}), 'a.wav');
  const content = wav(format(1, 16), data);
  // The rate stands at 12 + 8 + 4 = 24: behind the head of the file, that of the chunk and two
  // fields of the format.
  content.writeUInt32LE(rate, 24);
  await writeFile(path, content);
  await expect(decodeWhole(path)).rejects.toThrow();
});

it('reads files of more than 2 GB, and finds the sound in those of more than 4 GB', async () => {
  const path = join(folderWith({}), 'long.wav');
  await using file = await open(path, 'w+');
  const beginning = wav(format(1, 16), chunk('JUNK', Buffer.alloc(0), 3 * 2 ** 30));
  await file.write(beginning);
  await file.write(data, 0, data.length, beginning.length + 3 * 2 ** 30);
  expect([...(await decodeWhole(path)).channelData[0]]).toHaveLength(3);

  const sizes = Buffer.alloc(28);
  // 5 GB don't fit into the 32 bits of a chunk's size. `ds64` holds them instead, and has to come
  // before the `data` chunk that needs them.
  sizes.writeBigUInt64LE(5n * 2n ** 30n, 8);
  const longer = wav(chunk('ds64', sizes), format(2, 32, true), chunk('data', Buffer.alloc(0), 0xffffffff));
  longer.write('RF64');
  await file.write(longer, 0, longer.length, 0);
  // Longer than the sound, whose end would otherwise be cut to the size of the file.
  await file.truncate(6 * 2 ** 30);
  expect(await readWavPlan(file)).toMatchObject({ start: longer.length, end: longer.length + 5 * 2 ** 30 });
});
