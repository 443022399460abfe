import type { LibraryState } from './library-state.ts';
import type { OptimisticEdits } from './optimistic-edits.ts';
import { EditOverlay } from './overlay.ts';
import { plan } from './partial-library.ts';
import type { VaultPatch } from './types.ts';

type Mutate = (overlay: EditOverlay) => unknown;

/**
 * The changes of cards and maps that the disk may not have yet, each item's once: what is under way, what shows already,
 * and what the edits would do that wait for their turn.
 */
export function unwrittenIn(vault: LibraryState, optimistic: OptimisticEdits, waiting: Iterable<Mutate>): VaultPatch[] {
  const byItem = new Map<string, VaultPatch>();
  const add = (patches: readonly VaultPatch[]) => {
    for (const patch of patches) {
      const item = `${patch.kind} ${patch.key}`;
      const { before } = byItem.get(item) ?? patch;
      if (patch.kind !== 'source') byItem.set(item, { ...patch, before } as VaultPatch);
    }
  };
  add([...vault.underWay].flat());
  const library = new EditOverlay(vault);
  library.put([...byItem.values()]);
  optimistic.layOver(library);
  add(library.toPatches());
  for (const mutate of waiting) {
    const known = [...byItem.values()];
    try {
      add(
        plan(vault, (overlay) => {
          overlay.put(known);
          mutate(overlay);
        }).patches,
      );
    } catch {
      // It needs what has yet to be read, or has no place any more.
    }
  }
  return [...byItem.values()];
}
