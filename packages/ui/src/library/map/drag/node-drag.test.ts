/*
 * Runs `nodeDrag` and `watchPresses` together on one stage, with everything else stubbed, to see
 * which of them claims a short touch.
 */
import { expect, it, vi } from 'vitest';
import { watchPresses } from '../presses/presses.ts';
import { type NodeDragOptions, nodeDrag } from './node-drag.ts';

it('takes a card that a finger moves a little for no tap', () => {
  const stage = document.body.appendChild(document.createElement('div'));
  // The events below are made by hand, so there is no active pointer to capture.
  stage.setPointerCapture = () => {};
  const onDrop = vi.fn(async () => {});
  const drag = nodeDrag({
    stage,
    camera: {},
    scene: { arrangement: {}, hold() {}, carry() {}, drop() {} },
    finder: { dropTargetAt() {}, record: () => ({ group: [] }), dragPositionAt: () => ({ x: 0, y: 0 }) },
    marks: { show() {}, clear() {} },
    nodeAt: () => ({ box: {}, parent: null }),
    onDrop,
  } as unknown as NodeDragOptions);
  const onTap = vi.fn();
  const stop = watchPresses(stage, { nodeOf: () => 'n', busy: drag.busy, onTap, onLongPress() {} });
  const move = (type: string, clientX: number) =>
    stage.dispatchEvent(
      new PointerEvent(type, { bubbles: true, isPrimary: true, pointerId: 1, pointerType: 'touch', clientX }),
    );
  // The counts add up over both rounds: without movement one tap and no drop, [1, 0]; then 6 px,
  // past the threshold of 4, adds a drop and no tap, [1, 1].
  for (const way of [0, 6]) {
    move('pointerdown', 0);
    move('pointermove', way);
    move('pointerup', way);
    expect([onTap, onDrop].map(({ mock }) => mock.calls.length)).toEqual([1, way && 1]);
  }
  stop();
  drag.stop();
});
