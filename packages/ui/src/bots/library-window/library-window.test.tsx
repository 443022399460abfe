import { MemoryFS, Vault } from '@lumivane/core/library';
import { expect, it } from 'vitest';
import type { Platform } from '../../kit/platform/index.ts';
import { runUiHostCall } from './index.ts';

it('shows a bot a map as another program has left it, also when the bot only names the collection', async () => {
  const fs = new MemoryFS();
  const { id: set } = await new Vault(fs, false).createSet('Set');
  const file = [...fs.files.keys()].find((path) => path.endsWith('.map.json'))!;
  const reply = Promise.withResolvers<unknown>();
  const uihost = {
    on(listen: (call: number, tool: string, args: object) => void) {
      fs.files.set(file, JSON.stringify({ ...JSON.parse(fs.files.get(file) as string), title: 'Changed elsewhere' }));
      listen(1, 'app_map_outline', { set });
    },
    done: (_call: number, answer: unknown) => reply.resolve(answer),
    ready: async () => {},
  };
  await runUiHostCall({ fs, currentVault: async () => 'Library', uihost } as unknown as Platform);
  expect(await reply.promise).toMatchObject({ ok: true, text: expect.stringContaining('Changed elsewhere') });
});
