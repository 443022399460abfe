import { type RefObject, useEffect, useEffectEvent, useRef } from 'react';

/** Milliseconds without a wheel event that end a gesture. */
const PAUSE = 120;

/**
 * One turn for each gesture of wheel or touchpad, however small: left to itself the reel snaps back from anything less
 * than half a slide. A gesture that scrolls a long text turns nothing.
 */
export function useWheelTurning(
  reel: RefObject<HTMLElement | null>,
  unreadText: (step: 1 | -1) => Element | null | undefined,
  turn: (step: 1 | -1) => void,
): void {
  const last = useRef(-Infinity);
  const onWheel = useEffectEvent((event: WheelEvent) => {
    if (event.ctrlKey || Math.abs(event.deltaY) <= Math.abs(event.deltaX)) return;
    const step = event.deltaY > 0 ? 1 : -1;
    const begins = event.timeStamp - last.current > PAUSE;
    last.current = event.timeStamp;
    if (unreadText(step)?.contains(event.target as Node)) return;
    event.preventDefault();
    if (begins) turn(step);
  });
  useEffect(() => {
    const element = reel.current;
    element?.addEventListener('wheel', onWheel, { passive: false });
    return () => element?.removeEventListener('wheel', onWheel);
  }, [reel]);
}
