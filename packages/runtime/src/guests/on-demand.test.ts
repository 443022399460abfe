import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { browserOnDemand } from './on-demand.ts';
import type { GuestSession } from './types.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** Says when its browsers have started and ended; two at once would spoil their profile. */
function startable() {
  const said: string[] = [];
  const world = { inUse: false, needed: false, fails: false };
  let running = 0;
  const start = async () => {
    if (world.fails) throw new Error('disk full');
    running += 1;
    said.push(running > 1 ? 'second at once' : 'started');
    let ended = () => {};
    const end = async () => {
      await new Promise((resolve) => setTimeout(resolve, 50));
      running -= 1;
      said.push('ended');
      ended();
    };
    const session = {
      isInUse: async () => world.inUse,
      close: end,
      on: (_: 'ended', listener: () => void) => {
        ended = listener;
      },
    };
    return session as unknown as GuestSession;
  };
  const browser = browserOnDemand(start, async () => world.needed, 1000);
  return { said, world, browser };
}

it('ends a browser some time after its last use, and starts another when that one has gone', async () => {
  const { said, world, browser } = startable();
  const first = await browser();
  world.inUse = true;
  await vi.advanceTimersByTimeAsync(5000);
  world.inUse = false;
  world.needed = true;
  await vi.advanceTimersByTimeAsync(5000);
  world.needed = false;
  await vi.advanceTimersByTimeAsync(800);
  expect(await browser()).toBe(first);
  await vi.advanceTimersByTimeAsync(900);
  expect(said).toEqual(['started']);
  await vi.advanceTimersByTimeAsync(120);
  const next = browser();
  await vi.advanceTimersByTimeAsync(100);
  expect(await next).not.toBe(first);
  expect(said).toEqual(['started', 'ended', 'started']);
  expect(await browser()).toBe(await next);
});

it('starts again after a crash or a failed start', async () => {
  const { said, world, browser } = startable();
  world.fails = true;
  await expect(browser()).rejects.toThrow('disk full');
  world.fails = false;
  const first = await browser();
  void first.close();
  await vi.advanceTimersByTimeAsync(60);
  expect(await browser()).not.toBe(first);
  expect(said).toEqual(['started', 'ended', 'started']);
});
