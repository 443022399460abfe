import type { Folder } from '@lumivane/core/music';

/** Begins the row id of a folder's tab; its id follows. */
export const FOLDER_TAB = 'folder:';
export const isFolderTab = (row: string): boolean => row.startsWith(FOLDER_TAB);

/** Begins the row id of a bus, or of the master, that shows its lanes; its strip's id follows. */
export const BUS_ROW = 'bus:';
export const isBusRow = (row: string): boolean => row.startsWith(BUS_ROW);

/** Whether clips can lie there. */
export const isTrackRow = (row: string): boolean => !isFolderTab(row) && !isBusRow(row);

/** Whose lanes lie below a row. */
export const ownerOfRow = (row: string): string => (isBusRow(row) ? row.slice(BUS_ROW.length) : row);

export interface FolderTabInfo {
  id: string;
  name: string;
  collapsed: boolean;
  /** How many members it has. */
  count: number;
  /** 0 at the top. */
  depth: number;
}

type Folders = Readonly<Record<string, Folder>>;

/** From the top-level folder down to the folder itself. */
function pathOf(folders: Folders, id: string): string[] {
  const path: string[] = [];
  for (let at: string | undefined = id; at !== undefined && folders[at] && !path.includes(at); at = folders[at].parent)
    path.unshift(at);
  return path;
}

/**
 * Puts a tab before the first member of each folder, and leaves out what lies in collapsed ones. Folders without
 * members stand before the master.
 */
export function withFolderTabs<T extends { id: string; style: string }, Tab>(
  items: readonly T[],
  folders: Folders,
  makeTab: (info: FolderTabInfo) => Tab,
): (T | Tab)[] {
  const ids = Object.keys(folders);
  if (ids.length === 0) return [...items];
  const folderOf = new Map(ids.flatMap((id) => folders[id].members.map((member) => [member, id])));
  const shown: (T | Tab)[] = [];
  const emitted = new Set<string>();
  const emit = (id: string) => {
    const path = pathOf(folders, id);
    for (const [depth, step] of path.entries()) {
      if (emitted.has(step)) continue;
      emitted.add(step);
      const { name, members, collapsed = false } = folders[step];
      const hidden = path.slice(0, depth).some((above) => folders[above].collapsed);
      if (!hidden) shown.push(makeTab({ id: step, name: name || step, collapsed, count: members.length, depth }));
    }
  };
  for (const item of items) {
    const folder = folderOf.get(item.id);
    if (item.style === 'master') ids.forEach(emit);
    else if (folder !== undefined) emit(folder);
    const hidden = folder !== undefined && pathOf(folders, folder).some((id) => folders[id].collapsed);
    if (!hidden) shown.push(item);
  }
  ids.forEach(emit);
  return shown;
}

/** The rows of a track list: tracks and the tabs of folders that hold any of them. */
export function visibleTrackRows(trackIds: readonly string[], folders: Folders = {}): string[] {
  const tracks = new Set(trackIds);
  const known = new Map<string, boolean>();
  const holdsTracks = (id: string): boolean => {
    const found = known.get(id);
    if (found !== undefined) return found;
    known.set(id, false);
    const below = () => Object.keys(folders).some((other) => folders[other].parent === id && holdsTracks(other));
    const holds = folders[id].members.some((member) => tracks.has(member)) || below();
    known.set(id, holds);
    return holds;
  };
  const items = trackIds.map((id) => ({ id, style: 'track' }));
  const rows = withFolderTabs(items, folders, (tab) => ({ ...tab, tab: true }));
  return rows.flatMap((row) => {
    if (!('tab' in row)) return row.id;
    return holdsTracks(row.id) ? FOLDER_TAB + row.id : [];
  });
}
