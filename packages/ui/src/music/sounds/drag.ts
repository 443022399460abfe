/*
 * Carries an entry from a list to the lanes by pointer. A press with the main button just sets up
 * listeners on the window; the ghost appears once the pointer has moved LIST_DRAG_START pixels.
 * From then on each move asks the current arrangement what lies below and marks what `landing`
 * makes of it. Release, cancel, and Escape during a drag go through `end`.
 */
import { swallowNextClick } from '../../kit/controls/index.ts';
import { currentArrangement, type DropTarget, LIST_DRAG_START } from '../state/index.ts';

interface LaneDrag {
  /** Shown beside the pointer. */
  name: string;
  /** Where it would land for the place under the pointer; null where it can't. */
  landing(target: DropTarget | null): DropTarget | null;
  drop(target: DropTarget): void;
}

/** Drags something from a list onto the lanes. A press that doesn't move stays a click. */
export function dragToLanes(event: PointerEvent, { name, landing, drop }: LaneDrag): void {
  if (event.button !== 0) return;
  const { clientX, clientY, pointerId } = event;
  const listening = new AbortController();
  const options = { capture: true, signal: listening.signal };
  let ghost: HTMLElement | null = null;
  let target: DropTarget | null = null;

  const end = () => {
    // The listeners share this signal, so one abort removes them all.
    listening.abort();
    // Without a ghost the press was a plain click, which must go through unswallowed.
    if (!ghost) return;
    ghost.remove();
    currentArrangement()?.setDropTarget(null);
    swallowNextClick();
  };
  const onMove = (move: PointerEvent) => {
    if (move.pointerId !== pointerId) return;
    if (!ghost) {
      if (Math.hypot(move.clientX - clientX, move.clientY - clientY) < LIST_DRAG_START) return;
      ghost = document.createElement('div');
      ghost.className = 'mu-lib-ghost';
      ghost.textContent = name;
      document.body.append(ghost);
    }
    ghost.style.translate = `${move.clientX + 10}px ${move.clientY + 8}px`;
    const lanes = currentArrangement();
    target = landing(lanes?.dropAt(move.clientX, move.clientY) ?? null);
    lanes?.setDropTarget(target);
  };
  window.addEventListener('pointermove', onMove, options);
  window.addEventListener(
    'pointerup',
    () => {
      end();
      // Stays null until a drag has begun, so a plain click drops nothing.
      if (target) drop(target);
    },
    options,
  );
  window.addEventListener('pointercancel', end, options);
  window.addEventListener(
    'keydown',
    (key) => {
      if (key.key !== 'Escape' || !ghost) return;
      key.preventDefault();
      // Keeps later key handlers from acting on the same Escape.
      key.stopImmediatePropagation();
      end();
    },
    options,
  );
}
