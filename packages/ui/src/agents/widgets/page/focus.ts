/** No hand gets from a key or a click in the chat to a click in the frame as fast as this. */
const HAND_MS = 200;
/** So long the sign of a press may be on its way when the focus that it gave the frame has arrived. */
const PRESS_MS = 100;
/** So long after a key or a click in the chat that leads into the frame the focus may arrive there. */
const ENTRY_MS = 600;
/** So long the browser counts a click or a key as recent. */
export const ACTIVATION_MS = 5000;
const MOST_RECENT_THEFTS = 2;
/** No event tells of a move of the focus from one frame to another. */
const LOOK_MS = 100;

export interface FocusGuard {
  /** The user has pressed a mouse button, a finger or a pen on the frame. */
  pressed: () => void;
  /** The frame has the focus, and it was the user who put it there. */
  hasEarnedFocus: () => boolean;
  dispose: () => void;
}

/** The frame that the user pressed last, unless he has done something in the chat since. */
let lastPressed: HTMLIFrameElement | undefined;

/**
 * For some seconds after a click in it a page can take the focus by itself, and keys that were meant for the chat then
 * prolong that. The focus is given back, and a frame that keeps taking it is stopped.
 */
export function guardFocus(frame: HTMLIFrameElement, stop: () => void): FocusGuard {
  const listening = new AbortController();
  const options = { capture: true, signal: listening.signal };
  let lastInChat = Number.NEGATIVE_INFINITY;
  let lastEntry = Number.NEGATIVE_INFINITY;
  let previous: HTMLElement | undefined;
  let focused = false;
  let doubted = false;
  /** The user has done nothing in the chat since the frame lost the focus. */
  let deprived = false;
  let patience: ReturnType<typeof setTimeout> | undefined;
  let looking: ReturnType<typeof setTimeout> | undefined;
  let thefts: number[] = [];
  const recentThefts = () => thefts.filter((at) => performance.now() - at < ACTIVATION_MS + ENTRY_MS);

  function takeBack(): void {
    thefts = [...recentThefts(), performance.now()];
    deprived = true;
    if (document.activeElement === frame) {
      focused = false;
      frame.blur();
      previous?.focus({ preventScroll: true });
    }
    if (thefts.length > MOST_RECENT_THEFTS) stop();
  }

  /** From a frame that the user was in, the Tab key may lead here, which the chat does not see: that is only doubted. */
  function arrive(fromChat: boolean, at: number): void {
    clearTimeout(patience);
    doubted = lastPressed !== frame && at - lastEntry >= ENTRY_MS;
    const userInChat = !lastPressed && lastEntry === Number.NEGATIVE_INFINITY;
    if (doubted && (fromChat || userInChat)) patience = setTimeout(takeBack, at - lastInChat < HAND_MS ? 0 : PRESS_MS);
  }

  function look(fromChat: boolean, at = performance.now()): void {
    const before = focused && !fromChat;
    focused = document.activeElement === frame;
    if (focused && !before) arrive(fromChat, at);
    clearTimeout(looking);
    if (document.activeElement instanceof HTMLIFrameElement) looking = setTimeout(look, LOOK_MS, false);
  }

  function onBlur({ target }: FocusEvent): void {
    if (target instanceof HTMLIFrameElement) return;
    if (target instanceof HTMLElement) previous = target;
    else {
      clearTimeout(looking);
      looking = setTimeout(look, 0, true, performance.now());
    }
  }

  function giveBack(): void {
    deprived = false;
    frame.focus({ preventScroll: true });
  }

  /** When the process of another frame has started meanwhile, the browser moves the focus to the chat as a whole. */
  function keepFocus(): void {
    if (document.activeElement !== document.body) return;
    deprived = true;
    if (lastPressed === frame) giveBack();
  }

  function onInput(entersFrame: boolean): void {
    lastPressed = undefined;
    deprived = false;
    const now = performance.now();
    lastEntry = entersFrame ? now : Number.NEGATIVE_INFINITY;
    if (!entersFrame) lastInChat = now;
  }

  window.addEventListener('blur', onBlur, options);
  // Only then is it known what in the chat has the focus.
  window.addEventListener('focus', ({ target }) => target === window && setTimeout(keepFocus), options);
  window.addEventListener('keydown', ({ key }) => onInput(key === 'Tab'), options);
  // The browser gives the chat the clicks on a frame whose new size has not been painted yet.
  window.addEventListener('pointerdown', ({ target }) => onInput(target === frame), options);
  look(false);

  return {
    pressed() {
      lastPressed = frame;
      doubted = false;
      clearTimeout(patience);
      if (!deprived) return;
      // On a busy computer the sign of a press comes late, and what it gave has been taken for a theft.
      thefts.pop();
      giveBack();
    },
    hasEarnedFocus: () => document.activeElement === frame && !doubted && recentThefts().length === 0,
    dispose() {
      if (lastPressed === frame) lastPressed = undefined;
      clearTimeout(patience);
      clearTimeout(looking);
      listening.abort();
    },
  };
}
