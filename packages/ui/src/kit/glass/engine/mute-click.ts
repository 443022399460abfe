/** Keeps the user's click that ends a drag from the control. Clicks that we deliver ourselves pass. */
export function muteClick(outer: AbortSignal): void {
  const ending = new AbortController();
  const options = { capture: true, signal: AbortSignal.any([outer, ending.signal]) };
  function mute(event: MouseEvent): void {
    if (!event.isTrusted) return;
    ending.abort();
    // One without a count comes from the keyboard.
    if (event.detail === 0) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  }
  window.addEventListener('click', mute, options);
  window.addEventListener('pointerdown', () => ending.abort(), options);
}
