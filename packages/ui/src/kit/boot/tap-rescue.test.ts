/*
 * Plays touch gestures on a small page with fake timers and counts the clicks that arrive. The
 * rescue is installed once, for its listeners stay on the document, and each test gets new
 * elements. The cases sit right at the limits: 10 and 11 px, 501 ms, 1501 ms.
 */
import { afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import { installTapRescue } from './tap-rescue.ts';

const page = `
  <button id="plain"><b id="inside">x</b></button>
  <button id="off" disabled>x</button>
  <button id="aria-off" aria-disabled="true">x</button>
  <div draggable="true"><button id="dragged">x</button></div>`;

beforeAll(() => {
  vi.useFakeTimers();
  installTapRescue();
});
beforeEach(() => {
  document.body.innerHTML = page;
  // Longer than the 1500 ms for which a cancelled gesture counts, so no test leans on the one
  // before.
  vi.advanceTimersByTime(10_000);
});
afterEach(() => vi.clearAllTimers());

interface Tap {
  on?: string;
  /**
   * Milliseconds from the cancelled gesture to the release, not to the press, so it can't be less
   * than `lasts`.
   */
  cancelledBefore?: number;
  moves?: number;
  lasts?: number;
  pointer?: string;
  ownClickAfter?: number;
}

/** Taps once and tells how many clicks arrive. */
function tap({ on = 'plain', cancelledBefore = 100, moves = 0, lasts = 50, pointer = 'touch', ownClickAfter }: Tap) {
  const target = document.getElementById(on) as HTMLElement;
  // The release always lands on the pressed element.
  document.elementFromPoint = () => target;
  const clicks = vi.fn();
  document.body.onclick = clicks;
  const send = (type: string, x = 0) => {
    const event = new MouseEvent(type, { bubbles: true, clientX: x });
    const more = { pointerId: 1, pointerType: pointer, isPrimary: true, timeStamp: performance.now() };
    // The time stamp of an event is read-only and a mouse event has no pointer type, so both are
    // defined on the object itself.
    for (const [name, value] of Object.entries(more)) Object.defineProperty(event, name, { value });
    target.dispatchEvent(event);
  };
  send('pointercancel');
  vi.advanceTimersByTime(cancelledBefore - lasts);
  send('pointerdown');
  if (moves) send('pointermove', moves);
  vi.advanceTimersByTime(lasts);
  send('pointerup', moves);
  if (ownClickAfter !== undefined) {
    // At 100 ms the click comes before the rescue's 120 ms are over and must cancel it, which
    // leaves one click and not two.
    vi.advanceTimersByTime(ownClickAfter);
    target.click();
  }
  vi.advanceTimersByTime(1000);
  return clicks.mock.calls.length;
}

it.each<[string, Tap, number]>([
  ['a clean tap after a cancelled gesture', {}, 1],
  ['a tap on something inside a button', { on: 'inside' }, 1],
  ['a tap that wavers', { moves: 10 }, 1],
  ['a tap that moved', { moves: 11 }, 0],
  ['a long press', { lasts: 501, cancelledBefore: 600 }, 0],
  ['a tap long after the gesture', { cancelledBefore: 1501 }, 0],
  ['a tap whose click arrives', { ownClickAfter: 100 }, 1],
  ['a mouse click', { pointer: 'mouse' }, 0],
  ['a disabled button', { on: 'off' }, 0],
  ['a button marked as disabled', { on: 'aria-off' }, 0],
  ['a button in something draggable', { on: 'dragged' }, 0],
])('%s', (_, gesture, clicks) => {
  expect(tap(gesture)).toBe(clicks);
});
