/*
 * Tests how a frame hides and shows its window, with the stage and the concealing mocked. The
 * mocks share `desktop`: its list of states decides both what each look finds and whether
 * concealing works, and `orders` counts the changes asked of the window.
 */
import { expect, it, vi } from 'vitest';
import { createFrame } from './frame.ts';
import type { Page } from './page.ts';

const desktop = vi.hoisted(() => ({
  isHidden: false,
  bounds: { left: 0, top: 0, width: 900, height: 700 },
  /** How a window stands each time somebody looks, on a desktop that can only minimise it. */
  states: [] as string[],
  orders: 0,
}));
vi.mock('./stage.ts', () => {
  const send = async (method: string) => {
    if (method === 'Browser.setWindowBounds') desktop.orders++;
    // Each look uses up one state; once the list is empty the window stands normal.
    const windowState = (method === 'Browser.getWindowForTarget' && desktop.states.shift()) || 'normal';
    return { windowId: 1, bounds: { ...desktop.bounds, windowState } };
  };
  const displays = [{ isPrimary: true, workArea: { left: 0, top: 0, width: 1920, height: 1080 } }];
  return { stage: Promise.resolve({ browser: { send }, helper: { evaluate: async () => displays } }) };
});
vi.mock('./conceal.ts', () => ({
  FOCUSING: 1,
  canConceal: () => true,
  async concealWindow() {
    if (desktop.states.length > 0) return null;
    // Hiding takes a while, so that `show` is called in the midst of it.
    await new Promise((resolve) => setTimeout(resolve, 50));
    desktop.isHidden = true;
    return async () => {
      desktop.isHidden = false;
    };
  },
}));

it('shows a window that is wanted again while it still goes out of sight', async () => {
  const frame = createFrame(Promise.resolve({ id: 'page' } as Page), {} as never, vi.fn());
  await frame.look();
  const hidden = frame.hide();
  await Promise.all([frame.show(), hidden]);
  expect([desktop.isHidden, frame.isVisible()]).toEqual([false, true]);
});

it('minimises a window until it stays so, and takes it for shown once the user brings it back', async () => {
  // The first look takes one state, then minimising takes one after each try. A single `minimized`
  // followed by `normal` starts the count anew, so orders go out before the second, third and
  // fifth states, three in all; the last two in a row end it.
  desktop.states = ['normal', 'normal', 'minimized', 'normal', 'minimized', 'minimized'];
  desktop.orders = 0;
  let hasFocus = false;
  const page = {
    id: 'page',
    evaluate: async (what: string) => hasFocus || !what.includes('hasFocus'),
  } as unknown as Page;
  const frame = createFrame(Promise.resolve(page), { hidden: true } as never, vi.fn());
  await frame.look();
  expect([desktop.orders, frame.isVisible()]).toEqual([3, false]);
  // Found normal without the keyboard, the window is minimised again with one more order.
  desktop.states = ['normal', 'minimized', 'minimized'];
  await frame.look();
  expect([desktop.orders, frame.isVisible()]).toEqual([4, false]);
  hasFocus = true;
  await frame.look();
  expect(frame.isVisible()).toBe(true);
});
