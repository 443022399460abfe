import { type LibDoc, parseLib, type SetKey } from '@lumivane/core/formats';
import { create } from 'zustand';
import { useAppStore } from '../../frame/app/index.ts';
import { isNarrow } from '../../kit/appearance/index.ts';

export interface ShelfState {
  /** The keys expanded in the side tree. */
  open: ReadonlySet<SetKey>;
  /** The lib file of the open library. */
  data: LibDoc;
  /** Whether the lib file of the open library has been read. */
  loaded: boolean;
  /** The key whose children the grid shows; null for the top level. */
  at: SetKey | null;
  /** The keys that are picked in the grid, to be moved together. */
  picked: readonly SetKey[];
}

const initial: ShelfState = { open: new Set(), data: parseLib(null), loaded: false, at: null, picked: [] };

export const useShelfStore = create<ShelfState>()(() => initial);

/** For another library. */
export const clearShelf = (): void => useShelfStore.setState(initial);

/** Shows what a parent set or group holds, in the grid and in the tree. */
export function showInShelf(at: SetKey | null): void {
  const { open } = useShelfStore.getState();
  useShelfStore.setState({ at, picked: [], ...(at !== null && !open.has(at) && { open: new Set([...open, at]) }) });
  if (isNarrow()) useAppStore.getState().patch({ sidebarOpen: false });
}

export function toggleOpen(key: SetKey): void {
  const open = new Set(useShelfStore.getState().open);
  if (!open.delete(key)) open.add(key);
  useShelfStore.setState({ open });
}
