import { type BarMap, snapTick, type TimelineView } from '@lumivane/core/music';
import { currentProject, reportMusicError, seekToTick } from '../session/index.ts';
import { clamp, DRAG_START, useArrangeView } from '../state/index.ts';

export type LoopPart = 'start' | 'end' | 'body';
type Range = readonly [number, number];

/** Where a ruler shows the loop, in CSS pixels. */
export interface LoopRow {
  loopY: number;
  loopH: number;
}

const HANDLE = 6;

export function loopPartAt(
  loop: Range | null,
  { originTick, pxPerTick }: TimelineView,
  { loopY, loopH }: LoopRow,
  x: number,
  y: number,
): LoopPart | null {
  if (!loop || y < loopY - 2 || y > loopY + loopH + 2) return null;
  const [start, end] = loop.map((tick) => (tick - originTick) * pxPerTick);
  const handle = Math.min(HANDLE, (end - start) / 3);
  if (x < start - HANDLE || x > end + HANDLE) return null;
  if (x <= start + handle) return 'start';
  return x >= end - handle ? 'end' : 'body';
}

/** The loop that a drag makes, from the tick under the press to that under the pointer. */
export function draggedLoop(
  part: LoopPart | null,
  loop: Range | null,
  pressed: number,
  tick: number,
): [number, number] {
  const between = (a: number, b: number): [number, number] => (a < b ? [a, b] : [b, a]);
  if (!loop || part === null) return between(pressed, tick);
  const [start, end] = loop;
  if (part === 'start') return between(tick, end);
  if (part === 'end') return between(start, tick);
  const shift = Math.max(tick - pressed, -start);
  return [start + shift, end + shift];
}

/** Gives the song a loop region, here and in the engine. */
export function setLoopRegion(loop: [number, number] | null, loopOn = loop !== null): void {
  useArrangeView.setState({ loop, loopOn });
  currentProject()
    ?.setLoopTicks(loopOn ? loop : null)
    .catch(reportMusicError);
}

/** A press on a ruler: a click moves the playhead there, a drag makes or changes the loop. */
export function dragLoopOnRuler(
  ruler: HTMLElement,
  { view, map, layout }: { view: () => TimelineView; map: BarMap; layout: LoopRow },
  event: PointerEvent,
): void {
  if (event.button !== 0) return;
  const box = ruler.getBoundingClientRect();
  const tickAt = ({ clientX }: PointerEvent) => {
    const now = view();
    const x = clamp(clientX - box.left, 0, box.width);
    return snapTick(now.originTick + x / now.pxPerTick, map, now, 'smart');
  };
  const { loop: former, loopOn: wasOn } = useArrangeView.getState();
  const part = loopPartAt(former, view(), layout, event.clientX - box.left, event.clientY - box.top);
  const pressed = tickAt(event);
  const listening = new AbortController();
  const { signal } = listening;
  let moved = false;
  let range: [number, number] | null = null;
  event.preventDefault();
  ruler.setPointerCapture(event.pointerId);

  const move = (next: PointerEvent) => {
    moved ||= Math.abs(next.clientX - event.clientX) >= DRAG_START;
    if (!moved) return;
    const dragged = draggedLoop(part, former, pressed, tickAt(next));
    range = dragged[1] > dragged[0] ? dragged : null;
    if (range) useArrangeView.setState({ loop: range, loopOn: part ? wasOn : true });
  };
  const end = ({ type }: PointerEvent) => {
    listening.abort();
    if (!moved && type === 'pointerup') void seekToTick(pressed);
    else if (range && part && !wasOn) useArrangeView.setState({ loop: range });
    else if (range) setLoopRegion(range);
    else useArrangeView.setState({ loop: former, loopOn: wasOn });
  };
  ruler.addEventListener('pointermove', move, { signal });
  ruler.addEventListener('pointerup', end, { signal });
  ruler.addEventListener('pointercancel', end, { signal });
}
