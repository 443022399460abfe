import { haptic } from '../../../kit/controls/index.ts';
import type { Point } from '../../pan-zoom/index.ts';

const FIELDS = 'button, a, input, textarea, [contenteditable="true"], .go, .fold, .grip, .body-edit, .title-edit';
/** What on a card answers presses itself. */
export const CONTROLS = `${FIELDS}, select, .nodrag`;

const MOST_MOVEMENT = 10;
const LONGEST_TAP = 500;
const TAP_QUIET = 700;
const LONG_PRESS = 520;
const LONG_QUIET = 900;

export interface PressOptions {
  /** Id of the node that an element belongs to. */
  nodeOf: (target: EventTarget | null) => string | undefined;
  /** Whether a drag or a pinch is under way. */
  busy: () => boolean;
  onTap: (node: string) => void;
  /** `node` is undefined on the empty canvas. */
  onLongPress: (node: string | undefined, at: Point) => void;
}

/**
 * Fingers and pens on a canvas: a tap acts when it is lifted, not with the browser's late click, and a long press
 * opens a menu. Gives the function that ends it.
 */
export function watchPresses(stage: HTMLElement, { nodeOf, busy, onTap, onLongPress }: PressOptions): () => void {
  const listening = new AbortController();
  const options = { capture: true, signal: listening.signal };
  let tap: { node: string; at: Point; time: number; id: number } | null = null;
  let long: { at: Point; id: number; timer: ReturnType<typeof setTimeout> } | null = null;
  let quietOnCards = 0;
  let quiet = 0;
  let menuOpened = false;

  const isOn = (target: EventTarget | null, selector: string) =>
    target instanceof Element && target.closest(selector) !== null;
  const far = (event: PointerEvent, { x, y }: Point) =>
    Math.hypot(event.clientX - x, event.clientY - y) > MOST_MOVEMENT;
  const forgetLong = () => {
    clearTimeout(long?.timer);
    long = null;
  };

  const onDown = (event: PointerEvent) => {
    forgetLong();
    tap = null;
    menuOpened = false;
    if (event.pointerType === 'mouse' || !event.isPrimary) return;
    const { target, pointerId: id, timeStamp: time } = event;
    const at = { x: event.clientX, y: event.clientY };
    const node = nodeOf(target);
    if (node !== undefined && !isOn(target, CONTROLS) && !busy()) tap = { node, at, time, id };
    if (isOn(target, FIELDS)) return;
    const timer = setTimeout(() => {
      long = null;
      if (busy()) return;
      tap = null;
      quiet = performance.now() + LONG_QUIET;
      menuOpened = true;
      haptic('long');
      onLongPress(node, at);
    }, LONG_PRESS);
    long = { at, id, timer };
  };
  const onMove = (event: PointerEvent) => {
    if (long?.id === event.pointerId && far(event, long.at)) forgetLong();
  };
  /** By the time the pointer is lifted, its drag is over. */
  const onMoved = () => {
    if (busy()) tap = null;
  };
  const onUp = (event: PointerEvent) => {
    if (long?.id === event.pointerId) forgetLong();
    const began = tap;
    if (began?.id !== event.pointerId) return;
    tap = null;
    if (busy() || far(event, began.at) || event.timeStamp - began.time > LONGEST_TAP) return;
    quietOnCards = performance.now() + TAP_QUIET;
    onTap(began.node);
  };
  const onCancel = () => {
    tap = null;
    forgetLong();
  };
  const onClick = (event: MouseEvent) => {
    const now = performance.now();
    const tapped = now < quietOnCards && nodeOf(event.target) !== undefined && !isOn(event.target, CONTROLS);
    if (tapped) quietOnCards = 0;
    if (!tapped && now >= quiet) return;
    event.preventDefault();
    event.stopPropagation();
  };

  stage.addEventListener('pointerdown', onDown, options);
  stage.addEventListener('pointermove', onMove, options);
  stage.addEventListener('pointermove', onMoved, { signal: listening.signal });
  stage.addEventListener('pointerup', onUp, options);
  stage.addEventListener('pointercancel', onCancel, options);
  stage.addEventListener('click', onClick, options);
  // Else the lifted finger counts as a press of the mouse, beside the menu that it opened.
  stage.addEventListener('touchend', (event) => menuOpened && event.preventDefault(), { ...options, passive: false });
  listening.signal.addEventListener('abort', forgetLong);
  return () => listening.abort();
}
