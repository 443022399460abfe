/*
 * Deletes a set in two parts: the vault moves its files to the trash, and the lib file loses its
 * entry. Both parts are bound into one step in the shared undo list, which the window's undo and
 * the notice both carry out. The step keeps the latest trash name and place, so it can go back and
 * forth repeatedly.
 */
import { buildSetTree } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import type { SetContents, Vault } from '@lumivane/core/library';
import { refreshUndo, useAppStore } from '../../../frame/app/index.ts';
import { nextDeletion } from '../../sources/index.ts';
import { changeLib, setsByAge } from '../lib-file/change.ts';
import { type DeletionStep, setDeletions } from '../set-deletions.ts';
import { type LibPlace, putBackIntoLib, takeOutOfLib } from './lib-place.ts';
import { undoDeletion } from './undo-scope.ts';

/** The part of a set's deletion that concerns how the sets are nested. */
function libRemoval(vault: Vault, set: string) {
  let place: LibPlace | null = null;
  return {
    apply: async () => {
      place = null;
      await changeLib(vault, (lib) => {
        // The vault has already let go of the set by now, so it is added to the keys for a tree
        // that still has it.
        place = takeOutOfLib(lib, buildSetTree(lib, [...new Set([...setsByAge(vault), set])]), set);
        return place !== null;
      });
    },
    revert: async () => {
      const was = place;
      // The lib never named the set, so there is nothing to put back.
      if (!was) return;
      await changeLib(vault, (lib, tree) => {
        putBackIntoLib(lib, tree, set, was);
        return true;
      });
    },
  };
}

/** Moves a set into the trash, unless more has come into it; the shelf's undo brings it back to its place. */
export async function deleteSetWithUndo(vault: Vault, set: string, seen?: SetContents): Promise<void> {
  // Read before the deletion, while the entry is still there.
  const name = vault.sets.get(set)?.meta.name || set;
  const removal = libRemoval(vault, set);
  let trash = await vault.deleteSet(set, seen);
  if (trash === undefined) return;
  // A new deletion ends what could be redone.
  setDeletions.redo = [];
  const step: DeletionStep = {
    label: tx('删除「{name}」', { name }),
    order: nextDeletion(),
    undo: async () => {
      // Files first: if this throws, the lib is untouched and the step can be tried again.
      await vault.restoreSet(trash as string, set);
      await removal.revert();
    },
    redo: async () => {
      trash = (await vault.deleteSet(set)) ?? trash;
      await removal.apply();
    },
  };
  // Recorded before the lib is changed, so the set can be brought back even if that change fails.
  setDeletions.undo.push(step);
  refreshUndo();
  await removal.apply();
  useAppStore.getState().showToast(tx('已删除「{name}」', { name }), () => undoDeletion(step));
}
