/*
 * Runs the real library and TeX handlers on a mocked runtime and asks, as a phone window, for a
 * file that is reached through a symbolic link out of the library; the request must be refused.
 */
import { symlinkSync } from 'node:fs';
import { join } from 'node:path';
import type { RequestHandler } from '@lumivane/runtime';
import { expect, it, vi } from 'vitest';
import { folderWith } from '../../../tests/harness/folder.ts';
import { registerLibrary } from '../library/index.ts';
import { registerTex } from './index.ts';

/**
 * Hoisted because the mock's factory is moved above the imports and could not read an ordinary
 * constant there.
 */
const runtime = vi.hoisted(() => ({ data: '', handlers: new Map<string, RequestHandler>() }));
vi.mock('@lumivane/runtime', async (original) => ({
  ...(await original<object>()),
  // Looks the folder up at each call, so the test can set it after the mock is in place.
  getFolder: () => runtime.data,
  handle: (channel: string, handler: RequestHandler) => runtime.handlers.set(channel, handler),
}));
vi.mock('../watching/index.ts');

it('compiles for a phone nothing that a link in the library leads to', async () => {
  const home = folderWith({ 'data/Library/Set/.set.json': '{}', 'papers/a.tex': 'x' });
  runtime.data = join(home, 'data');
  symlinkSync(join(home, 'papers'), join(runtime.data, 'Library/Papers'));
  registerLibrary();
  registerTex();
  const phone = {
    page: -1,
    load: 1,
    window: { role: 'phone', on: () => {} },
  } as unknown as Parameters<RequestHandler>[0];
  await runtime.handlers.get('vault:current')?.(phone);
  await expect(runtime.handlers.get('tex:compile')?.(phone, 'Papers/a.tex')).rejects.toThrow('路径不在书库内');
});
