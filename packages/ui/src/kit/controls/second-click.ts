/** In milliseconds and pixels, as most systems have it. */
const DOUBLE_CLICK = 500;
const MOST_MOVEMENT = 8;

/**
 * For what a single click opens: many people click twice, and would press whatever has just appeared there. Times are
 * those of the events, since a page that is being drawn hears them late.
 */
export function swallowSecondClick(first: MouseEvent): void {
  // One without a count comes from the keyboard.
  if (first.detail === 0) return;
  const listening = new AbortController();
  let pressed = false;
  const hear = (event: MouseEvent) => {
    if (event.type === 'pointerdown') {
      const moved = Math.hypot(event.clientX - first.clientX, event.clientY - first.clientY);
      if (pressed || event.timeStamp - first.timeStamp > DOUBLE_CLICK || moved > MOST_MOVEMENT)
        return listening.abort();
      pressed = true;
    } else if (pressed) event.preventDefault();
    if (pressed) event.stopImmediatePropagation();
  };
  for (const type of ['pointerdown', 'mousedown', 'pointerup', 'mouseup', 'click', 'dblclick'] as const)
    window.addEventListener(type, hear, { capture: true, signal: listening.signal });
}
