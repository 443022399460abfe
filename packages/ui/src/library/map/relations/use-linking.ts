/*
 * Holds the card a link starts from and offers handlers for the stage and for the cards' handles.
 * A drag ends in `onPointerUp`, while a click leaves `from` set until the canvas calls `finish` or
 * `cancel`.
 */
import { type MouseEvent, type PointerEvent, useRef, useState } from 'react';
import type { Camera, Point } from '../../pan-zoom/index.ts';

const CLICK_DISTANCE = 5;

/** Drawing a relation: by dragging a card's handle onto another card, or by a click on the one and then on the other. */
export function useLinking(camera: Camera | undefined, onLink: (from: string, to: string) => void) {
  const [from, begin] = useState<string | null>(null);
  const line = useRef<SVGLineElement>(null);
  const pressedAt = useRef<Point>({ x: 0, y: 0 });
  const isClick = ({ clientX, clientY }: MouseEvent) =>
    Math.hypot(clientX - pressedAt.current.x, clientY - pressedAt.current.y) < CLICK_DISTANCE;
  // Linking ends in any case; a release over no card, or over the starting card, makes no link.
  const finish = (to: string | undefined) => {
    begin(null);
    if (from !== null && to !== undefined && to !== from) onLink(from, to);
  };
  return {
    from,
    line,
    begin,
    finish,
    isClick,
    cancel: () => begin(null),
    onPress({ clientX: x, clientY: y }: PointerEvent) {
      pressedAt.current = { x, y };
    },
    // Moves the line's end directly in the DOM, so that pointer moves cause no render.
    follow({ clientX, clientY }: PointerEvent) {
      if (!camera || !line.current) return;
      const { x, y } = camera.toCanvas({ x: clientX, y: clientY });
      line.current.x2.baseVal.value = x;
      line.current.y2.baseVal.value = y;
    },
    handle: (card: string) => ({
      onPointerDown(event: PointerEvent) {
        // With the pointer captured, the release reaches this handle wherever it happens.
        event.currentTarget.setPointerCapture(event.pointerId);
        begin(card);
      },
      onPointerUp(event: PointerEvent) {
        // Relies on the press having bubbled to the stage's `onPress`. A shift of 3 and 3 pixels,
        // about 4.2, is still a click; 3 and 4 make 5, a drag.
        if (isClick(event)) return;
        // Because of the capture, the event's target is the handle itself, so the card below is
        // found by position.
        const below = document.elementFromPoint(event.clientX, event.clientY);
        finish(below?.closest<HTMLElement>('.relation-node')?.dataset.card);
      },
      onPointerCancel: () => begin(null),
    }),
  };
}

export type Linking = ReturnType<typeof useLinking>;
