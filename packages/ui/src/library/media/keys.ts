export interface MediaActions {
  toggle(): void;
  skip(seconds: number): void;
  /** Each of these is left out where the player doesn't offer it. */
  excerpt?(): void;
  fullscreen?(): void;
}

const FIELDS = 'input:not(.media-seek), textarea, select, [contenteditable]:not([contenteditable="false"])';

export function onMediaKey(event: KeyboardEvent, { toggle, skip, excerpt, fullscreen }: MediaActions): void {
  const { key, target, shiftKey, repeat } = event;
  // With these the letters and arrows are the application's shortcuts.
  if (event.defaultPrevented || event.metaKey || event.ctrlKey || event.altKey) return;
  if (target instanceof Element && target.closest(FIELDS)) return;
  const step = shiftKey ? 15 : 5;
  const direction = { ArrowLeft: -1, j: -1, ArrowRight: 1, l: 1 }[key];
  const once = { ' ': toggle, k: toggle, m: excerpt, f: fullscreen }[key];
  if (!direction && !once) return;
  event.preventDefault();
  if (direction) skip(direction * step);
  else if (!repeat) once?.();
}
