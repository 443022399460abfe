/*
 * Turns taps on controls into haptic pulses, through a function handed over at run time. Pointer
 * events recognise a tap and pulse as the finger lifts; `change` and `click` are the fallback for
 * what made no tap, such as a key press. Both ways share `lastTap`, so that the events that follow
 * a tap don't pulse again.
 */
import { preference } from '../preferences/index.ts';

export type HapticKind = 'select' | 'success' | 'warning' | 'error' | 'long';

/** Whether this device may give haptic feedback. */
export const hapticsOn = preference('haptics', true);

const MOST_MOVEMENT = 10;
const LONGEST_TAP = 500;
/**
 * Milliseconds after a tapped pulse in which `change` and `click` count as its echo.
 */
const PAUSE = 800;

/**
 * Null until `installHaptics` has run, which is also how that tells its first call from later
 * ones.
 */
let play: ((kind: HapticKind) => void) | null = null;

export const hapticsInstalled = (): boolean => play !== null;

/** Gives a pulse; does nothing where the device has none or the user wants none. */
export function haptic(kind: HapticKind): void {
  if (hapticsOn.get()) play?.(kind);
}

function kindOf(target: EventTarget | null): HapticKind | null {
  const element =
    target instanceof Element
      ? target.closest<HTMLElement>('[data-haptic], button, [role="tab"], [role="menuitem"], [role="switch"]')
      : null;
  if (!element || element.matches(':disabled, [aria-disabled="true"], [data-haptic="none"]')) return null;
  if (element.dataset.haptic) return element.dataset.haptic as HapticKind;
  return element.classList.contains('red') ? 'warning' : 'select';
}

/** Gives a pulse for every tap on a control. `onPress` is called when a finger comes down on one. */
export function installHaptics(fire: (kind: HapticKind) => void, onPress?: () => void): void {
  const first = play === null;
  play = fire;
  // A later call only swaps the function: listening twice would pulse twice for one tap. Its
  // `onPress` is not used.
  if (!first) return;

  let press: { id: number; x: number; y: number; at: number; moved: boolean } | null = null;
  let lastTap = Number.NEGATIVE_INFINITY;
  const passive = { capture: true, passive: true };

  document.addEventListener(
    'pointerdown',
    (event) => {
      press = { id: event.pointerId, x: event.clientX, y: event.clientY, at: event.timeStamp, moved: false };
      if (event.pointerType === 'touch' && hapticsOn.get() && kindOf(event.target)) onPress?.();
    },
    passive,
  );
  document.addEventListener(
    'pointermove',
    (event) => {
      if (press?.id !== event.pointerId) return;
      // Moving 6 across and 8 down makes exactly 10 and is still a tap. Once beyond that, coming
      // back doesn't undo it.
      if (Math.hypot(event.clientX - press.x, event.clientY - press.y) > MOST_MOVEMENT) press.moved = true;
    },
    passive,
  );
  document.addEventListener('pointercancel', () => (press = null), passive);
  document.addEventListener(
    'pointerup',
    (event) => {
      const began = press;
      press = null;
      // Also leaves when no press is known, since undefined equals no pointer id.
      if (began?.id !== event.pointerId || began.moved || event.timeStamp - began.at > LONGEST_TAP) return;
      const kind = kindOf(event.target);
      if (!kind) return;
      haptic(kind);
      lastTap = event.timeStamp;
    },
    passive,
  );
  const unlessTapped = (event: Event, kind: HapticKind | null) => {
    // A click 20 ms after the tap is dropped; before any tap the difference is infinite, so it
    // passes.
    if (kind && event.timeStamp - lastTap >= PAUSE) haptic(kind);
  };
  document.addEventListener(
    'change',
    (event) => {
      const { target } = event;
      if (target instanceof HTMLInputElement && /^(checkbox|radio)$/.test(target.type)) unlessTapped(event, 'select');
    },
    true,
  );
  document.addEventListener('click', (event) => unlessTapped(event, kindOf(event.target)), true);
}
