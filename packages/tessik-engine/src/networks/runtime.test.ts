/*
 * Writes a small ONNX file and runs it through `openNetwork`, once with the runtimes as they are
 * and once with `onnxruntime-node` failing to load. Both ways must give the same sums, whatever
 * number types the file asks for.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { folderWith } from '../../../../tests/harness/folder.ts';
import { openNetwork } from './runtime.ts';
import { cast, input, model, node, output } from './testing.ts';

const TYPES = ['float32', 'float16', 'int64', 'bool'] as const;

/** Adds up inputs of all types, and gives the sum back as short floats. */
function writeSum(): string {
  const file = join(folderWith({}), 'sum.onnx');
  const content = model(
    ...TYPES.map((type) => cast(type, `${type}-plain`, 'float32')),
    node('Sum', [...TYPES.map((type) => `${type}-plain`)], 'sum'),
    cast('sum', 'short', 'float16'),
    ...TYPES.map((type) => input(type, ['count'], type)),
    output('short', ['count'], 'float16'),
  );
  writeFileSync(file, content);
  return file;
}

async function sum(file: string) {
  const network = await openNetwork(file, 'gpu');
  const feed = (...data: number[]) => ({ data, shape: [data.length] });
  // Each place is summed over the four types: 0.5 + 0.25 - 4 + 1 = -2.25 and 1 + 2 + 1000 + 0 =
  // 1003. Short floats hold both exactly, so the results can be compared without a tolerance.
  const feeds = { float32: feed(0.5, 1), float16: feed(0.25, 2), int64: feed(-4, 1000), bool: feed(1, 0) };
  // The file has no input `speaker`; `run` goes through the file's inputs, so a feed too many is
  // ignored, while a missing one is refused by name.
  const results = await network.run({ ...feeds, speaker: feed(1) });
  await expect(network.run({ ...feeds, int64: undefined! })).rejects.toThrow('int64');
  await network.close();
  return { network, results };
}

test('feeds by name what a file asks for, in its own types', async () => {
  const { results } = await sum(writeSum());
  expect(results).toEqual([Float32Array.of(-2.25, 1003)]);
});

test('runs models where the quick runtime has no program for the computer', async () => {
  // This works without loading `runtime.ts` anew, because it imports the runtime dynamically each
  // time a network is opened.
  vi.doMock('onnxruntime-node', () => {
    throw new Error('no such binary');
  });
  onTestFinished(() => void vi.doUnmock('onnxruntime-node'));
  const { network, results } = await sum(writeSum());
  expect(network).toMatchObject({ backend: 'cpu', reason: { en: expect.stringContaining('graphics card') } });
  expect(results).toEqual([Float32Array.of(-2.25, 1003)]);
});
