/*
 * Plays closing, hiding and the regular check through createBackgroundMode with simulated windows
 * and fake timers. Each test builds its own application(), sets stay and work as its duties, and
 * reads wayBack, which the ports switch. The fate of a last window is decided in promises and
 * timers, so the tests close it, let settle() run those, and then look.
 */
import { EventEmitter } from 'node:events';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createBackgroundMode, type ModeWindow } from './mode.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** An application with windows that behave like real ones, and duties that can be switched. */
function application() {
  const state = { stay: false, wayBack: false, work: false };
  const wish = vi.fn(async (): Promise<'background' | 'end' | 'cancel'> => 'cancel');
  const windows: ModeWindow[] = [];
  const mode = createBackgroundMode({
    windows: () => windows.filter((window) => !window.isDestroyed()),
    openWindow: () => void open(),
    mustStay: async () => state.stay,
    hasOpenWork: () => state.work,
    askAboutWork: wish,
    showWayBack: () => {
      state.wayBack = true;
    },
    refreshWayBack: () => {},
    hideWayBack: () => {
      state.wayBack = false;
    },
  });

  function open({ hidden = false } = {}) {
    const events = new EventEmitter();
    let [visible, destroyed, full] = [!hidden, false, false];
    const window: ModeWindow = {
      on: (event, listener) => {
        events.on(event, listener);
        return () => {};
      },
      isDestroyed: () => destroyed,
      isVisible: () => visible && !destroyed,
      isFullScreen: () => full,
      setFullScreen: async (on: boolean) => {
        full = on;
      },
      show: async () => {
        visible = true;
        events.emit('show');
      },
      hide: async () => {
        visible = false;
      },
      // Listeners run inside emit, so a hold made by one is known by the time held is read. The
      // window counts as destroyed before 'closed' goes out, because the mode then asks which
      // windows are left.
      close() {
        let held = false;
        events.emit('close', {
          hold: () => {
            held = true;
          },
        });
        if (held || destroyed) return;
        destroyed = true;
        events.emit('closed');
      },
    };
    windows.push(window);
    mode.keepOnClose(window);
    return window;
  }

  // Without an argument it lets pending promises run and moves the clock no further.
  const settle = (milliseconds = 0) => vi.advanceTimersByTimeAsync(milliseconds);
  return { state, mode, open, settle, wish };
}

it('closes the last window when there is nothing to do', async () => {
  const { open, settle, state } = application();
  const [first, last] = [open(), open()];
  first.close();
  expect(first.isDestroyed()).toBe(true);
  last.close();
  expect(last.isDestroyed()).toBe(false);
  await settle();
  expect([last.isDestroyed(), state.wayBack]).toEqual([true, false]);
});

it('hides the last window while there is work, and brings the same one back', async () => {
  const { open, settle, state, mode } = application();
  state.stay = true;
  const [first, last] = [open(), open()];
  first.close();
  last.close();
  // Comes while the first close is still being decided, and must not start a second decision.
  last.close();
  await settle();
  expect([first.isDestroyed(), last.isDestroyed(), last.isVisible(), state.wayBack]).toEqual([
    true,
    false,
    false,
    true,
  ]);
  await mode.bringBack();
  expect([last.isVisible(), state.wayBack]).toEqual([true, false]);
});

it('asks before the last window closes over open work, and ends with that in the background', async () => {
  const { open, settle, state, wish } = application();
  state.work = true;
  const [first, last] = [open(), open()];
  first.close();
  expect(first.isDestroyed()).toBe(true);
  last.close();
  last.close();
  await settle();
  expect([last.isVisible(), wish.mock.calls.length]).toEqual([true, 1]);

  wish.mockResolvedValue('background');
  last.close();
  // Two checks pass in this time: mustStay says no, but the open work alone keeps the window.
  await settle(60_000);
  expect([last.isDestroyed(), last.isVisible(), state.wayBack]).toEqual([false, false, true]);
  state.work = false;
  await settle(30_000);
  expect(last.isDestroyed()).toBe(true);

  state.work = true;
  wish.mockResolvedValue('end');
  const next = open();
  next.close();
  await settle();
  expect(next.isDestroyed()).toBe(true);
});

it('closes hidden windows within 30 s of the last duty', async () => {
  const { open, settle, state } = application();
  state.stay = true;
  const window = open();
  window.close();
  await settle(60_000);
  expect(window.isDestroyed()).toBe(false);
  state.stay = false;
  await settle(30_000);
  expect([window.isDestroyed(), state.wayBack]).toEqual([true, false]);
});

it('leaves full screen before it hides', async () => {
  const { open, settle, state } = application();
  state.stay = true;
  const window = open();
  await window.setFullScreen(true);
  window.close();
  // The pause after full screen is 400 ms, so at 399 the window still shows, and one more
  // millisecond hides it.
  await settle(399);
  expect([window.isFullScreen(), window.isVisible()]).toEqual([false, true]);
  await settle(1);
  expect([window.isVisible(), state.wayBack]).toEqual([false, true]);
});

it.each([true, false])('never leaves a hidden window alone and out of reach (work goes on: %s)', async (stay) => {
  const { open, settle, state, mode } = application();
  // Background mode starts without a window, the hidden one leaves it on, and the visible second
  // one ends it.
  mode.enter();
  const hidden = open({ hidden: true });
  const second = open();
  expect(state.wayBack).toBe(false);
  state.stay = stay;
  // This close is not held, since the hidden window is left. The 'closed' event then enters
  // background mode and checks at once: with duties the hidden window stays and has a way back,
  // otherwise it is closed too.
  second.close();
  await settle();
  expect([second.isDestroyed(), hidden.isDestroyed(), state.wayBack]).toEqual([true, !stay, stay]);
});

it('lets every window go once the application quits', async () => {
  const { open, state, mode } = application();
  state.stay = true;
  const window = open();
  mode.quit();
  window.close();
  // No settle() is needed: after quit() the close is not held, in spite of stay.
  expect(window.isDestroyed()).toBe(true);
});
