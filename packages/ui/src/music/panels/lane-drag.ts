import { swallowNextClick } from '../../kit/controls/index.ts';
import { currentArrangement, type DropTarget, LIST_DRAG_START } from '../state/index.ts';

interface LaneDrag {
  /** Shown beside the pointer. */
  name: string;
  /** Where it would land for the place under the pointer; null where it can't. */
  landing(target: DropTarget | null): DropTarget | null;
  drop(target: DropTarget, startBar: number): void;
}

/** Drags something from a list onto the lanes. A press that hardly moves stays a click. */
export function dragToLanes(event: PointerEvent, { name, landing, drop }: LaneDrag): void {
  if (event.button !== 0) return;
  const { pointerId, clientX, clientY } = event;
  const listening = new AbortController();
  const options = { capture: true, signal: listening.signal };
  let ghost: HTMLElement | null = null;
  let place: { target: DropTarget; startBar: number } | null = null;
  const end = () => {
    listening.abort();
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
      ghost.className = 'mu-lane-ghost';
      ghost.textContent = name;
      document.body.append(ghost);
    }
    ghost.style.translate = `${move.clientX + 10}px ${move.clientY + 8}px`;
    const lanes = currentArrangement();
    const target = lanes && landing(lanes.dropAt(move.clientX, move.clientY));
    place = target ? { target, startBar: lanes.barAtPage(move.clientX) } : null;
    lanes?.setDropTarget(place?.target ?? null);
  };
  const onUp = (up: PointerEvent) => {
    if (up.pointerId !== pointerId) return;
    end();
    if (ghost && place) drop(place.target, place.startBar);
  };
  const onKey = (key: KeyboardEvent) => {
    if (key.key !== 'Escape') return;
    key.preventDefault();
    key.stopImmediatePropagation();
    end();
  };
  window.addEventListener('pointermove', onMove, options);
  window.addEventListener('pointerup', onUp, options);
  window.addEventListener('pointercancel', end, options);
  window.addEventListener('keydown', onKey, options);
}
