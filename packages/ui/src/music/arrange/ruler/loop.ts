/*
 * Turns drags on the ruler into loops and playhead moves. dragLoop fixes at the press what is
 * dragged (a new range, the whole loop or one end), previews each move straight in the view state,
 * and settles the result through setLoopRegion on release. Both functions hang their listeners on
 * one AbortController, so a single abort at the end of the gesture removes them together.
 */
import { type BarMap, snapTick } from '@lumivane/core/music';
import { setLoopRegion } from '../../ruler/index.ts';
import { seekToTick } from '../../session/index.ts';
import { DRAG_START, useArrangeView } from '../../state/index.ts';

/**
 * In CSS pixels on either side of a loop end, whatever the zoom: at 0.1 px per tick it reaches 60
 * ticks.
 */
const EDGE = 6;

/** On the upper row of the ruler: draws a loop, moves it or one of its ends. A click switches it on and off. */
export function dragLoop(event: PointerEvent, map: BarMap, element: HTMLElement): void {
  const { left } = element.getBoundingClientRect();
  const tickAt = (x: number) => {
    const { originTick, pxPerTick } = useArrangeView.getState();
    return Math.max(0, originTick + (x - left) / pxPerTick);
  };
  const snap = (tick: number) => snapTick(tick, map, useArrangeView.getState(), 'smart');
  const { loop, loopOn, pxPerTick } = useArrangeView.getState();
  const pressed = tickAt(event.clientX);
  const near = (tick: number) => Math.abs(tick - pressed) * pxPerTick <= EDGE;
  const inside = loop !== null && pressed > loop[0] && pressed < loop[1];
  // The end that stays put while the other follows the pointer. The start is tested first, so in a
  // loop too short to tell its ends apart the start is the one taken.
  const fixed = loop && near(loop[0]) ? loop[1] : loop && near(loop[1]) ? loop[0] : null;
  const follow = (x: number): [number, number] => {
    if (fixed === null && inside) {
      // Only the start is snapped and the length is kept: a loop of 1920–3840 pressed at 2400 and
      // dragged to 4320 starts at 3840 and ends at 5760.
      const start = snap(Math.max(0, loop[0] + tickAt(x) - pressed));
      return [start, start + loop[1] - loop[0]];
    }
    const ends = [fixed ?? snap(pressed), snap(tickAt(x))].sort((a, b) => a - b);
    return [ends[0], ends[1]];
  };

  const listening = new AbortController();
  const { signal } = listening;
  let next: [number, number] | null = null;
  element.setPointerCapture(event.pointerId);
  element.addEventListener(
    'pointermove',
    (at) => {
      // The threshold counts only until the drag begins; after that the pointer may come back
      // close to the press.
      if (next === null && Math.abs(at.clientX - event.clientX) < DRAG_START) return;
      next = follow(at.clientX);
      useArrangeView.setState({ loop: next, loopOn: true });
    },
    { signal },
  );
  element.addEventListener(
    'pointerup',
    () => {
      listening.abort();
      if (next === null) {
        if (loop && (inside || fixed !== null)) setLoopRegion(loop, !loopOn);
        return;
      }
      // Both ends can snap to the same tick, and such an empty range clears the loop.
      if (next[1] > next[0]) setLoopRegion(next, true);
      else setLoopRegion(null, false);
    },
    { signal },
  );
  element.addEventListener(
    'pointercancel',
    () => {
      listening.abort();
      useArrangeView.setState({ loop, loopOn });
    },
    { signal },
  );
}

/** On the bar numbers: the playhead follows the pointer. */
export function dragPlayhead(event: PointerEvent, map: BarMap, element: HTMLElement): void {
  const { left, width } = element.getBoundingClientRect();
  const listening = new AbortController();
  const { signal } = listening;
  let last: number | null = null;
  const seek = ({ clientX }: PointerEvent) => {
    const view = useArrangeView.getState();
    const x = Math.min(width, Math.max(0, clientX - left));
    const tick = snapTick(view.originTick + x / view.pxPerTick, map, view, 'smart');
    if (tick === last) return;
    last = tick;
    void seekToTick(tick);
  };
  seek(event);
  element.setPointerCapture(event.pointerId);
  element.addEventListener('pointermove', seek, { signal });
  for (const end of ['pointerup', 'pointercancel'] as const)
    element.addEventListener(end, () => listening.abort(), { signal });
}
