import { followDrag } from '../../kit/drag/index.ts';
import { currentArrangement, type DropTarget, LIST_DRAG_START } from '../state/index.ts';

interface LaneDrag {
  /** Shown beside the pointer. */
  name: string;
  /** Where it would land for the place under the pointer; null where it can't. */
  landing(target: DropTarget | null): DropTarget | null;
  drop(target: DropTarget, startBar: number): void;
}

/** What is dragged, beside the pointer. */
export function createDragGhost(name: string) {
  const ghost = document.createElement('div');
  ghost.className = 'mu-lane-ghost';
  ghost.textContent = name;
  document.body.append(ghost);
  return {
    moveTo({ clientX, clientY }: PointerEvent) {
      ghost.style.translate = `${clientX + 10}px ${clientY + 8}px`;
    },
    remove: () => ghost.remove(),
  };
}

/** Drags something from a list onto the lanes. A press that hardly moves stays a click. */
export function dragToLanes(event: PointerEvent, { name, landing, drop }: LaneDrag): void {
  if (event.button !== 0) return;
  let ghost: ReturnType<typeof createDragGhost> | null = null;
  let place: { target: DropTarget; startBar: number } | null = null;
  const end = () => {
    ghost?.remove();
    currentArrangement()?.setDropTarget(null);
  };
  followDrag(event, {
    // The list may change meanwhile.
    element: document.body,
    threshold: LIST_DRAG_START,
    move(at) {
      ghost ??= createDragGhost(name);
      ghost.moveTo(at);
      const lanes = currentArrangement();
      const target = lanes && landing(lanes.dropAt(at.clientX, at.clientY));
      place = target ? { target, startBar: lanes.barAtPage(at.clientX) } : null;
      lanes?.setDropTarget(place?.target ?? null);
    },
    done() {
      end();
      if (place) drop(place.target, place.startBar);
    },
    cancel: end,
  });
}
