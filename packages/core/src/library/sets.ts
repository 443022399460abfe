/*
 * Makes, deletes, restores and loads whole sets, each a folder of the library, and changes the
 * metadata kept in its file. The shared state is the `LibraryState`: its `sets` map and the disk
 * behind `vault.fs` have to tell the same story, so functions work on the disk first and then
 * update the entry and call `announce`. Deletion is a move into `.trash`; the name it returns is
 * what `restoreSet` needs to move the folder back and load it through `importSet`.
 */
import { SET_FILE, type SetMeta, setMetaToJson } from '../formats/index.ts';
import { tx } from '../i18n/index.ts';
import { createMap } from './card-edits.ts';
import { VaultError } from './errors.ts';
import type { LibraryState } from './library-state.ts';
import { forgetSet, loadSet } from './loading.ts';
import { mergeFields } from './merge-fields.ts';
import { move, timeName } from './moving.ts';
import { cleanName, freeName, nameWithEnding } from './names.ts';
import { EditOverlay } from './overlay.ts';
import { joinPath } from './paths.ts';
import { isThere, listWell } from './reading.ts';
import { changeMeta, putEntry, readSetMeta, setFilePath } from './set-meta.ts';
import { needSet } from './source-list.ts';
import type { SetEntry } from './types.ts';
import { cardTimes, lateWords, requireNone, requireSetSeen, type SetContents } from './unseen.ts';
import { writePatches } from './writing.ts';

/** Makes a set with an empty overview map. */
export const createSet = (vault: LibraryState, name: string, more: Partial<SetMeta> = {}): Promise<SetEntry> =>
  vault.parts.during(makeSet(vault, name, more));

/**
 * Only choosing the name and making the folders need the turn: once the folder exists, the next
 * caller finds it in the listing. The id is the cleaned, free folder name, while `meta.name` keeps
 * the name as given.
 */
async function makeSet(vault: LibraryState, name: string, more: Partial<SetMeta>): Promise<SetEntry> {
  // One at a time, so that two new sets never share a folder.
  const id = await vault.turns.take(SET_FILE, async () => {
    const there = (await listWell(vault.fs, '')).map((entry) => entry.name);
    // Names on disk and names in memory both count as taken. A name that cleans to nothing gets
    // the default one.
    const free = freeName(cleanName(name) || tx('未命名集合'), '', [...there, ...vault.sets.keys()]);
    for (const folder of ['sources', 'cards', 'maps', 'assets']) await vault.fs.mkdir(joinPath(free, folder));
    return free;
  });
  const created = new Date().toISOString();
  // `more` comes last, so its fields win even over `name` and the times.
  const meta: SetMeta = { name, created, opened: created, ...more };
  await vault.fs.writeText(setFilePath(id), setMetaToJson(meta));
  const entry: SetEntry = { id, meta, sources: [], folders: [] };
  putEntry(vault, entry);
  // The entry is already registered here, so it is announced even if writing the map fails; the
  // caller still gets that error.
  try {
    const overlay = new EditOverlay(vault);
    createMap(overlay, id, tx('总览'), name.trim() || id);
    await writePatches(vault, overlay.toPatches());
    vault.parts.noteSet(id);
  } finally {
    vault.announce();
  }
  return entry;
}

export async function deleteSet(vault: LibraryState, set: string, seen: SetContents): Promise<string | undefined> {
  if (!vault.sets.has(set)) return undefined;
  // Taken before the check and the move, so that `lateWords` has an earlier state to hold against
  // what lies in the trash.
  const listed = await cardTimes(vault, set);
  await requireSetSeen(vault, set, seen);
  const trashName = nameWithEnding(set, ` ${timeName()}`);
  const trashed = joinPath('.trash', trashName);
  await vault.fs.mkdir('.trash');
  await move(vault.fs, set, trashed);
  const late = await lateWords(vault, set, trashed, listed, seen);
  // If the folder can't go back, the set stays in the trash and the deletion is completed as
  // usual.
  if (late.length > 0 && (await isBack(vault, trashed, set))) {
    await vault.reloadPaths([set]);
    requireNone(late);
  }
  forgetSet(vault, set);
  vault.announce();
  return trashName;
}

/** Whether a set that has just gone into the trash is in its place again; what others have begun there stays. */
const isBack = async (vault: LibraryState, trashed: string, set: string): Promise<boolean> =>
  !(await isThere(vault.fs, set)) &&
  (await move(vault.fs, trashed, set).then(
    () => true,
    () => false,
  ));

export async function restoreSet(vault: LibraryState, trashName: string, set: string): Promise<SetEntry> {
  const trashed = joinPath('.trash', trashName);
  // Both checks come before the move, so a refusal leaves the trash and the library as they were.
  if (!(await isThere(vault.fs, trashed))) throw new VaultError(tx('回收站里找不到这个集合'));
  if (await isThere(vault.fs, set)) throw new VaultError(tx('已经有叫「{set}」的集合了，没有放回去', { set }));
  await move(vault.fs, trashed, set);
  return importSet(vault, set);
}

/** Takes in a set folder that was put into the library by other means. */
export async function importSet(vault: LibraryState, set: string): Promise<SetEntry> {
  const meta = await readSetMeta(vault, set);
  if (!meta) throw new VaultError(tx('集合不存在：{set}', { set }));
  await loadSet(vault, set, meta);
  vault.announce();
  return needSet(vault, set);
}

/** Writes the fields that changed since the engine last read the set's file; the others stay as they are on disk. */
export async function writeMeta(vault: LibraryState, set: string, meta: SetMeta): Promise<void> {
  // The base of a three-way merge: if it and the disk say name A, the disk has gained a card width
  // of 400 and `meta` says name B, the result has name B and width 400.
  const known = needSet(vault, set).meta;
  await changeMeta(vault, set, (disk) => mergeFields(known, disk, meta));
  vault.announce();
}

/**
 * A width of 0 or none removes the field altogether; 320 replaces whatever was there.
 */
export async function setCardWidth(vault: LibraryState, set: string, width?: number): Promise<void> {
  await changeMeta(
    vault,
    set,
    ({ cardWidth: _, ...meta }) => (width ? { ...meta, cardWidth: width } : meta) as SetMeta,
  );
  vault.announce();
}

export async function setSourceOrder(vault: LibraryState, set: string, names: readonly string[]): Promise<void> {
  // Replaces the whole order, with a copy, so that later changes to the caller's array don't reach
  // the metadata.
  await changeMeta(vault, set, (meta) => ({ ...meta, sourceOrder: [...names] }));
  vault.announce();
}
