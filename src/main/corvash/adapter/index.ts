// How the hub reaches a shell. Whatever differs between shells lies behind this contract or in the catalog.
import type { CatalogShell, ResolvedCaps, ShellId, ShellInfo } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import type { ShellAdapter } from './contract.ts';

export type * from './contract.ts';
export type * from './turn.ts';

export interface AdapterRegistry {
  list(): ShellAdapter[];
  get(id: ShellId): ShellAdapter | undefined;
  require(id: ShellId): ShellAdapter;
}

export function createRegistry(adapters: ShellAdapter[]): AdapterRegistry {
  const sorted = adapters.toSorted((a, b) => a.meta.order - b.meta.order);
  const byId = new Map<ShellId, ShellAdapter>();
  for (const adapter of sorted) {
    if (byId.has(adapter.meta.id)) throw new Error(`duplicate shell id: ${adapter.meta.id}`);
    byId.set(adapter.meta.id, adapter);
  }
  return {
    list: () => sorted,
    get: (id) => byId.get(id),
    require(id) {
      const adapter = byId.get(id);
      if (!adapter) throw new Error(tx('未知外壳'));
      return adapter;
    },
  };
}

const CATALOG_FIELDS: (keyof CatalogShell)[] = [
  ...(['id', 'name', 'order', 'mark', 'caps', 'supports', 'customModels', 'configEnv', 'loginCommand'] as const),
  ...(['opts', 'effort', 'stateText', 'badgeText', 'install'] as const),
];

export const catalogOf = (registry: AdapterRegistry): CatalogShell[] =>
  registry
    .list()
    .map(({ meta }) =>
      JSON.parse(JSON.stringify(Object.fromEntries(CATALOG_FIELDS.map((field) => [field, meta[field]])))),
    );

export const capsOf = (adapter: ShellAdapter, info: ShellInfo): ResolvedCaps =>
  adapter.resolveCaps?.(info) ?? adapter.meta.caps;
