/*
 * Checks that a model still opens and runs when the native runtime can't be loaded.
 */
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { folderWith } from '../../../../tests/harness/folder.ts';
import { openNetwork } from './runtime.ts';
import { writeTestModels } from './testing.ts';

test('runs models where the quick runtime has no program for the computer', async () => {
  // `doMock` isn't hoisted, so it has to stand before `openNetwork`, which imports the runtime
  // only when called.
  vi.doMock('onnxruntime-node', () => {
    throw new Error('no such binary');
  });
  onTestFinished(() => void vi.doUnmock('onnxruntime-node'));
  const folder = folderWith({});
  writeTestModels(folder, ['Low']);
  const network = await openNetwork(join(folder, 'Low.onnx'), 'gpu');
  expect(network).toMatchObject({
    backend: 'cpu',
    reason: { en: expect.stringContaining('graphics card') },
    inputs: [{ name: 'input', shape: ['batch', 4, 2048, 128] }],
  });
  const data = new Float32Array(4 * 2048 * 128).fill(0.5);
  const [found] = await network.run({ input: { data, shape: [1, 4, 2048, 128] } });
  // With 128 frames to a bin, the second index is the first frame of the highest bin, which this
  // model silences.
  expect([found[0], found[2047 * 128]]).toEqual([0.5, 0]);
});
