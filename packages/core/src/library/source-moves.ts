/*
 * Moves one source to another folder of its set or into another set. Within a set the file is
 * relocated in a turn of `inSources`; between sets a single history step carries the file's move
 * together with the changes to its cards. Both return the entry as it is listed at the new place.
 */
import { tx } from '../i18n/index.ts';
import { cardsFollowing, namesQuoted } from './card-moves.ts';
import { record } from './history.ts';
import type { LibraryState } from './library-state.ts';
import { freeFileName } from './names.ts';
import { joinPath } from './paths.ts';
import { copyPicturesOf } from './pictures.ts';
import { listWell } from './reading.ts';
import { addFolder, relocate } from './relocate.ts';
import { assertTakesFiles, folderPath, inSources, needSet, needSource } from './source-list.ts';
import type { Origin, SourceEntry } from './types.ts';

export function moveSource(vault: LibraryState, set: string, path: string, target?: string): Promise<SourceEntry> {
  return inSources(vault, set, async () => {
    const source = needSource(vault, set, path);
    const folder = folderPath(target);
    // An empty target means `sources` itself, which needs no folder.
    if (folder && !needSet(vault, set).folders.includes(folder)) await addFolder(vault, set, folder);
    const to = joinPath('sources', folder, source.name);
    await relocate(vault, set, [[path, to]]);
    vault.announce();
    // Looked up again because `source` still names the old path.
    return needSource(vault, set, to);
  });
}

/** Takes the cards that were cut from the source along, with all that belongs to them, as one step to undo. */
export async function moveSourceToSet(
  vault: LibraryState,
  set: string,
  path: string,
  target: string,
  folder?: string,
  origin: Origin = 'user',
): Promise<SourceEntry> {
  const source = needSource(vault, set, path);
  needSet(vault, target);
  if (set === target) return source;
  await assertTakesFiles(vault, target);
  const place = joinPath('sources', folderPath(folder));
  const there = await listWell(vault.fs, joinPath(target, place));
  // Names count from the whole target set, whatever their folder, and from unlisted files in the
  // destination folder.
  const present = [...needSet(vault, target).sources, ...there].map((entry) => entry.name);
  // Cards of a deleted source would take this one for it.
  const taken = [...present, ...namesQuoted(vault, target)];
  const to = joinPath(place, freeFileName(source.name, taken));
  await copyPicturesOf(vault, source, target, place);
  const cards = await cardsFollowing(vault, source, { set: target, path: to });
  const [before, after] = [joinPath(set, path), joinPath(target, to)];
  const label = tx('移动原文「{name}」', { name: source.name });
  // The key is the path at which the source arrives; `keepName` later compares its base name with
  // that of `after`.
  await record(vault, { label, origin, patches: [{ kind: 'move', key: after, before, after }, ...cards] });
  return needSource(vault, target, to);
}
