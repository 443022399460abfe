import { buildSetTree, type LibDoc, type SetKey, type SetTree } from '@lumivane/core/formats';
import type { Vault } from '@lumivane/core/library';
import { useAppStore } from '../../../frame/app/index.ts';
import { setsByAge } from '../lib-file/change.ts';
import { setsWithOwnContent } from '../own-content.ts';
import { nameOfKey, useLibFile } from '../set-list.ts';
import { useShelfStore } from '../shelf-store.ts';
import { hasKids, isGroup } from './questions.ts';

/** The nesting of the sets at one moment. */
export interface Shelf {
  vault: Vault;
  tree: SetTree;
  /** Sets that hold something of their own, besides child sets. */
  own: ReadonlySet<string>;
  /** Whether a key may receive child sets. */
  canKids: (key: SetKey) => boolean;
  nameOf: (key: SetKey) => string;
}

let latest: { shelf: Shelf; rev: number; data: LibDoc } | undefined;

/** All views ask for the same moment, so it is worked out once. */
function shelfAt(vault: Vault, rev: number, data: LibDoc): Shelf {
  if (latest?.shelf.vault === vault && latest.rev === rev && latest.data === data) return latest.shelf;
  const tree = buildSetTree(data, setsByAge(vault));
  const own = setsWithOwnContent(vault);
  const shelf: Shelf = {
    vault,
    tree,
    own,
    canKids: (key) => isGroup(tree, key) || hasKids(tree, key) || !own.has(key),
    nameOf: (key) => nameOfKey(vault, data, key),
  };
  latest = { shelf, rev, data };
  return shelf;
}

/** The shelf as it stands now, outside of components; null until the whole library is open. */
export function currentShelf(): Shelf | null {
  const { vault } = useAppStore.getState();
  return vault?.isRead() ? shelfAt(vault, vault.knownRev, useShelfStore.getState().data) : null;
}

export function useShelf(): Shelf | null {
  useLibFile();
  const vault = useAppStore((app) => app.vault);
  const rev = useAppStore((app) => app.vault?.knownRev ?? 0);
  const data = useShelfStore((shelf) => shelf.data);
  return vault && shelfAt(vault, rev, data);
}
