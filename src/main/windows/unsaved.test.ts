/*
 * Drives the checks for closing and quitting with a fake window and a fake clock. Each test starts
 * with a page that has reported unsaved words, then closes and reports in varying order. The map
 * of unsaved windows lives in the module and outlasts a test, so each test has to leave it empty.
 */
import type { AppWindow } from '@lumivane/runtime';
import { afterEach, expect, it, vi } from 'vitest';
import { askBeforeClosing, askBeforeQuitting, reportUnsaved } from './unsaved.ts';

// The wait is measured with `performance.now()`, so the fake clock has to move that as well.
vi.useFakeTimers();
afterEach(() => vi.clearAllTimers());

/** A window whose page holds unsaved words, and that notes when it has closed. */
function unsavedWindow() {
  const listeners: Record<string, (request: { hold(): void }) => void> = {};
  const sent: unknown[] = [];
  const state = { closed: false, visible: true };
  const window = {
    isVisible: () => state.visible,
    show: async () => {
      state.visible = true;
    },
    isDestroyed: () => state.closed,
    send: (_channel: string, command: unknown) => sent.push(command),
    on(event: string, listener: (typeof listeners)[string]) {
      listeners[event] = listener;
    },
    // A held request stops here. Otherwise 'closed' follows, and its listener takes the window out
    // of the map.
    close() {
      let held = false;
      const request = { hold: () => (held = true) };
      listeners.close?.(request);
      if (held) return;
      state.closed = true;
      listeners.closed?.(request);
    },
  };
  askBeforeClosing(window as unknown as AppWindow);
  const report = (unsaved: boolean | 'asking') => reportUnsaved(window as unknown as AppWindow, unsaved);
  report(true);
  return { close: window.close, report, sent, state };
}

it('closes over a page that hangs once the user insists', () => {
  const { close, sent, state } = unsavedWindow();
  close();
  // The wait counts from the first close: at 1000 ms the second is held without another
  // 'save-all', at 3500 ms the third is past the 3000 and goes through.
  vi.advanceTimersByTime(1000);
  close();
  expect([state.closed, sent]).toEqual([false, ['save-all']]);
  vi.advanceTimersByTime(2500);
  close();
  expect(state.closed).toBe(true);
});

it('never closes over words while it asks about them', () => {
  const { close, report, state } = unsavedWindow();
  close();
  report('asking');
  vi.advanceTimersByTime(60_000);
  close();
  expect(state.closed).toBe(false);
  // This report runs the waiting `goOn`, which closes the window without another call to `close`
  // here.
  report(false);
  expect(state.closed).toBe(true);
});

it('shows a hidden window that has to ask', () => {
  const { close, report, state } = unsavedWindow();
  state.visible = false;
  close();
  expect(state.visible).toBe(false);
  report('asking');
  expect(state.visible).toBe(true);
  // Without this the window would stay in the shared map, and the quit in the next test would be
  // held for it.
  report(false);
});

it('does not hold the quit for what a page reports after its window has closed', () => {
  const { close, report } = unsavedWindow();
  report(false);
  close();
  report(true);
  const hold = vi.fn();
  askBeforeQuitting({ held: false, hold });
  expect(hold).not.toHaveBeenCalled();
});
