import type { LibraryState } from './library-state.ts';
import { moveHistory } from './moving.ts';
import { extOf, joinPath, setOf } from './paths.ts';
import { followSources } from './relocate.ts';
import { readSourceText } from './source-text.ts';

/**
 * Goes after a source that others have renamed or put into another folder while this window still had words for it.
 * `text` is what it last held. False where no file, or more than one, can be it: a file of that text that came once it
 * had gone.
 */
export async function followRenamed(vault: LibraryState, file: string, text: string): Promise<boolean> {
  await vault.reloadPaths([file]);
  const known = vault.whereabouts.knownBeside(file);
  if (!known || text.trim() === '') return false;
  const set = setOf(file);
  const same: string[] = [];
  for (const { path } of vault.sets.get(set)?.sources ?? []) {
    if (known.has(path) || extOf(path) !== extOf(file)) continue;
    if ((await readSourceText(vault, set, path)) === text) same.push(path);
  }
  if (same.length !== 1) return false;
  await moveHistory(vault.fs, file, joinPath(set, same[0]!)).catch(() => {});
  followSources(vault, set, new Map([[file.slice(set.length + 1), same[0]!]]));
  vault.announce();
  return true;
}
