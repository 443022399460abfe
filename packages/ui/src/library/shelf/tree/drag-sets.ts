import type { SetKey } from '@lumivane/core/formats';
import { type DragEvent, type DragEventHandler, useState } from 'react';
import { moveKeys } from '../commands.ts';
import { useShelfStore } from '../shelf-store.ts';
import { isWithin } from './questions.ts';
import { currentShelf } from './use-shelf.ts';

const TYPE = 'application/x-lumivane-sets';

/** What is being dragged; while it moves, the event itself doesn't tell. */
let dragged: SetKey[] = [];

/** Makes an element drag a set or group, with whatever else is picked when it is. */
export const draggedKey = (key: SetKey) => ({
  draggable: true,
  onDragStart: (event: DragEvent) => {
    const pressed = document.elementFromPoint(event.clientX, event.clientY);
    // A press on its menu button means the menu, though the hand may not hold still.
    if (pressed?.closest('[aria-haspopup]')) return event.preventDefault();
    const { picked } = useShelfStore.getState();
    dragged = picked.includes(key) ? [...picked] : [key];
    event.dataTransfer.setData(TYPE, key);
    event.dataTransfer.effectAllowed = 'move';
  },
  onDragEnd: () => {
    dragged = [];
  },
});

function takes(target: SetKey | null): boolean {
  const shelf = currentShelf();
  if (!shelf || dragged.length === 0 || (target !== null && !shelf.canKids(target))) return false;
  const { tree } = shelf;
  return dragged.some((key) => (tree.parent.get(key) ?? null) !== target && !isWithin(tree, target, key));
}

interface DropProps {
  onDragOver: DragEventHandler;
  onDragLeave: DragEventHandler;
  onDrop: DragEventHandler;
}

/** Lets an element take dragged sets as children of a key; null is the top level. `over` while one hovers. */
export function useSetDrop(target: SetKey | null): { over: boolean; drop: DropProps } {
  const [over, setOver] = useState(false);
  const drop: DropProps = {
    onDragOver: (event) => {
      if (!event.dataTransfer.types.includes(TYPE) || !takes(target)) return;
      event.preventDefault();
      event.dataTransfer.dropEffect = 'move';
      setOver(true);
    },
    onDragLeave: (event) => {
      if (!event.currentTarget.contains(event.relatedTarget as Node | null)) setOver(false);
    },
    onDrop: (event) => {
      setOver(false);
      if (!event.dataTransfer.types.includes(TYPE) || !takes(target)) return;
      event.preventDefault();
      void moveKeys(dragged, target);
    },
  };
  return { over, drop };
}
