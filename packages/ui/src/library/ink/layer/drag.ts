import type { PointerEvent as ReactPointerEvent } from 'react';
import { toUnits } from './targets.ts';

const THRESHOLD = 3;
type Offset = [dx: number, dy: number];

/** Follows a press on something in a layer, in the layer's units. `dropped` gets null when it was only a click. */
export function dragInLayer(
  down: ReactPointerEvent<HTMLElement>,
  moved: (offset: Offset) => void,
  dropped: (offset: Offset | null) => void,
): void {
  if (down.button !== 0) return;
  down.stopPropagation();
  down.preventDefault();
  const { unit } = toUnits(down.currentTarget.closest<HTMLElement>('.ink-layer')!);
  const listening = new AbortController();
  const options = { signal: listening.signal, capture: true };
  let offset: Offset | null = null;
  const move = ({ pointerId, clientX, clientY }: PointerEvent) => {
    const [dx, dy] = [clientX - down.clientX, clientY - down.clientY];
    if (pointerId !== down.pointerId || (!offset && Math.hypot(dx, dy) < THRESHOLD)) return;
    offset = [dx / unit, dy / unit];
    moved(offset);
  };
  const end = ({ pointerId }: PointerEvent) => {
    if (pointerId !== down.pointerId) return;
    listening.abort();
    dropped(offset);
  };
  window.addEventListener('pointermove', move, options);
  window.addEventListener('pointerup', end, options);
  window.addEventListener('pointercancel', end, options);
}
