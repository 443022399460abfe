import type { ShellAdapter } from '../adapter/index.ts';
import type { ShellMeta } from '../catalog/index.ts';
import { codexLogin } from './login.ts';
import { codexDecorate, createCodexModels } from './models.ts';

export function createCodexAdapter(meta: ShellMeta): ShellAdapter {
  const { listCodexModels, clearModelCache } = createCodexModels();
  return {
    meta,
    async models(ctx) {
      const { state, path } = await ctx.info();
      if (state === 'ok' && path) return codexDecorate(await listCodexModels(path, ctx));
      return codexDecorate({ models: [{ id: 'default', name: 'Default', default: true }] });
    },
    clearModelCache,
    login: codexLogin,
  };
}
