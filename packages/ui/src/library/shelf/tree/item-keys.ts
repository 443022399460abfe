/*
 * Turns a key press on a focused row into a rename, a removal or a toggle, using the `data-key` of
 * the pressed element and the shelf as it stands at that moment.
 */
import type { KeyboardEvent } from 'react';
import { waitsToOpen } from '../../../frame/app/index.ts';
import { dissolveGroup } from '../commands.ts';
import { askInShelf } from '../open-dialog.ts';
import { toggleOpen, useShelfStore } from '../shelf-store.ts';
import { hasKids, isGroup } from './questions.ts';
import { currentShelf } from './use-shelf.ts';

/** F2 and Delete on the focused set or group; in the tree, right and left also open and close it. */
export function takeItemKey(event: KeyboardEvent, inTree = false): void {
  const key = (event.target as HTMLElement).dataset.key;
  if (key === undefined || event.defaultPrevented) return;
  // If the press has to wait, the callback starts over, so tree and open state are read afresh.
  if (waitsToOpen(() => takeItemKey(event, inTree))) return;
  const tree = currentShelf()?.tree;
  if (!tree) return;
  const open = useShelfStore.getState().open.has(key);
  if (event.key === 'F2') askInShelf({ kind: 'rename', key });
  else if (event.key === 'Delete' || (event.key === 'Backspace' && event.metaKey)) {
    // A group is dissolved at once, while a set goes through a dialog.
    if (isGroup(tree, key)) void dissolveGroup(key);
    else askInShelf({ kind: 'remove', key });
  } else if (inTree && hasKids(tree, key) && event.key === (open ? 'ArrowLeft' : 'ArrowRight')) toggleOpen(key);
  else return;
  // Reached only by keys that were used; the others keep their default effect.
  event.preventDefault();
}
