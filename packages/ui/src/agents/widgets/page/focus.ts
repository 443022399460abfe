/** No hand gets from a key or a click in the chat to a click in the frame as fast as this. */
const HAND_MS = 200;
/** So long a frame that got the focus may keep it without showing that it was clicked. */
const PROOF_MS = 600;
/** So long the browser counts a click or a key as recent. */
export const ACTIVATION_MS = 5000;
const MOST_RECENT_THEFTS = 2;
/** No event tells of a move of the focus from one frame to another. */
const LOOK_MS = 100;

export interface FocusGuard {
  /** The frame has said something, and was or was not activated then. `ping` is the number of the ping it answers. */
  heard: (activated: boolean, ping?: number) => void;
  /** The frame has the focus, and it was the user who put it there. */
  hasEarnedFocus: () => boolean;
  dispose: () => void;
}

/**
 * A page can take the focus by itself, and keys that were meant for the chat then activate it like a click. The focus
 * is given back, and a frame that keeps taking it is stopped. `ping` gives the number of the ping that it sends.
 */
export function guardFocus(frame: HTMLIFrameElement, ping: () => number, stop: () => void): FocusGuard {
  const listening = new AbortController();
  const options = { capture: true, signal: listening.signal };
  let lastInChat = Number.NEGATIVE_INFINITY;
  let lastEntry = Number.NEGATIVE_INFINITY;
  let previous: HTMLElement | undefined;
  let focused = false;
  let doubted = false;
  let awaited: { ping: number; fail: () => void } | undefined;
  let patience: ReturnType<typeof setTimeout> | undefined;
  /** What has the focus in place of a busy frame, until the user does something in the chat. */
  let standIn: Element | null = null;
  let looking: ReturnType<typeof setTimeout> | undefined;
  let thefts: number[] = [];
  const recentThefts = () => thefts.filter((at) => performance.now() - at < ACTIVATION_MS + PROOF_MS);

  function giveBack(): void {
    if (document.activeElement !== frame) return;
    focused = false;
    frame.blur();
    previous?.focus({ preventScroll: true });
  }

  function takeBack(): void {
    thefts = [...recentThefts(), performance.now()];
    giveBack();
    if (thefts.length > MOST_RECENT_THEFTS) stop();
  }

  function stopWaiting(): void {
    clearTimeout(patience);
    patience = undefined;
  }

  function heard(activated: boolean, ping = 0): void {
    // An answer to an earlier ping may have been on its way when the frame was clicked.
    if (!awaited || (!activated && ping < awaited.ping)) return;
    const { fail } = awaited;
    awaited = undefined;
    stopWaiting();
    if (!activated) fail();
    else if (standIn && document.activeElement === standIn) frame.focus({ preventScroll: true });
    standIn = null;
  }

  /** A frame may be busy with the very click. Until it answers, it is not blamed, but keys must not pile up in it. */
  function loseKeys(): void {
    stopWaiting();
    if (document.activeElement !== frame) return;
    giveBack();
    standIn = document.activeElement;
  }

  function doubt(): void {
    doubted = true;
  }

  /** Coming from another frame it may have been the Tab key, which the chat does not see: that is only doubted. */
  function arrive(fromChat: boolean, at: number): void {
    doubted = false;
    if (patience || at - lastEntry < PROOF_MS) return;
    // Its activation may stem from an earlier click, and keys that it catches prolong that.
    const lastOutside = Math.max(lastInChat, thefts.at(-1) ?? lastInChat);
    if (at - lastOutside < HAND_MS || recentThefts().length > 1) {
      takeBack();
      return;
    }
    const onSilence = awaited || fromChat ? loseKeys : () => heard(false, Number.POSITIVE_INFINITY);
    awaited ??= { ping: ping(), fail: fromChat ? takeBack : doubt };
    patience = setTimeout(onSilence, PROOF_MS);
  }

  function look(fromChat: boolean, at = performance.now()): void {
    const before = focused && !fromChat;
    focused = document.activeElement === frame;
    if (focused && !before) arrive(fromChat, at);
    clearTimeout(looking);
    if (document.activeElement instanceof HTMLIFrameElement) looking = setTimeout(look, LOOK_MS, false);
  }

  function onBlur({ target }: FocusEvent): void {
    if (target === frame) return;
    if (target instanceof HTMLElement) previous = target;
    else {
      clearTimeout(looking);
      looking = setTimeout(look, 0, true, performance.now());
    }
  }

  function onInput(entersFrame: boolean): void {
    const now = performance.now();
    lastEntry = entersFrame ? now : Number.NEGATIVE_INFINITY;
    if (entersFrame) return;
    lastInChat = now;
    standIn = null;
  }

  window.addEventListener('blur', onBlur, options);
  window.addEventListener('keydown', ({ key }) => onInput(key === 'Tab'), options);
  // The browser gives the chat the clicks on a frame whose new size has not been painted yet.
  window.addEventListener('pointerdown', ({ target }) => onInput(target === frame), options);
  look(false);

  return {
    heard,
    hasEarnedFocus: () => document.activeElement === frame && !doubted && recentThefts().length === 0,
    dispose() {
      awaited = undefined;
      stopWaiting();
      clearTimeout(looking);
      listening.abort();
    },
  };
}
