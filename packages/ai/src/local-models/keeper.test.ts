/*
 * Drives a `LocalKeeper` by a clock that moves only when a test says so. `setUp` fakes the loaded
 * model, the memory reading and the notices, and `after` advances the time and ticks once, so each
 * expectation names the exact millisecond at which a model goes.
 */
import { expect, it } from 'vitest';
import { type KeeperDeps, LocalKeeper } from './keeper.ts';

const MINUTE = 60_000;

function setUp(idleMinutes: number, changes: Partial<KeeperDeps> = {}) {
  const world = { key: 'a' as string | undefined, now: 0, notices: [] as string[] };
  const keeper = new LocalKeeper({
    current: () => (world.key ? { key: world.key, name: 'Model' } : undefined),
    loading: () => false,
    async unload() {
      world.key = undefined;
    },
    ensure: async () => {},
    now: () => world.now,
    idleMs: () => idleMinutes * MINUTE,
    memory: async () => ({ total: 64, available: 20, pressure: 'normal' }),
    notify: (text) => world.notices.push(text),
    ...changes,
  });
  // Makes the keeper note the model at time 0; otherwise the first tick would take it for newly
  // loaded and restart the idle time.
  keeper.touch();
  const after = (ms: number) => {
    world.now += ms;
    return keeper.tick();
  };
  return { keeper, world, after };
}

it('counts the idle time from the end of the last request', async () => {
  const { keeper, world, after } = setUp(5);
  const [first, second] = [keeper.hold('a'), keeper.hold('a')];
  first();
  // Releasing twice counts once, so the second request still holds the model through the hour that
  // follows.
  first();
  expect(await after(60 * MINUTE)).toBeUndefined();
  second();
  expect([await after(5 * MINUTE - 1), await after(1), world.key]).toEqual([undefined, 'idle', undefined]);
});

it('unloads a minute after the last owner lets go, but not a model that nobody had selected', async () => {
  const { keeper, world, after } = setUp(0);
  keeper.select('1:chat', 'a');
  keeper.select('11:bot', 'a');
  // The colon matters: `11:bot` doesn't start with `1:` and keeps the model selected.
  keeper.dropOwners('1:');
  expect(await after(1440 * MINUTE)).toBeUndefined();
  keeper.touch();
  keeper.select('11:bot', null);
  expect([await after(MINUTE - 1), await after(1)]).toEqual([undefined, 'deselected']);
  world.key = 'b';
  expect([await after(0), await after(1440 * MINUTE)]).toEqual([undefined, undefined]);
});

it.each([
  { available: 3, pressure: 'warn' },
  { available: 20, pressure: 'critical' },
] as const)('gives way at %j, unless a request begins during the reading', async (reading) => {
  let release: (() => void) | undefined;
  const { keeper, world, after } = setUp(10, {
    async memory() {
      // Only the first reading starts a request, which stops that tick; the next one finds the
      // model idle and unloads it. Of 64, the limit is 3.2, so 3 is too little even without
      // critical pressure.
      release ??= keeper.hold('a');
      return { total: 64, ...reading };
    },
  });
  expect(await after(0)).toBeUndefined();
  release?.();
  expect([await after(0), await after(0), world.notices]).toEqual(['memory', undefined, ['内存紧张，已卸载 Model']]);
});

it('cancels a warm-up at the next pick', async () => {
  const { keeper } = setUp(10, {
    ensure: (_, signal) => new Promise((_, reject) => signal.addEventListener('abort', () => reject(signal.reason))),
  });
  const picks = await Promise.allSettled([keeper.warm('a'), keeper.warm('b'), keeper.warm(null)]);
  expect(picks).toMatchObject([{ reason: { name: 'AbortError' } }, { status: 'rejected' }, { status: 'fulfilled' }]);
});
