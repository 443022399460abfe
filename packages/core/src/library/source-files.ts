import { tx } from '../i18n/index.ts';
import { sourceIdOf } from './citations.ts';
import { withSource } from './crossing.ts';
import { VaultError } from './errors.ts';
import { pushStep } from './history.ts';
import type { LibraryState } from './library-state.ts';
import { moveSourceFile, timeName } from './moving.ts';
import { cleanName, freeFileName, isSameName, nameWithEnding } from './names.ts';
import { baseName, joinPath, parentOf } from './paths.ts';
import { isThere, listWell, removeEmptyFolder } from './reading.ts';
import { addFolder } from './relocate.ts';
import { changeMeta } from './set-meta.ts';
import { sourceKindOf } from './source-kinds.ts';
import {
  addEntries,
  assertTakesFiles,
  dropEntry,
  folderPath,
  inSources,
  listSources,
  needSet,
  needSource,
  noteAdded,
  noteAgents,
} from './source-list.ts';
import { sourceAt } from './source-scan.ts';
import { setSourceStepsAside, takeSourceStepsBack } from './steps-aside.ts';
import type { SourceEdits, SourceEntry } from './types.ts';
import { writeMerged, writeSourceFile } from './writing.ts';

function newEntry(set: string, name: string, folder?: string): SourceEntry {
  const entry = sourceAt(set, joinPath('sources', folderPath(folder), name));
  if (!entry) throw new VaultError(tx('暂不支持的格式：{name}', { name }));
  return entry;
}

const namesIn = (vault: LibraryState, set: string) => vault.sets.get(set)?.sources.map((source) => source.name) ?? [];

/**
 * The name for a new source, or a variant of it that no source of the set has. Cards go on citing one that was deleted or
 * put into another set, and would take the new one for it.
 */
export function freeSourceName(vault: LibraryState, set: string, name: string): string {
  const quotes = vault.known
    .allCards()
    .flatMap((card) => [
      ...(card.set === set ? [card, ...(card.parts ?? [])] : []),
      ...(card.origin?.set === set ? [card.origin] : []),
    ]);
  const cited = quotes.flatMap(({ source }) => (source ? [baseName(source)] : []));
  return freeFileName(cleanName(name), [...namesIn(vault, set), ...cited]);
}

/** A file that comes into a set. `write` puts it at the library path it is given; false when that is taken. */
export interface NewSource {
  name: string;
  write(path: string): Promise<unknown>;
  fromAgent?: boolean;
}

/** Takes in files side by side. Tells of each what became of it. */
export function addSources(
  vault: LibraryState,
  set: string,
  files: readonly NewSource[],
  folder?: string,
): Promise<PromiseSettledResult<SourceEntry>[]> {
  return inSources(vault, set, async () => {
    needSet(vault, set);
    await assertTakesFiles(vault, set);
    // Files may lie there that this window has not heard of.
    const there = await listWell(vault.fs, joinPath(set, 'sources', folderPath(folder)));
    const taken = [...namesIn(vault, set), ...there.map((entry) => entry.name)];
    function nameFor({ name }: NewSource): string {
      const free = freeFileName(cleanName(name), taken);
      taken.push(free);
      return free;
    }
    const firstNames = files.map((file) => (sourceKindOf(file.name) ? nameFor(file) : ''));
    const own = firstNames.filter((name, at) => name && !files[at]!.fromAgent);
    await noteAdded(vault, set, own);
    async function add(file: NewSource, at: number): Promise<SourceEntry> {
      const { name: fileName, write, fromAgent } = file;
      const firstName = firstNames[at];
      if (!firstName) throw new VaultError(tx('暂不支持的格式：{fileName}', { fileName }));
      for (let name = firstName; ; name = nameFor(file)) {
        const entry = newEntry(set, name, folder);
        if (fromAgent) await noteAgents(vault, set, name);
        else if (name !== firstName) await noteAdded(vault, set, [name]);
        // Another window or the sync may have put a file there meanwhile.
        if ((await write(joinPath(set, entry.path))) !== false) return entry;
      }
    }
    const results = await Promise.allSettled(files.map(add));
    const added = results.flatMap((result) => (result.status === 'fulfilled' ? result.value : []));
    // Where others have deleted the set meanwhile, nobody would find them.
    if (!vault.sets.has(set)) for (const { path } of added) await vault.fs.remove(joinPath(set, path));
    needSet(vault, set);
    if (added.length > 0) {
      addEntries(vault, set, added);
      vault.announce();
    }
    // Nobody knows how far a write came that failed on the way.
    if (results.some((result) => result.status === 'rejected' && !(result.reason instanceof VaultError)))
      await listSources(vault, set);
    return results;
  });
}

/** Takes in one file. */
export async function addSource(
  vault: LibraryState,
  set: string,
  name: string,
  write: NewSource['write'],
  folder?: string,
  fromAgent?: boolean,
): Promise<SourceEntry> {
  const [result] = await addSources(vault, set, [{ name, write, fromAgent }], folder);
  if (result!.status === 'rejected') throw result!.reason;
  return result!.value;
}

export const importSource = (
  vault: LibraryState,
  set: string,
  fileName: string,
  bytes: Uint8Array,
  folder?: string,
  fromAgent?: boolean,
) => addSource(vault, set, fileName, (path) => vault.fs.writeBinary(path, bytes, true), folder, fromAgent);

/** Registers a file that was written into the set's sources by other means. */
export function adoptSource(vault: LibraryState, set: string, name: string, folder?: string): Promise<SourceEntry> {
  return inSources(vault, set, async () => {
    needSet(vault, set);
    const entry = newEntry(set, name, folder);
    const path = joinPath(set, entry.path);
    if (!needSet(vault, set).sources.some((source) => source.path === entry.path)) {
      await assertTakesFiles(vault, set);
      // That is worth no error: the file is there by now.
      await noteAdded(vault, set, [name]).catch(() => {});
      addEntries(vault, set, [entry]);
    }
    vault.noteSourceChange(path);
    vault.announce();
    return entry;
  });
}

/** Writes over the source of that name, in whatever folder it is, or adds one. */
export function writeSource(
  vault: LibraryState,
  set: string,
  name: string,
  bytes: Uint8Array,
  folder?: string,
): Promise<SourceEntry> {
  return inSources(vault, set, async () => {
    const known = needSet(vault, set).sources.find((source) => source.name === name);
    const entry = known ?? newEntry(set, freeFileName(cleanName(name), namesIn(vault, set)), folder);
    if (!known) {
      await assertTakesFiles(vault, set);
      await noteAdded(vault, set, [entry.name]);
    }
    await writeSourceFile(vault, joinPath(set, entry.path), bytes);
    if (!known) addEntries(vault, set, [entry]);
    vault.announce();
    return entry;
  });
}

export async function recordSourceEdit(
  vault: LibraryState,
  set: string,
  path: string,
  edits: SourceEdits,
): Promise<void> {
  if (edits.steps.length === 0) return;
  const key = joinPath(set, path);
  await writeMerged(vault, key, edits.apply, edits);
  for (const { label, merge } of edits.steps)
    pushStep(vault, { label, origin: 'user', patches: [{ kind: 'source', key, before: null, after: null, merge }] });
  vault.announce();
}

export function deleteSource(vault: LibraryState, set: string, path: string): Promise<string> {
  return inSources(vault, set, async () => {
    const source = needSource(vault, set, path);
    // Below its folder's name: from the trash it goes back there, where its cards look for it.
    const trash = joinPath('.trash', nameWithEnding(set, ` 原文 ${timeName()}`), source.folder ?? '', source.name);
    await moveSourceFile(vault.fs, joinPath(set, path), trash);
    const entry = needSet(vault, set);
    const seat = { added: entry.meta.sourceAdded?.[source.name], id: sourceIdOf(entry, path), index: -1 };
    vault.whereabouts.noteSeat(trash, seat);
    setSourceStepsAside(vault, joinPath(set, path), trash);
    dropEntry(vault, source);
    vault.noteSourceChange(joinPath(set, path));
    vault.announce();
    return trash;
  });
}

/** When the file came into the trash, as its folder there says. */
const deletionTime = (trashPath: string): string => /\d{4}-\d\d-\d\dT[\d-]+Z/.exec(trashPath)?.[0] ?? '';

export function restoreSource(vault: LibraryState, set: string, trashPath: string, path: string): Promise<SourceEntry> {
  return inSources(vault, set, async () => {
    const name = baseName(path);
    const entry = sourceAt(set, path) ?? newEntry(set, name);
    const { sources, meta } = needSet(vault, set);
    // In folders that came from elsewhere others may have had that name all along.
    const cameSince = (other: string) =>
      (meta.sourceAdded?.[other] ?? '').replace(/[:.]/g, '-') >= deletionTime(trashPath);
    const taken =
      sources.some((source) => isSameName(source.name, name) && cameSince(source.name)) ||
      (await isThere(vault.fs, joinPath(set, path)));
    if (taken) throw new VaultError(tx('已经有叫「{name}」的原文了，没有放回去', { name }));
    if (entry.folder && !needSet(vault, set).folders.includes(entry.folder)) await addFolder(vault, set, entry.folder);
    // What the set says of the name then is about another source, which is gone as well.
    const seat = vault.whereabouts.seatAt(trashPath) ?? { index: -1, id: '' };
    const isForgotten = seat.added !== undefined && meta.sourceAdded?.[name] === undefined;
    if (isForgotten || cameSince(name)) await changeMeta(vault, set, (now) => withSource(now, name, seat));
    await moveSourceFile(vault.fs, trashPath, joinPath(set, path));
    takeSourceStepsBack(vault, trashPath, joinPath(set, path));
    for (let folder = parentOf(trashPath); folder.startsWith('.trash/'); folder = parentOf(folder))
      if (!(await removeEmptyFolder(vault.fs, folder).catch(() => false))) break;
    addEntries(vault, set, [entry]);
    vault.announce();
    return entry;
  });
}
