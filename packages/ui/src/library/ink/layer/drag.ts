import type { PointerEvent as ReactPointerEvent } from 'react';
import { followDrag } from '../../../kit/drag/index.ts';
import { inkTargets, keptOn, locator, type Offset, toUnits } from './targets.ts';

const THRESHOLD = 3;

export interface LayerDrag {
  /** Shows it there; null puts it back, and ends every drag that has moved it. */
  show(offset: Offset | null): void;
  drop(offset: Offset): void;
  /** It was not moved. */
  click?: () => void;
}

/** Follows a press on something in a layer, in the layer's units, as far as that stays on its page. */
export function dragInLayer(down: ReactPointerEvent<HTMLElement>, { show, drop, click }: LayerDrag): void {
  const target = inkTargets.get(down.currentTarget.closest<HTMLElement>('.ink-layer')?.dataset.inkTarget ?? '');
  if (down.button !== 0 || !target) return;
  down.stopPropagation();
  down.preventDefault();
  const { unit, at } = toUnits(target.element);
  const { left, top, width, height } = down.currentTarget.getBoundingClientRect();
  const [[x, y], [fromX, fromY]] = [at(left, top), at(down.clientX, down.clientY)];
  let offset: Offset | null = null;
  followDrag(down, {
    element: down.currentTarget,
    threshold: THRESHOLD,
    move({ clientX, clientY }) {
      const to = locator(target)(clientX, clientY);
      if (!to) return;
      offset = keptOn(target, [x, y, width / unit, height / unit], [to[0] - fromX, to[1] - fromY]);
      show(offset);
    },
    done() {
      if (offset) drop(offset);
      show(null);
    },
    click,
    cancel: () => show(null),
  });
}
