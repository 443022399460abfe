/*
 * Tests the conversion through the real process, with small networks made for the purpose, and the
 * voice table directly from bytes. The tests that ask the process share one converter, which is
 * stopped at the end, and one folder that is filled before they run.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { folderWith } from '../../../../tests/harness/folder.ts';
import { readAll, storeSound } from '../material/index.ts';
import { whole } from '../networks/testing.ts';
import { FEATURES, testEncoder, testVoice } from '../networks/testing-voices.ts';
import { findPitch } from '../signal/index.ts';
import { MARGIN } from './margin.ts';
import { newConverter } from './process.ts';
import { VoiceTable } from './table.ts';

const converter = newConverter();
afterAll(() => converter.stop());
const { signal } = new AbortController();
const numbers = { transpose: 0, indexRate: 0, protect: 0.5, rmsMix: 1, speakerId: 0, seed: 1 };
let folder: string;
const file = (name: string) => join(folder, name);

beforeAll(() => {
  folder = folderWith({ 'broken.onnx': 'no network' });
  writeFileSync(file('voice.onnx'), testVoice());
  writeFileSync(file('encoder.onnx'), testEncoder());
});

test('sings what it hears at its place, as high as asked for and as loud as the source', async () => {
  const rate = 48_000;
  // A second of silence, then one of 220 Hz.
  const sound = Float32Array.from({ length: 3 * rate }, (_, i) =>
    i >= rate && i < 2 * rate ? 0.1 * Math.sin((2 * Math.PI * 220 * i) / rate) : 0,
  );
  // `rmsMix: 0` below is what makes the result follow the loudness of this source; `transpose: 12`
  // asks for an octave up.
  const source = await storeSound(file('source'), sound, rate);
  const files = { voice: file('voice.onnx'), encoder: file('encoder.onnx') };
  const task = { source, piece: { from: 0, to: 3 * rate }, ...files, stem: file('made') };
  const made = await converter.ask(
    'convert',
    { ...task, numbers: { ...numbers, transpose: 12, rmsMix: 0 } },
    { signal },
  );
  const margin = MARGIN * rate;
  expect(made).toMatchObject({ frames: 3 * rate + 2 * margin, sampleRate: rate, channels: 1 });
  // Dropping the leading margin of 2400 samples puts index 0 at the start of the piece. With 100
  // values a second, 150 is the middle of the tone.
  const { cents, level } = findPitch(readAll(made)[0].slice(margin), rate);
  // 220 Hz is 5700 cents and an octave adds 1200; a precision of -1 allows less than 5 cents of
  // difference.
  expect(cents[150]).toBeCloseTo(5700 + 1200, -1);
  // A sine with a peak of 0.1 has an effective level of about 0.0707.
  expect(level[150]).toBeCloseTo(0.1 / Math.SQRT2, 2);
  const heard = [...level].map((value) => value > 0.01);
  // The tone lasts from 1 s to 2 s, so its edges belong near 100 and 200, less than 40 ms off.
  expect(Math.abs(heard.indexOf(true) - 100)).toBeLessThan(4);
  expect(Math.abs(heard.lastIndexOf(true) - 200)).toBeLessThan(4);
});

test('tells voices, encoders and other files apart', async () => {
  const inspect = (name: string) => converter.ask('inspect', { path: file(name) }, { signal });
  expect(await inspect('voice.onnx')).toMatchObject({
    kind: 'voice',
    features: FEATURES,
    hasPitch: true,
    hasSeed: true,
  });
  expect(await inspect('encoder.onnx')).toEqual({ kind: 'encoder', features: FEATURES });
  await expect(inspect('broken.onnx')).rejects.toThrow('could not be changed: broken.onnx: ');
});

/** A table of two lists, of which one holds vectors around 0 and the other around 10. */
function tableOf(lists: number[][][]): Buffer {
  const int = (value: number) => Buffer.from(Int32Array.of(value).buffer);
  const longs = (...values: number[]) => Buffer.from(whole(...values).buffer);
  const floats = (values: number[]) => Buffer.from(Float32Array.from(values).buffer);
  // Takes 33 bytes: 4 for the size, 24 for the longs, 1 of filling and 4 for the measure.
  const head = (count: number) => Buffer.concat([int(2), longs(count, 0, 0), Buffer.alloc(1), int(1)]);
  // The first vector of each list also serves as its centre. One probe is set, so a search looks
  // into a single list.
  return Buffer.concat([
    Buffer.from('IwFl'),
    head(lists.flat().length),
    longs(lists.length, 1),
    Buffer.from('IxF2'),
    head(lists.length),
    longs(lists.length * 2),
    floats(lists.flatMap(([centre]) => centre)),
    Buffer.alloc(1),
    longs(0),
    Buffer.from('ilar'),
    longs(lists.length, 8),
    Buffer.from('full'),
    longs(lists.length, ...lists.map((list) => list.length)),
    ...lists.flatMap((list) => [floats(list.flat()), longs(...list.keys())]),
  ]);
}

test('finds what lies nearest in a voice’s table, and refuses a damaged one', () => {
  const content = tableOf([
    [
      [0, 0],
      [0, 3],
    ],
    [
      [10, 10],
      [10, 12],
    ],
  ]);
  // The centre (10, 10) is nearest. Both vectors of its list lie 1 away, so they weigh the same
  // and their mean is the point itself.
  const [x, y] = new VoiceTable(content).around(Float32Array.of(10, 11));
  expect([x, y]).toEqual([10, 11]);
  // Weighted by the fourth power of the distance: 1 and 16 parts of 17.
  expect(new VoiceTable(content).around(Float32Array.of(0, 1))[1]).toBeCloseTo(3 / 17, 5);
  for (let length = 0; length < content.length; length += 7)
    expect(() => new VoiceTable(content.subarray(0, length))).toThrow('damaged');
  const huge = Buffer.from(content);
  // Byte 37 holds the number of lists, after a sign of 4 bytes and a head of 33. It then disagrees
  // with the count in the second head.
  huge.writeBigInt64LE(2n ** 60n, 37);
  expect(() => new VoiceTable(huge)).toThrow('damaged');
});
