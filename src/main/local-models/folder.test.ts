/*
 * Builds model folders in a sandbox and checks what `scanModels` derives when it reads them
 * through `modelsFolder`, and what `trashModel` leaves behind. Most files are empty or hold a few
 * bytes, because names, sizes and small JSON files decide the result. The context lengths are the
 * exception: they need GGUF headers built byte by byte.
 */
import { execFileSync } from 'node:child_process';
import { readdirSync, symlinkSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { scanModels } from '@lumivane/ai/local-models';
import { expect, it } from 'vitest';
import { createSandbox } from '../../../tests/harness/sandbox.ts';
import { tinyModel } from '../../../tests/harness/tiny-model.ts';
import { modelsFolder, trashModel } from './folder.ts';

/**
 * Gives entries to spread into `write`; fields in `config` are added to the layer count or replace
 * it.
 */
const mlx = (folder: string, config: object) => ({
  [`m/${folder}/config.json`]: JSON.stringify({ num_hidden_layers: 28, ...config }),
  [`m/${folder}/model.safetensors`]: 'weights',
});

it('describes the chat models of a folder under keys that differ', async () => {
  const { path, write } = createSandbox();
  // Only four models may come out of this. The embedder, the two folders with a `.part` file and
  // the hidden folder must not be listed, and the projector shows up only as `vision` on its
  // neighbour.
  write({
    ...mlx('Apple/Qwen3-0.6B-4bit', {
      model_type: 'qwen3',
      max_position_embeddings: 40_960,
      quantization: { bits: 4 },
    }),
    'm/Apple/Qwen3-0.6B-4bit/tokenizer_config.json': '{"chat_template":"tools <think>"}',
    'm/Apple/Qwen3-0.6B-4bit/generation_config.json': '{"temperature":0.6,"top_k":"no"}',
    ...mlx('Apple/embedder', { model_type: 'bert' }),
    ...mlx('Apple/unfinished', {}),
    'm/Apple/unfinished/2.safetensors.part': '',
    'm/b/half/x-00001-of-00002.gguf': '',
    'm/b/half/x-00002-of-00002.gguf.part': '',
    'm/b/q/Qwen3-0.6B-Q4_K_M.gguf': '1',
    'm/b/q/mmproj-f16.gguf': '',
    'm/b/split/Big-70b-Q8_0-00001-of-00002.gguf': '123',
    'm/b/split/Big-70b-Q8_0-00002-of-00002.gguf': '45',
    'm/.hidden/a/b.gguf': '',
    blob: '1234567',
  });
  // The size must be that of the link's target, 7 bytes, and not that of the link.
  symlinkSync(path('blob'), path('m/b/q/Qwen3-0.6B-Q8_0.gguf'));
  // The array must match in length too. The shards of the last model add up: 3 + 2 = 5 bytes.
  expect(await scanModels(modelsFolder(path('m')))).toMatchObject([
    { key: 'apple/qwen3-0.6b', name: 'Qwen3 0.6B', maxContext: 40_960, tools: true, thinks: true, quant: '4bit' },
    { key: 'b/q/qwen3-0.6b-q4_k_m', quant: 'Q4_K_M', vision: true, thinks: true, params: '0.6B' },
    { key: 'b/q/qwen3-0.6b-q8_0', size: 7 },
    { name: 'Big 70b', size: 5, params: '70B', vision: false, thinks: false },
  ]);
  // `top_k` is a text in the file and is dropped, while the valid value beside it stays.
  expect((await scanModels(modelsFolder(path('m'))))[0]?.sampling).toEqual({ temperature: 0.6 });
  expect(await scanModels(modelsFolder(path('absent')))).toEqual([]);
});

/**
 * Writes a text as its 64-bit length and its bytes, a bigint as 8 bytes and a number as 4. The
 * length counts characters, so texts must be ASCII.
 */
const header = (...values: (string | number | bigint)[]) =>
  Buffer.concat([
    Buffer.from('GGUF\x03\0\0\0'),
    ...values.map((value) =>
      typeof value === 'string'
        ? Buffer.concat([Buffer.from(new BigUint64Array([BigInt(value.length)]).buffer), Buffer.from(value)])
        : Buffer.from((typeof value === 'bigint' ? new BigUint64Array([value]) : new Uint32Array([value])).buffer),
    ),
  ]);
/**
 * The largest count that a 64-bit field can hold.
 */
const LIMIT = 2n ** 64n - 1n;

// In the second case the reader must skip a list of two 32-bit integers, for which `7n` supplies
// the 8 bytes, and a list with the text `x` before it finds 8192. Damaged headers fall back to
// 32,768. The 5000 nested lists take 12 bytes each, about 60,000 in all, and so fit into the 64
// KiB that are read.
it.each([
  ['its header', tinyModel([], { context: 131_072 }), 131_072],
  ['a value after lists', header(0n, 3n, 'a', 9, 4, 2n, 7n, 'b', 9, 8, 1n, 'x', 'c.context_length', 4, 8192), 8192],
  ['half a header', tinyModel([]).subarray(0, 60), 32_768],
  ['zero', header(0n, 1n, 'a.context_length', 4, 0), 32_768],
  ['an unknown type', header(0n, LIMIT, 'a', 99, 'b.context_length', 4, 5), 32_768],
  ['endless lists', header(0n, LIMIT, 'a', 9, 9, LIMIT, ...Array(5000).fill([9, LIMIT]).flat()), 32_768],
  ['a text without an end', header(0n, 1n, LIMIT), 32_768],
])('takes a GGUF model’s context length from %s', async (_, file, maxContext) => {
  const { path, write } = createSandbox();
  write({ 'm/a/b/x.gguf': file });
  expect(await scanModels(modelsFolder(path('m')))).toMatchObject([{ maxContext }]);
});

// Opening a pipe to read normally blocks until somebody writes to it, which would hang the scan.
it.skipIf(process.platform === 'win32')('does not wait for a pipe that is named like a model', async () => {
  const { path, write } = createSandbox();
  write({ 'm/a/b/config.safetensors': '' });
  execFileSync('mkfifo', [path('m/a/b/x.gguf'), path('m/a/b/config.json')]);
  expect(await scanModels(modelsFolder(path('m')))).toMatchObject([{ maxContext: 32_768 }]);
});

it('deletes the shards of one variant, and the folder with the last variant', async () => {
  const { path, write } = createSandbox();
  // `x` is also the beginning of `x-large`, so matching shards by prefix alone would delete both
  // variants.
  const names = ['x-00001-of-00002', 'x-00002-of-00002', 'x-large-00001-of-00001', 'mmproj'];
  write(Object.fromEntries(names.map((name) => [`m/a/b/${name}.gguf`, ''])));
  const [small, large] = await scanModels(modelsFolder(path('m')));
  // Deletes for good, so that the folder can be inspected right afterwards.
  const trash = (file: string) => rm(file, { recursive: true });
  await trashModel(path('m'), small!, trash);
  expect(readdirSync(path('m/a/b'))).toEqual(['mmproj.gguf', 'x-large-00001-of-00001.gguf']);
  // Only the projector would remain, and it is of no use alone, so the model's folder goes while
  // its parent stays.
  await trashModel(path('m'), large!, trash);
  expect(readdirSync(path('m/a'))).toEqual([]);
});
