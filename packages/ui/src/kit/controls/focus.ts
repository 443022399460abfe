import { type RefObject, useEffect, useState } from 'react';

const FOCUSABLE =
  'a[href], button:not(:disabled), input:not(:disabled), select:not(:disabled), textarea:not(:disabled), [contenteditable="true"], [tabindex]:not([tabindex="-1"])';

const FIELD =
  'textarea:not(.typed-ahead), [contenteditable="true"], input:not([type="button"], [type="checkbox"], [type="radio"], [type="range"])';

/** These may stand within a text that one writes. */
const LEADING = 'a, button, [data-href], [data-target]';

/** Whether the person's last press or key was meant for the field that has the focus, and not to lead elsewhere. */
let isWriting = false;
/** When Enter was pressed, as long as it is the last key. */
let enteredAt = -Infinity;

const onInput = () => {
  isWriting = true;
};
const onKeyDown = ({ key, ctrlKey, metaKey, altKey, isComposing }: KeyboardEvent) => {
  enteredAt = key === 'Enter' ? performance.now() : -Infinity;
  isWriting = isComposing || !(ctrlKey || metaKey || altKey || key === 'Enter' || key === 'Escape');
};
const onPointerDown = ({ target }: Event) => {
  isWriting = target instanceof Element && target.closest(`${LEADING}, ${FIELD}`)?.matches(FIELD) === true;
};
globalThis.window?.addEventListener('input', onInput, true);
globalThis.window?.addEventListener('keydown', onKeyDown, true);
globalThis.window?.addEventListener('pointerdown', onPointerDown, true);

/**
 * Whether what shows after a wait may take the focus. While it loaded, the person may have begun to write elsewhere, and
 * the next words would land in it.
 */
export const mayTakeFocus = (): boolean => !(isWriting && document.activeElement?.matches(FIELD));

/** Whether a field is left only because its window is: when the user comes back to that, the field has the focus again. */
export const isWindowLeft = ({ currentTarget }: { currentTarget: EventTarget }): boolean =>
  currentTarget === document.activeElement;

/** Whether no part of the page has the focus, so that keys are meant for whatever it shows. */
export const isWholePage = (target: EventTarget | null): boolean =>
  target === null || target === document.body || (target instanceof Element && target.matches('main'));

const isShown = (element: HTMLElement): boolean => element.checkVisibility?.() ?? true;

/** What the Tab key reaches inside an element, in order. */
export const focusable = (root: Element): HTMLElement[] =>
  [...root.querySelectorAll<HTMLElement>(FOCUSABLE)].filter(isShown);

/** The element if the Tab key reaches it, or the first thing inside that it reaches. */
export const firstFocusable = (element: Element): HTMLElement | undefined =>
  element instanceof HTMLElement && element.matches(FOCUSABLE) && isShown(element)
    ? element
    : [...element.querySelectorAll<HTMLElement>(FOCUSABLE)].find(isShown);

/** What had the focus before each of the elements that keep it inside. */
const formers = new WeakMap<Element, Element>();

/** The element, or when it went away with a menu or dialog, what had the focus before that. */
function stillThere(element: Element | null): Element | null {
  if (element === null || element.isConnected) return element;
  for (let at: Element | null = element; at; at = at.parentElement) {
    const former = formers.get(at);
    if (former) return stillThere(former);
  }
  return null;
}

const DOUBLE_PRESS = 400;

/** The second of two quick Enters is meant for the dialog that the first has closed, not for the button that opened it. */
function ignoreSecondEnter(button: HTMLElement): void {
  const second = new AbortController();
  const ignore = (event: KeyboardEvent) => event.key === 'Enter' && event.preventDefault();
  button.addEventListener('keydown', ignore, { signal: second.signal });
  setTimeout(() => second.abort(), DOUBLE_PRESS);
}

/**
 * Keeps the keyboard inside an element while it is shown, and gives the focus back afterwards. With `waits` it takes the
 * focus only once somebody moves there.
 */
export function useFocusInside(ref: RefObject<HTMLElement | null>, waits = false): void {
  // Read while rendering: a field that takes the focus by itself does so before any effect runs.
  const [former] = useState(() => document.activeElement);
  useEffect(() => {
    const box = ref.current;
    if (!box) return;
    if (former) formers.set(box, former);
    if (!waits && !box.contains(document.activeElement)) (focusable(box).at(0) ?? box).focus({ preventScroll: true });

    const onKeyDown = (event: KeyboardEvent) => {
      if (event.key !== 'Tab') return;
      const stops = focusable(box);
      const [first, last] = [stops.at(0), stops.at(-1)];
      const at = document.activeElement;
      const leaving = event.shiftKey ? at === first || at === box : at === last;
      if (!leaving && stops.length > 0) return;
      event.preventDefault();
      (event.shiftKey ? last : first)?.focus();
    };
    box.addEventListener('keydown', onKeyDown);
    return () => {
      box.removeEventListener('keydown', onKeyDown);
      // What was opened from here may have taken the focus already.
      if (document.activeElement !== document.body && document.activeElement !== null) return;
      const place = stillThere(former);
      if (!(place instanceof HTMLElement)) return;
      place.focus({ preventScroll: true });
      if (place.matches('a, button') && performance.now() - enteredAt < DOUBLE_PRESS) ignoreSecondEnter(place);
    };
  }, [ref, former, waits]);
}
