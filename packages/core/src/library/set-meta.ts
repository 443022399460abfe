import { parseSetMeta, SET_FILE, type SetMeta, setMetaToJson } from '../formats/index.ts';
import type { LibraryState } from './library-state.ts';
import { joinPath } from './paths.ts';
import { isGone, TRIES, writeOver } from './reading.ts';
import type { SetEntry } from './types.ts';

export const setFilePath = (set: string): string => joinPath(set, SET_FILE);

/** Whether the set may well be there although it could not be read. */
export const isUnreadSet = async (vault: LibraryState, set: string): Promise<boolean> =>
  !vault.sets.has(set) && !(await isGone(vault.fs, setFilePath(set)));

export const putEntry = (vault: LibraryState, entry: SetEntry): unknown => vault.sets.set(entry.id, entry);

export const dropSet = (vault: LibraryState, set: string): unknown => vault.sets.delete(set);

export function changeEntry(vault: LibraryState, set: string, change: Partial<SetEntry>): void {
  const entry = vault.sets.get(set);
  if (entry) vault.sets.set(set, { ...entry, ...change });
}

export async function readSetMeta(vault: LibraryState, set: string): Promise<SetMeta | null> {
  const text = await vault.readText(setFilePath(set));
  const meta = text === null ? null : parseSetMeta(text, set);
  if (meta) vault.noteReadable(setFilePath(set), true);
  return meta;
}

/** The set's record with sources that come now, one after another. No two get one time, since they are known by it. */
export function withNewSources(meta: SetMeta, names: readonly string[]): SetMeta {
  const taken = new Set(Object.values(meta.sourceAdded ?? {}));
  let now = Date.now();
  const times = names.map((name) => {
    while (taken.has(new Date(now).toISOString())) now++;
    return [name, new Date(now++).toISOString()] as const;
  });
  return { ...meta, sourceAdded: { ...meta.sourceAdded, ...Object.fromEntries(times) } };
}

/** The set's record of a source under its new name. One of the old name that `stays` in another folder has the same time. */
export function renamedIn(meta: SetMeta, from: string, to: string, stays = false): SetMeta {
  const { [from]: added, ...others } = meta.sourceAdded ?? {};
  const ordered = meta.sourceOrder?.includes(from);
  if (added === undefined && !ordered) return meta;
  return {
    ...meta,
    ...(ordered && { sourceOrder: meta.sourceOrder?.map((name) => (name === from ? to : name)) }),
    ...(added !== undefined && { sourceAdded: { ...(stays ? meta.sourceAdded : others), [to]: added } }),
  };
}

/**
 * The set's record without the time of a former source of the name that one without a time gets: its cards would take the
 * one for the other.
 */
export function clearedFor(meta: SetMeta, from: string, to: string): SetMeta {
  const { [to]: former, ...others } = meta.sourceAdded ?? {};
  return former === undefined || meta.sourceAdded?.[from] !== undefined ? meta : { ...meta, sourceAdded: others };
}

/** Changes the set file as it is on disk now, so that what other windows wrote into it stays. */
export function changeMeta(vault: LibraryState, set: string, change: (meta: SetMeta) => SetMeta): Promise<void> {
  const path = setFilePath(set);
  return vault.turns.take(path, async () => {
    for (let tries = 1; ; tries++) {
      const text = await vault.readText(path);
      const entry = vault.sets.get(set);
      if (!entry) return;
      const now = (text === null ? null : parseSetMeta(text, set)) ?? entry.meta;
      const meta = change(now);
      const expected = tries < TRIES ? (text ?? undefined) : undefined;
      if (meta !== now && !(await writeOver(vault.fs, path, setMetaToJson(meta), expected))) continue;
      if (meta !== now) vault.noteReadable(path, true);
      return changeEntry(vault, set, { meta });
    }
  });
}
