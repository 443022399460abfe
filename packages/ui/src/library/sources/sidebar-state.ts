import { create } from 'zustand';

/** What is being named in the list: a new folder below another one, or something that is there. */
export type Naming = { newIn: string } | { folder: string } | { source: string };

interface SidebarState {
  /** Closed folders, as set id, slash and folder. */
  closed: ReadonlySet<string>;
  naming: Naming | null;
}

export const useSidebarState = create<SidebarState>()(() => ({ closed: new Set(), naming: null }));

export const endNaming = (): void => useSidebarState.setState({ naming: null });

/** Shows a field for a name in the list, in time for the next key. */
export const askNameNow = (naming: Naming): void => useSidebarState.setState({ naming });

/** The same once a menu that was used for it has given the focus back. */
export const askName = (naming: Naming): void => void setTimeout(askNameNow, 0, naming);

export function toggleFolder(set: string, folder: string, closing?: boolean): void {
  const closed = new Set(useSidebarState.getState().closed);
  const key = `${set}/${folder}`;
  if (closing ?? !closed.has(key)) closed.add(key);
  else closed.delete(key);
  useSidebarState.setState({ closed });
}
