/*
 * Renames sources and runs undo and redo for all steps. A rename carries no patches:
 * `renameSource` pushes a step with a `renamed` record, and `revertAny` hands that to `swapNames`,
 * which exchanges the record's two names so that the same step works in both directions. Other
 * steps go to `revertWithCards`, and after an undo `keepName` looks at each move among their
 * patches.
 */
import { tx } from '../i18n/index.ts';
import { revertWithCards } from './card-moves.ts';
import { withMovedSources } from './citations.ts';
import { VaultError } from './errors.ts';
import { pushStep } from './history.ts';
import type { LibraryState } from './library-state.ts';
import { nameTaken } from './moving.ts';
import { cleanName, isSameName, withoutReserved } from './names.ts';
import { baseName, extOf, joinPath, setOf } from './paths.ts';
import { relocate } from './relocate.ts';
import { inSources, needSet, needSource } from './source-list.ts';
import { allPatches } from './steps-aside.ts';
import type { Renaming, SourceEntry, UndoStep, VaultPatch } from './types.ts';

/** The cards, also deleted ones that an undo brings back, that cite a source of this path. */
function citing(vault: LibraryState, set: string, path: string): ReadonlySet<string> {
  // Both sides of a patch are needed, since a deleted card may be found only in `before`.
  const past = allPatches(vault).flatMap((patch) =>
    patch.kind === 'card' ? [patch.before, patch.after].map((card) => [patch.key, card] as const) : [],
  );
  // Mapping the path to itself turns `withMovedSources` into a test of whether a card cites it.
  const same = new Map([[path, path]]);
  const all = [...vault.cards, ...past].filter(([, card]) => card?.set === set && withMovedSources(card, same));
  return new Set(all.map(([key]) => key));
}

/**
 * Looks through the whole set, not just the folder. `source` must be the listed entry itself, as a
 * copy of it would count as its own namesake.
 */
const hasNamesake = (vault: LibraryState, source: SourceEntry, name: string): boolean =>
  needSet(vault, source.set).sources.some((other) => other !== source && isSameName(other.name, name));

const pathNamed = ({ folder }: SourceEntry, name: string): string => joinPath('sources', folder ?? '', name);

export function renameSource(
  vault: LibraryState,
  set: string,
  path: string,
  newName: string,
  isStep: boolean,
): Promise<SourceEntry> {
  return inSources(vault, set, async () => {
    const source = needSource(vault, set, path);
    const ext = extOf(source.name);
    let stem = withoutReserved(newName);
    // A typed extension is not doubled: for `paper.pdf`, typing `Draft.PDF` leaves the stem
    // `Draft` and gives `Draft.pdf`. The source keeps its extension and so its kind.
    if (ext && stem.toLowerCase().endsWith(`.${ext}`)) stem = stem.slice(0, -ext.length - 1).trim();
    if (stem === '' || stem.startsWith('.')) throw new VaultError(tx('名字不能为空，也不能以点开头'));
    const wanted = ext ? `${stem}.${ext}` : stem;
    const name = cleanName(wanted);
    if ([name, wanted].includes(source.name)) return source;
    if (hasNamesake(vault, source, name)) throw nameTaken(name);
    const to = pathNamed(source, name);
    // Filled in before the move, while the list and the cards still show who else had the old name
    // and which cards already cite the new path.
    const renamed: Renaming = {
      file: joinPath(set, to),
      name,
      other: source.name,
      isShared: hasNamesake(vault, source, source.name),
      namesakes: citing(vault, set, to),
    };
    try {
      await relocate(vault, set, [[path, to]]);
    } finally {
      // Cards that could not follow yet do so later.
      const isThere = vault.sets.get(set)?.sources.some((entry) => entry.path === to);
      // Pushed even when `relocate` threw, as long as the source is listed at its new path, so
      // that the rename can still be undone.
      if (isStep && isThere) pushStep(vault, { label: tx('给原文改名'), origin: 'user', patches: [], renamed });
      vault.announce();
    }
    return needSource(vault, set, to);
  });
}

/** Gives the source its other name, wherever it is by now. What stands in the way of that never bars the steps before. */
async function swapNames(vault: LibraryState, step: UndoStep, renamed: Renaming, redo: boolean): Promise<UndoStep> {
  const { file, other, isShared } = renamed;
  const set = setOf(file);
  const path = file.slice(set.length + 1);
  return inSources(vault, set, async () => {
    const source = vault.sets.get(set)?.sources.find((entry) => entry.path === path);
    // An undo may bring back a name that was shared before the rename; a redo never takes a name
    // in use.
    const isTaken = source && (redo || !isShared) && hasNamesake(vault, source, other);
    if (!source || isTaken) {
      vault.skipStep(redo);
      throw source ? nameTaken(other) : new VaultError(tx('找不到原文：{path}', { path: baseName(file) }));
    }
    // Another window may have given it that name already.
    const hasName = baseName(file) === other;
    try {
      await relocate(vault, set, [[path, pathNamed(source, other)]]);
    } finally {
      // Nothing here writes `renamed.file`, so a changed value shows that the move got through,
      // even if `relocate` threw later.
      if (hasName || renamed.file !== file) {
        // After undoing `a.pdf` to `b.pdf`, `other` becomes `b.pdf` and `name` becomes `a.pdf`,
        // ready for the redo.
        renamed.other = hasName ? renamed.name : baseName(file);
        renamed.name = other;
        vault.steps.turnOver(redo, vault.nextSeq());
      }
      vault.announce();
    }
    return step;
  });
}

/** A source that was renamed in the set that it came to keeps that name when it goes back. */
async function keepName(vault: LibraryState, { key, before, after }: VaultPatch): Promise<void> {
  // A base name in `after` that differs from the one in `key` tells of a rename since the move.
  const [set, name] = [setOf(before as string), baseName(after as string)];
  if (name === baseName(key)) return;
  await inSources(vault, set, async () => {
    const source = vault.sets.get(set)?.sources.find(({ path }) => joinPath(set, path) === before);
    if (!source || hasNamesake(vault, source, name)) return;
    await relocate(vault, set, [[source.path, pathNamed(source, name)]]);
  });
}

/** Undo or redo of any step. */
export async function revertAny(vault: LibraryState, redo: boolean, seen: number): Promise<UndoStep | undefined> {
  const next = (redo ? vault.redoStack : vault.undoStack).at(-1);
  if (next?.renamed) return swapNames(vault, next, next.renamed, redo);
  const step = await revertWithCards(vault, redo, seen);
  // Only an undo needs this, and only once the file is back at `before`, where `keepName` looks
  // for it.
  for (const patch of [...((!redo && step?.patches) || [])]) if (patch.kind === 'move') await keepName(vault, patch);
  return step;
}
