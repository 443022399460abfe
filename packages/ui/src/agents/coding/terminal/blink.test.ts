/*
 * Runs the cursor's blinking on fake timers, with a plain element as host and a stub terminal that
 * only hands over its render listener.
 */
import type { Terminal } from '@xterm/xterm';
import { afterEach, expect, it, vi } from 'vitest';
import { blinkCursor } from './blink.ts';

afterEach(() => vi.useRealTimers());

it('blinks while the terminal has the keys, and shows the cursor after each output', () => {
  vi.useFakeTimers();
  document.body.innerHTML = '<div id="host"><textarea></textarea><i></i></div>';
  const host = document.getElementById('host')!;
  const [field, cursor] = host.children as unknown as [HTMLElement, HTMLElement];
  cursor.className = 'xterm-cursor xterm-cursor-block';
  let rendered = () => {};
  const onRender = (listener: () => void) => {
    rendered = listener;
  };
  blinkCursor({ onRender } as unknown as Terminal, host);
  const isShown = () => cursor.classList.contains('xterm-cursor');
  const after = (ms: number) => {
    vi.advanceTimersByTime(ms);
    return isShown();
  };

  expect(after(700)).toBe(true);
  field.focus();
  // Ticks come every 600 ms after the focus: the one at 600 hides the cursor, 1200 shows it and
  // 1800 hides it, as seen at 700, 1300 and 1900.
  expect([after(700), after(600), after(600)]).toEqual([false, true, false]);
  rendered();
  // Output starts the interval afresh, so the cursor is still shown at 500 and hidden by the tick
  // at 600.
  expect([isShown(), after(500), after(200)]).toEqual([true, true, false]);
  field.blur();
  expect([after(600), after(600)]).toEqual([true, true]);
  // The first tick after the blur clears the interval.
  expect(vi.getTimerCount()).toBe(0);
});
