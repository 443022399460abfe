import { createRegistry, type ShellAdapter } from '../adapter/index.ts';
import { BUILTIN_META } from '../catalog/index.ts';

export const createDefaultAdapters = (): ShellAdapter[] =>
  BUILTIN_META.map((meta) => ({
    meta,
    models: async () => ({ models: [{ id: 'default', name: 'Default', default: true }] }),
  }));

export const registry = createRegistry(createDefaultAdapters());
