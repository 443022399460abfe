/*
 * Runs createLease against fake ports and a fake clock, so time passes only when a test moves it.
 * start returns the lease's methods together with what a test may change or inspect: the mouse
 * position, the ports and the banners opened so far. Calling a banner's stop plays the user's
 * press, and open counts the banners not yet closed.
 */
import { setLang } from '@lumivane/core/i18n';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createLease, type LeasePorts } from './lease.ts';

const TOOK = 'took the mouse and keyboard back';
const LENT = 'lent to another task (Zarize)';

function start(changes: Partial<LeasePorts> = {}) {
  const banners: { isOpen: boolean; stop(): void }[] = [];
  const mouse = { at: { x: 10, y: 20 } };
  const front = { id: 'w-1', app: 'Notes', pid: 7 };
  const ports = {
    cursor: async () => mouse.at,
    async openBanner(_: unknown, stop: () => void) {
      const banner = { isOpen: true, stop };
      banners.push(banner);
      const close = () => {
        banner.isOpen = false;
      };
      return { bounds: async () => null, avoid: async () => true, close };
    },
    capture: async () => front,
    refocus: vi.fn(async () => {}),
    restore: vi.fn(async () => {}),
    changed: vi.fn(),
    ...changes,
  } satisfies LeasePorts;
  const lease = createLease(ports);
  const ask = vi.fn(() => true);
  const borrow = (key: string, signal?: AbortSignal) =>
    lease.ensureLease(key, { who: 'Zarize', ask, ...(signal && { signal }) });
  return {
    ...lease,
    ports,
    mouse,
    front,
    ask,
    borrow,
    banners,
    open: () => banners.filter(({ isOpen }) => isOpen).length,
  };
}

beforeEach(() => {
  setLang('en');
  vi.useFakeTimers();
});
afterEach(() => void vi.useRealTimers());

it('lends the mouse to one conversation at a time, also when two are allowed at once', async () => {
  const { borrow, ask, open, endLease, leaseHolder, ports, front } = start();
  // All three are asked before any has the place. The first then becomes pending, the second
  // shares its promise because the key is the same, and the third is refused.
  const [one, same, other] = await Promise.allSettled([borrow('a'), borrow('a'), borrow('b')]);
  expect(other).toMatchObject({ reason: { message: expect.stringContaining(LENT) } });
  expect(one).toEqual(same);
  expect([open(), leaseHolder()?.key]).toEqual([1, 'a']);
  expect(ports.refocus).toHaveBeenCalledWith(front);
  ask.mockClear();
  await expect(borrow('b')).rejects.toThrow(LENT);
  // The refusal comes before the question, so the user is not asked in vain.
  expect(ask).not.toHaveBeenCalled();
  endLease('b');
  expect(open()).toBe(1);
  endLease('a');
  expect([open(), leaseHolder()]).toEqual([0, null]);
});

it('ends what runs when its user presses stop, and does not ask again in that turn', async () => {
  const { borrow, ask, banners, open, activeLease, clearLeaseStop, leaseMoved, ports } = start();
  const { signal } = await borrow('a');
  // Without a noted position nothing would be put back anyway, and the check on restore below
  // would prove nothing.
  await leaseMoved('a', { at: 'now' });
  banners[0]!.stop();
  expect([signal.aborted, activeLease('a'), open()]).toEqual([true, null, 0]);
  ask.mockClear();
  await expect(borrow('a')).rejects.toThrow(TOOK);
  expect(ask).not.toHaveBeenCalled();
  await vi.runAllTimersAsync();
  expect(ports.restore).not.toHaveBeenCalled();
  clearLeaseStop('a');
  await borrow('a');
  expect(ask).toHaveBeenCalledWith(120, '');
});

it.each(['end', 'signal', 'stop'])('leaves nothing behind when the start is broken off by %s', async (way) => {
  // capture hangs until resolve is called, which holds the start before its banner opens.
  const { promise, resolve } = Promise.withResolvers<null>();
  const { borrow, endLease, open, leaseHolder, stopLease } = start({ capture: () => promise });
  const caller = new AbortController();
  const started = borrow('a', caller.signal);
  // Lets the answer to ask come through, so that the lease is pending when it is broken off.
  await vi.advanceTimersByTimeAsync(1);
  expect(leaseHolder()?.key).toBe('a');
  ({ end: () => endLease('a'), signal: () => caller.abort(), stop: stopLease })[way]!();
  resolve(null);
  await expect(started).rejects.toThrow('Stopped');
  expect([open(), leaseHolder()]).toEqual([0, null]);
  // Only stop leaves a hold on the key; after the other two ways the same conversation can borrow
  // again.
  const again = borrow('a');
  await (way === 'stop' ? expect(again).rejects.toThrow(TOOK) : again);
});

it('closes the banner of a lease that ended while the computer slept', async () => {
  const { borrow, open, banners, leaseHolder } = start();
  const first = await borrow('a');
  // This moves the clock past the 120 seconds without firing the timer, as sleep would. The first
  // lease is then ended by the start of the second.
  vi.setSystemTime(Date.now() + 130_000);
  await borrow('b');
  expect([first.signal.aborted, banners.length, open(), leaseHolder()?.key]).toEqual([true, 2, 1, 'b']);
  await vi.advanceTimersByTimeAsync(120_000);
  expect([open(), leaseHolder()]).toEqual([0, null]);
});

it('holds without a banner', async () => {
  const { borrow, activeLease, leaseBanner, moveLeaseBanner } = start({
    openBanner: () => Promise.reject(new Error('no display')),
  });
  await borrow('a');
  expect(activeLease('a')).not.toBeNull();
  expect(await leaseBanner()).toBeNull();
  expect(await moveLeaseBanner([{ x: 0, y: 0, width: 1, height: 1 }])).toBe(false);
});

// The mouse may be off by 2 on each axis and still count as untouched, so 3 is the first distance
// that fails.
it.each([
  ['was not used', 0, 0, false],
  ['is where it was left', 1, 2, true],
  ['was moved by its user', 1, 3, false],
  ['is told too late', 1, 0, false],
])('puts things back only when the mouse %s', async (state, moves, distance, expected) => {
  const { borrow, mouse, leaseMoved, returnLease, leaseRestored, ports, front } = start();
  await borrow('a');
  const before = { cursor: mouse.at, front };
  // A new object, not a changed one: the position noted when the lease began must stay as it was.
  mouse.at = { x: 100, y: 100 };
  const last = { app: 'Paint' };
  if (moves) await leaseMoved('a', { at: 'now', front: last });
  mouse.at = { x: 100 + distance, y: 100 };
  returnLease('a');
  // The first time check has already passed and the cursor has been asked for, so it is the check
  // after the answer that finds the 1000 ms over.
  if (state === 'is told too late') vi.setSystemTime(Date.now() + 1001);
  // Putting back runs on after returnLease; without this wait, the cases that expect no restore
  // would pass too early.
  await leaseRestored();
  if (expected)
    expect(ports.restore).toHaveBeenCalledWith(before, last, expect.objectContaining({ by: expect.any(Number) }));
  else expect(ports.restore).not.toHaveBeenCalled();
});
