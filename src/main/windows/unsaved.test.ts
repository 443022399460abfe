import type { AppWindow } from '@lumivane/runtime';
import { afterEach, expect, it, vi } from 'vitest';
import { askBeforeClosing, reportUnsaved } from './unsaved.ts';

vi.useFakeTimers();
afterEach(() => vi.clearAllTimers());

/** A window whose page holds unsaved words, and that notes when it has closed. */
function unsavedWindow() {
  let ask: (request: { hold(): void }) => void = () => {};
  const sent: unknown[] = [];
  const state = { closed: false };
  const window = {
    isDestroyed: () => false,
    send: (_channel: string, command: unknown) => sent.push(command),
    on: (event: string, listener: typeof ask) => {
      if (event === 'close') ask = listener;
    },
    close() {
      let held = false;
      ask({ hold: () => (held = true) });
      if (!held) state.closed = true;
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
  report(false);
  expect(state.closed).toBe(true);
});
