import { buildSetTree, type LibDoc, type SetKey, type SetTreeRow, setTreeRows } from '@lumivane/core/formats';
import type { SetEntry, Vault } from '@lumivane/core/library';
import { useEffect, useMemo } from 'react';
import { useAppStore } from '../../frame/app/index.ts';
import { setsByAge } from './lib-file/change.ts';
import { held } from './lib-file/held.ts';
import { loadLibFile } from './lib-file/load.ts';
import { useShelfStore } from './shelf-store.ts';

export interface SetRow extends SetTreeRow {
  /** None for a group of the older lib form. */
  info?: SetEntry;
  name: string;
}

export function nameOfKey(vault: Vault | null, lib: LibDoc, key: SetKey): string {
  const group = () => lib.groups.find(({ id }) => `g:${id}` === key)?.name;
  return vault?.sets.get(key)?.meta.name || group() || key;
}

function listSets(vault: Vault, lib: LibDoc, start: SetKey | null): SetRow[] {
  const activity = (set: string) => {
    const meta = vault.sets.get(set)?.meta;
    return meta?.opened || meta?.created || '';
  };
  return setTreeRows(buildSetTree(lib, setsByAge(vault)), activity, start).map((row) => ({
    ...row,
    info: vault.sets.get(row.key),
    name: nameOfKey(vault, lib, row.key),
  }));
}

/** Has the lib file of the open library loaded once. */
export function useLibFile(): void {
  const vault = useAppStore((app) => app.vault);
  useEffect(() => {
    if (vault && held.vault !== vault) void loadLibFile(vault);
  }, [vault]);
}

/** The sets in display order, the latest used first: all of them, or those below a parent. */
export function useSetList(start: SetKey | null = null): SetRow[] {
  useLibFile();
  const vault = useAppStore((app) => app.vault);
  const rev = useAppStore((app) => app.vault?.knownRev);
  const data = useShelfStore((shelf) => shelf.data);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the library changes in place and counts it in `knownRev`
  return useMemo(() => (vault ? listSets(vault, data, start) : []), [vault, rev, data, start]);
}
