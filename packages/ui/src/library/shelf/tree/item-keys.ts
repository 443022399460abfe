import type { KeyboardEvent } from 'react';
import { dissolveGroup } from '../commands.ts';
import { askInShelf } from '../open-dialog.ts';
import { toggleOpen, useShelfStore } from '../shelf-store.ts';
import { hasKids, isGroup } from './questions.ts';
import { currentShelf } from './use-shelf.ts';

/** F2 and Delete on the focused set or group; in the tree, right and left also open and close it. */
export function takeItemKey(event: KeyboardEvent, inTree = false): void {
  const key = (event.target as HTMLElement).dataset.key;
  const tree = currentShelf()?.tree;
  if (key === undefined || !tree || event.defaultPrevented) return;
  const open = useShelfStore.getState().open.has(key);
  if (event.key === 'F2') askInShelf({ kind: 'rename', key });
  else if (event.key === 'Delete' || (event.key === 'Backspace' && event.metaKey)) {
    if (isGroup(tree, key)) void dissolveGroup(key);
    else askInShelf({ kind: 'remove', key });
  } else if (inTree && hasKids(tree, key) && event.key === (open ? 'ArrowLeft' : 'ArrowRight')) toggleOpen(key);
  else return;
  event.preventDefault();
}
