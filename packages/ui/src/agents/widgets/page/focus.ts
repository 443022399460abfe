/** No hand gets from a key or a click in the chat to a click in the frame as fast as this. */
const HAND_MS = 200;
/** So long a frame that got the focus has to show that it was clicked. */
const PROOF_MS = 600;
/** So long the browser counts a click or a key as recent. */
export const ACTIVATION_MS = 5000;
const MOST_RECENT_THEFTS = 2;
/** No event tells of a move of the focus from one frame to another. */
const LOOK_MS = 100;

export interface FocusGuard {
  /** The frame has answered a ping, and was or was not activated then. */
  answered: (activated: boolean) => void;
  /** The frame has the focus, and it was the user who put it there. */
  hasEarnedFocus: () => boolean;
  dispose: () => void;
}

/**
 * A page can take the focus by itself, and keys that were meant for the chat then activate it like a click. The focus
 * is given back, and a frame that keeps taking it is stopped.
 */
export function guardFocus(frame: HTMLIFrameElement, ping: () => void, stop: () => void): FocusGuard {
  const listening = new AbortController();
  const options = { capture: true, signal: listening.signal };
  let lastKey = { key: '', at: Number.NEGATIVE_INFINITY };
  let lastClick = Number.NEGATIVE_INFINITY;
  let previous: HTMLElement | undefined;
  let focused = false;
  let doubted = false;
  let awaited: { timer: ReturnType<typeof setTimeout>; fail: () => void } | undefined;
  let looking: ReturnType<typeof setTimeout> | undefined;
  let thefts: number[] = [];
  const recentThefts = () => thefts.filter((at) => performance.now() - at < ACTIVATION_MS + PROOF_MS);

  function takeBack(): void {
    thefts = [...recentThefts(), performance.now()];
    const hasFocus = document.activeElement === frame;
    if (thefts.length > MOST_RECENT_THEFTS) stop();
    if (!hasFocus) return;
    focused = false;
    frame.blur();
    previous?.focus({ preventScroll: true });
  }

  function answered(activated: boolean): void {
    const proof = awaited;
    awaited = undefined;
    clearTimeout(proof?.timer);
    if (!activated) proof?.fail();
  }

  /** Coming from another frame it may have been the Tab key, which the chat does not see: that is only doubted. */
  function arrive(fromChat: boolean): void {
    const sinceKey = performance.now() - lastKey.at;
    doubted = false;
    if (awaited || (lastKey.key === 'Tab' && sinceKey < PROOF_MS)) return;
    const doubt = () => {
      doubted = true;
    };
    // Its activation may stem from an earlier click, and keys that it catches prolong that.
    const lastInChat = Math.max(lastKey.at, lastClick, thefts.at(-1) ?? lastClick);
    if (performance.now() - lastInChat < HAND_MS || recentThefts().length > 1) takeBack();
    else {
      awaited = { timer: setTimeout(answered, PROOF_MS, false), fail: fromChat ? takeBack : doubt };
      ping();
    }
  }

  function look(fromChat: boolean): void {
    const before = focused && !fromChat;
    focused = document.activeElement === frame;
    if (focused && !before) arrive(fromChat);
    clearTimeout(looking);
    if (document.activeElement instanceof HTMLIFrameElement) looking = setTimeout(look, LOOK_MS, false);
  }

  function onBlur({ target }: FocusEvent): void {
    if (target instanceof HTMLElement) previous = target;
    else {
      clearTimeout(looking);
      looking = setTimeout(look, 0, true);
    }
  }

  function onKey({ key }: KeyboardEvent): void {
    lastKey = { key, at: performance.now() };
  }

  window.addEventListener('blur', onBlur, options);
  window.addEventListener('keydown', onKey, options);
  window.addEventListener(
    'pointerdown',
    () => {
      lastClick = performance.now();
    },
    options,
  );
  look(false);

  return {
    answered,
    hasEarnedFocus: () => document.activeElement === frame && !doubted && recentThefts().length === 0,
    dispose() {
      answered(true);
      clearTimeout(looking);
      listening.abort();
    },
  };
}
