import { type BarMap, snapTick, type TimelineView } from '@lumivane/core/music';
import { followDrag, type Scrollable } from '../../kit/drag/index.ts';
import { currentProject, seekToTick, setTransport } from '../session/index.ts';
import { clamp, DRAG_START, useArrangeView } from '../state/index.ts';
import { clickedTick } from './clicked-tick.ts';

export type LoopPart = 'start' | 'end' | 'body';
type Range = readonly [number, number];

/** Where a ruler shows the loop, in CSS pixels. */
export interface LoopRow {
  loopY: number;
  loopH: number;
}

const HANDLE = 6;

function loopPartAt(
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
function draggedLoop(part: LoopPart | null, loop: Range | null, pressed: number, tick: number): [number, number] {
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
  const project = currentProject();
  if (project) void setTransport(project, { loop, loopOn });
}

interface Ruler {
  view: () => TimelineView;
  map: BarMap;
  layout: LoopRow;
  /** What the ruler belongs to. */
  scroll: Scrollable | null;
  /** What a click does, given the part of the loop that it hit; else it moves the playhead there. */
  click?: (part: LoopPart | null) => void;
}

/** A press on a ruler: a drag makes or changes the loop. */
export function dragLoopOnRuler(
  ruler: HTMLElement,
  { view, map, layout, scroll, click }: Ruler,
  event: PointerEvent,
): void {
  if (event.button !== 0) return;
  const tickAt = ({ clientX }: PointerEvent) => {
    const { left, width } = ruler.getBoundingClientRect();
    const { originTick, pxPerTick } = view();
    return originTick + clamp(clientX - left, 0, width) / pxPerTick;
  };
  const snapped = (at: PointerEvent) => snapTick(tickAt(at), map, view(), 'smart');
  const { loop: former, loopOn: wasOn } = useArrangeView.getState();
  const restore = () => useArrangeView.setState({ loop: former, loopOn: wasOn });
  const { left, top } = ruler.getBoundingClientRect();
  const part = loopPartAt(former, view(), layout, event.clientX - left, event.clientY - top);
  const pressed = snapped(event);
  let range: [number, number] | null = null;
  event.preventDefault();
  followDrag(event, {
    element: ruler,
    threshold: DRAG_START,
    axis: 'x',
    scroll,
    move(at) {
      const dragged = draggedLoop(part, former, pressed, snapped(at));
      if (dragged[1] > dragged[0]) range = dragged;
      else if (!part) range = null;
      if (range) useArrangeView.setState({ loop: range, loopOn: part ? wasOn : true });
      else restore();
    },
    done() {
      if (range && (!part || wasOn)) setLoopRegion(range);
    },
    click(at) {
      if (click) click(part);
      else void seekToTick(clickedTick(tickAt(at), map, view()));
    },
    cancel: restore,
  });
}
