/*
 * Checks the rules for rate, width and back-off by themselves, then drives the screenshot loop by
 * hand, with a fake clock and pauses that end on demand. The tests change what the next grab
 * returns, let the loop take another turn, and compare the recorded pauses and calls with what
 * they expect.
 */
import type { DesktopPreview } from '@lumivane/ai/desktop';
import { expect, it, vi } from 'vitest';
import { createLiveScreen, type LiveSub, liveBackoff, livePlan } from './screenshots.ts';

const sub = (fps: number, width = 0): LiveSub => ({ fps, width, send: vi.fn(), state: vi.fn() });
const picture: DesktopPreview = { open: true, mine: true, jpeg: new Uint8Array(2), w: 8, h: 5, at: 7 };

/** A loop whose pauses end when the test says so. */
function loop(first: DesktopPreview) {
  const world = { shot: first, held: false };
  const pauses: number[] = [];
  let goOn = () => {};
  let clock = 0;
  const grab = vi.fn(async () => {
    // A grab takes 50 ms of the fake clock, which the loop then takes off its pause.
    clock += 50;
    return world.shot;
  });
  const live = createLiveScreen({
    grab,
    busy: () => false,
    hold: () => world.held,
    now: () => clock,
    wait: (ms) => {
      pauses.push(Math.round(ms));
      return new Promise<void>((resolve) => {
        goOn = resolve;
      });
    },
  });
  const settle = () => new Promise(setImmediate);
  return {
    ...{ live, grab, world, pauses, settle },
    async next() {
      goOn();
      await settle();
    },
  };
}

it('takes pictures as fast as somebody wants them, but never fast enough to be in the way', () => {
  const many = [sub(3, 320), sub(15, 960), sub(0, 1280)];
  // The rate of 15 is capped at 3, and the paused watcher's width of 1280 doesn't count.
  expect(livePlan(many, false)).toEqual({ fps: 3, width: 960 });
  expect(livePlan(many, true)).toEqual({ fps: 1, width: 960 });
  expect(livePlan([sub(0, 900)], false)).toEqual({ fps: 0, width: 480 });
  expect(livePlan([sub(2, 5000)], false)).toEqual({ fps: 2, width: 1280 });
  // The third miss gives 1000 ms, doubled with each further one; 13 misses would make 1,024,000,
  // which is cut to 8000.
  expect([0, 2, 3, 4, 13].map((misses) => liveBackoff(misses, 333))).toEqual([333, 333, 1000, 2000, 8000]);
});

it('shows pictures to those who play, and rests when nobody does or the screen has closed', async () => {
  const { live, grab, world, pauses, next, settle } = loop(picture);
  const [playing, paused] = [sub(2), sub(0)];
  live.set(1, playing);
  live.set(2, paused);
  await settle();
  expect(playing.send).toHaveBeenCalledWith({ jpeg: picture.jpeg, w: 8, h: 5, at: 7 });
  // Two pictures a second are 500 ms apart, less the 50 that the grab took.
  expect(pauses).toEqual([450]);
  expect(paused.send).not.toHaveBeenCalled();
  live.set(1, sub(0));
  await next();
  expect([live.running(), grab.mock.calls.length]).toEqual([false, 1]);
  world.shot = { open: false, mine: false };
  live.set(1, sub(2));
  await settle();
  expect([live.running(), grab.mock.calls.length]).toEqual([false, 2]);
  world.shot = picture;
  live.kick();
  await settle();
  expect(live.running()).toBe(true);
  world.held = true;
  await next();
  await next();
  // While held, the loop only waits 250 ms a turn, so the count stays at the three grabs made
  // before.
  expect([grab.mock.calls.length, pauses.slice(-2)]).toEqual([3, [250, 250]]);
  live.stop();
  await next();
  expect([live.running(), live.size()]).toEqual([false, 0]);
});

it('tells when pictures fail to come, and asks for them less often', async () => {
  const { live, world, pauses, next, settle } = loop({ open: true, mine: true });
  const [first, late] = [sub(3), sub(3)];
  live.set(1, first);
  await settle();
  for (let n = 0; n < 4; n++) await next();
  // 333 less 50 gives 283 for the first two misses; the next three back off to 1000, 2000 and
  // 4000, again less 50.
  expect(pauses).toEqual([283, 283, 950, 1950, 3950]);
  live.set(2, late);
  // The first watcher hears of it once although the misses go on, and the late one is told as it
  // joins.
  expect([first.state, late.state].map((state) => vi.mocked(state!).mock.calls)).toEqual([
    [['failing']],
    [['failing']],
  ]);
  world.shot = picture;
  await next();
  expect(late.state).toHaveBeenLastCalledWith('ok');
  live.stop();
});
