import { readdirSync, symlinkSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { scanModels } from '@lumivane/ai/local-models';
import { expect, it } from 'vitest';
import { createSandbox } from '../../../tests/harness/sandbox.ts';
import { modelsFolder, trashModel } from './folder.ts';

const mlx = (folder: string, config: object) => ({
  [`m/${folder}/config.json`]: JSON.stringify({ num_hidden_layers: 28, ...config }),
  [`m/${folder}/model.safetensors`]: 'weights',
});

it('describes the chat models of a folder under keys that differ', async () => {
  const { path, write } = createSandbox();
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
  symlinkSync(path('blob'), path('m/b/q/Qwen3-0.6B-Q8_0.gguf'));
  expect(await scanModels(modelsFolder(path('m')))).toMatchObject([
    { key: 'apple/qwen3-0.6b', name: 'Qwen3 0.6B', maxContext: 40_960, tools: true, thinks: true, quant: '4bit' },
    { key: 'b/q/qwen3-0.6b-q4_k_m', quant: 'Q4_K_M', vision: true, thinks: true, params: '0.6B' },
    { key: 'b/q/qwen3-0.6b-q8_0', size: 7 },
    { name: 'Big 70b', size: 5, params: '70B', vision: false, thinks: false },
  ]);
  expect((await scanModels(modelsFolder(path('m'))))[0]?.sampling).toEqual({ temperature: 0.6 });
  expect(await scanModels(modelsFolder(path('absent')))).toEqual([]);
});

it('deletes the shards of one variant, and the folder with the last variant', async () => {
  const { path, write } = createSandbox();
  const names = ['x-00001-of-00002', 'x-00002-of-00002', 'x-large-00001-of-00001', 'mmproj'];
  write(Object.fromEntries(names.map((name) => [`m/a/b/${name}.gguf`, ''])));
  const [small, large] = await scanModels(modelsFolder(path('m')));
  const trash = (file: string) => rm(file, { recursive: true });
  await trashModel(path('m'), small!, trash);
  expect(readdirSync(path('m/a/b'))).toEqual(['mmproj.gguf', 'x-large-00001-of-00001.gguf']);
  await trashModel(path('m'), large!, trash);
  expect(readdirSync(path('m/a'))).toEqual([]);
});
