/*
 * Moves the playhead with a press on the bar numbers and the drag after it. Pointer positions are
 * held within the element, turned into ticks by clickedTick and sent on as seeks; a cancelled drag
 * seeks back to where the playhead stood before.
 */
import type { BarMap } from '@lumivane/core/music';
import { followDrag } from '../../../kit/drag/index.ts';
import { clickedTick } from '../../ruler/index.ts';
import { currentProject, seekToTick } from '../../session/index.ts';
import { clamp, currentArrangement, useArrangeView } from '../../state/index.ts';

/** On the bar numbers: the playhead follows the pointer. */
export function dragPlayhead(event: PointerEvent, map: BarMap, element: HTMLElement): void {
  const former = currentProject()?.playhead.read().tick ?? 0;
  let last: number | null = null;
  const seek = ({ clientX }: PointerEvent) => {
    const { left, width } = element.getBoundingClientRect();
    const view = useArrangeView.getState();
    const tick = clickedTick(view.originTick + clamp(clientX - left, 0, width) / view.pxPerTick, map, view);
    // Many pointer moves land on the same tick, which needs no second seek.
    if (tick === last) return;
    last = tick;
    void seekToTick(tick);
  };
  followDrag(event, {
    element,
    axis: 'x',
    scroll: currentArrangement(),
    move: seek,
    cancel: () => void seekToTick(former),
  });
  seek(event);
}
