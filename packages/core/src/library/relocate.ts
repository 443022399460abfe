import type { Card } from '../formats/index.ts';
import { clearHistory } from './history.ts';
import { insist, moveSourceFile } from './moving.ts';
import { joinPath } from './paths.ts';
import { changeEntry, changeMeta } from './set-meta.ts';
import { needSet, withParents } from './source-list.ts';
import { sortedFolders, sortedSources, sourceAt } from './source-scan.ts';
import type { VaultPatch } from './types.ts';
import type { Vault } from './vault.ts';
import { writePatches } from './writing.ts';

/**
 * Moves sources within their set, from one path inside it to another, and lets the cards that cite them follow.
 * After a failure the rest is still done.
 */
export async function relocate(
  vault: Vault,
  set: string,
  moves: readonly (readonly [from: string, to: string])[],
  { alreadyMoved = false } = {},
): Promise<void> {
  const moved = new Map<string, string>();
  const failures: unknown[] = [];
  for (const [from, to] of moves) {
    if (from === to) continue;
    try {
      if (!alreadyMoved) await moveSourceFile(vault.fs, joinPath(set, from), joinPath(set, to));
      moved.set(from, to);
    } catch (error) {
      failures.push(error);
    }
  }
  const sources = needSet(vault, set).sources.map(
    (entry) => sourceAt(set, moved.get(entry.path) ?? entry.path) ?? entry,
  );
  changeEntry(vault, set, { sources: sortedSources(sources) });
  for (const [from, to] of moved) followFile(vault, joinPath(set, from), joinPath(set, to));
  await repointCards(vault, set, moved).catch((error) => failures.push(error));
  if (failures.length > 0) throw failures[0];
}

/** The file's version and the steps of the history that wrote it go with it. */
function followFile(vault: Vault, from: string, to: string): void {
  const version = vault.sourceVersions.get(from);
  if (version !== undefined) vault.sourceVersions.set(to, version);
  for (const { patches } of [...vault.undoStack, ...vault.redoStack])
    for (const patch of patches) if (patch.kind === 'source' && patch.key === from) patch.key = to;
}

/** The cards are written one by one, so that as few as possible lose their source. */
async function repointCards(vault: Vault, set: string, moved: ReadonlyMap<string, string>): Promise<void> {
  const follow = <Place extends { source?: string }>(place: Place): Place => {
    const to = place.source === undefined ? undefined : moved.get(place.source);
    return to === undefined ? place : { ...place, source: to };
  };
  let failure: unknown;
  for (const [key, card] of vault.cards) {
    const cites = card.set === set && [card, ...(card.parts ?? [])].some(({ source }) => source && moved.has(source));
    if (!cites) continue;
    const after: Card = { ...follow(card), ...(card.parts && { parts: card.parts.map(follow) }) };
    clearHistory(vault);
    const patch: VaultPatch = { kind: 'card', key, before: card, after };
    await insist(() => writePatches(vault, [patch])).catch((error) => {
      failure ??= error;
    });
  }
  if (failure) throw failure;
}

/** Makes a source folder, with those above it, and lists them in the set file. */
export async function addFolder(vault: Vault, set: string, folder: string): Promise<void> {
  await vault.fs.mkdir(joinPath(set, 'sources', folder));
  const wanted = withParents(folder);
  changeEntry(vault, set, { folders: sortedFolders([...needSet(vault, set).folders, ...wanted]) });
  await changeMeta(vault, set, (meta) => {
    const missing = wanted.filter((path) => !meta.sourceFolders?.includes(path));
    return missing.length === 0 ? meta : { ...meta, sourceFolders: [...(meta.sourceFolders ?? []), ...missing] };
  });
}
