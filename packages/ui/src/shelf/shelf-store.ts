import { type LibDoc, parseLib, type SetKey } from '@lumivane/core/formats';
import { create } from 'zustand';
import { useAppStore } from '../app/index.ts';
import { isNarrow } from '../appearance/index.ts';

export interface ShelfState {
  /** The keys expanded in the side tree. */
  open: ReadonlySet<SetKey>;
  /** The lib file of the open library. */
  data: LibDoc;
  /** The key whose children the grid shows; null for the top level. */
  at: SetKey | null;
}

export const useShelfStore = create<ShelfState>()(() => ({ open: new Set(), data: parseLib(null), at: null }));

/** Shows what a parent set or group holds, in the grid and in the tree. */
export function showInShelf(at: SetKey | null): void {
  const { open } = useShelfStore.getState();
  useShelfStore.setState({ at, ...(at !== null && !open.has(at) && { open: new Set([...open, at]) }) });
  if (isNarrow()) useAppStore.getState().patch({ sidebarOpen: false });
}

export function toggleOpen(key: SetKey): void {
  const open = new Set(useShelfStore.getState().open);
  if (!open.delete(key)) open.add(key);
  useShelfStore.setState({ open });
}
