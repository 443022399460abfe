/*
 * Carries out a drop: it takes the target from the store, works out the new order of names, moves
 * the source to another folder if needed and then saves the order. A failure in either step ends
 * up in a toast.
 */
import type { SourceEntry } from '@lumivane/core/library';
import { cleanErrorText, useAppStore } from '../../../frame/app/index.ts';
import { followSource } from '../follow-source.ts';
import { orderedSources, sourceSort } from '../list-order.ts';
import { type DropTarget, setDropTarget, useDropTarget } from './drag-state.ts';

/** The names of the sources in their order after the drop. */
export function orderAfterDrop(list: readonly SourceEntry[], { path, over, before, into }: DropTarget): string[] {
  const dragged = list.find((source) => source.path === path);
  const others = list.filter((source) => source !== dragged);
  if (!dragged) return others.map(({ name }) => name);
  const row = over === null ? -1 : others.findIndex((source) => source.path === over);
  const lastInFolder = others.findLastIndex((source) => (source.folder ?? '') === into);
  // Without a row, the source goes after the last one in the folder, or to the end of the list.
  // With a row: A dragged below C in A, B, C, D leaves B, C, D, so C is at 1 and A goes in at 2,
  // giving B, C, A, D.
  const at = row >= 0 ? (before ? row : row + 1) : lastInFolder >= 0 ? lastInFolder + 1 : others.length;
  return others.toSpliced(at, 0, dragged).map(({ name }) => name);
}

/** Puts the dragged source where it was let go. */
export async function dropSource(): Promise<void> {
  const { target } = useDropTarget.getState();
  setDropTarget(null);
  const { vault, set: id, showToast } = useAppStore.getState();
  const set = id === null ? undefined : vault?.sets.get(id);
  const source = set?.sources.find(({ path }) => path === target?.path);
  if (!target || !vault || !set || !source) return;
  // Worked out before the move, while the target's path still finds the source.
  const order = orderAfterDrop(orderedSources(set, sourceSort.get()), target);
  try {
    if (target.into !== (source.folder ?? '')) {
      const { path } = await vault.moveSource(set.id, source.path, target.into || undefined);
      followSource(set.id, source.path, path);
    }
    if (sourceSort.get() === 'custom') await vault.setSourceOrder(set.id, order);
  } catch (error) {
    showToast(cleanErrorText(error));
  }
}
