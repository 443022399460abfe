/*
 * Places a dialog next to the recorded pointer position, over a backdrop that closes it when
 * pressed. It is first rendered hidden, then measured and moved inside the window.
 */
import { type ReactNode, useLayoutEffect, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { useFocusInside } from '../../../kit/controls/index.ts';
import { clamp, closeMixerPopover, useMixerPopover } from '../../state/index.ts';

/**
 * Pixels kept both from the pointer and from the edges of the window.
 */
const MARGIN = 8;

/** A popover beside the place from which it was opened. */
export function MixerPopover({ titleId, children }: { titleId: string; children: ReactNode }) {
  const at = useMixerPopover((popover) => popover.at);
  const box = useRef<HTMLDivElement>(null);
  const [place, setPlace] = useState<{ left: number; top: number } | null>(null);
  useFocusInside(box);
  // A layout effect runs before the browser paints, so the jump from the corner to the final place
  // is never seen.
  useLayoutEffect(() => {
    const { width, height } = box.current!.getBoundingClientRect();
    // With 1920 px of room, a 300 px box opened at 1900 lands at 1612. The outer `max` keeps the
    // start of a box larger than the window in view.
    const inside = (from: number, size: number, room: number) =>
      Math.max(MARGIN, clamp(from + MARGIN, MARGIN, room - size - MARGIN));
    setPlace({ left: inside(at.x, width, innerWidth), top: inside(at.y, height, innerHeight) });
  }, [at]);
  return createPortal(
    // biome-ignore lint/a11y/noStaticElementInteractions: the backdrop only repeats what Escape does
    <div
      className="menu-backdrop mu-mx-back"
      onMouseDown={(event) => {
        if (event.target === event.currentTarget) closeMixerPopover();
      }}
      onContextMenu={(event) => event.preventDefault()}
    >
      <div
        ref={box}
        className="menu glass mu-mx-pop"
        role="dialog"
        aria-labelledby={titleId}
        tabIndex={-1}
        style={place ?? { left: 0, top: 0, visibility: 'hidden' }}
        onKeyDown={(event) => event.stopPropagation()}
      >
        {children}
      </div>
    </div>,
    document.body,
  );
}
