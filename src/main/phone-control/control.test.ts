/*
 * Checks the time limits of phone operations, and how conversations and bots get at a connected
 * phone. Apart from the table of limits, each test builds a fresh control through `setUp`, over a
 * real device hub but with a fake runner. Connections are offered and withdrawn at the hub and the
 * shared `settings` changed midway; the tests then look at what was returned or refused, which
 * commands arrived and how many runners were made.
 */
import { createDeviceHub } from '@lumivane/ai/bots/devices';
import type { PhoneNative, PhoneRunner } from '@lumivane/ai/phone';
import { expect, it, vi } from 'vitest';
import { createPhoneControl } from './control.ts';
import { limitOf, nativeOf } from './natives.ts';

/**
 * Returns the `settings` object itself, so a test can switch control off or lower the tier midway:
 * the ports read it anew at each call. `runners` collects the native given to each runner made, so
 * its length counts them.
 */
function setUp({ on = true, tier = 'operate' } = {}) {
  const hub = createDeviceHub();
  const settings = { on, tier, chosen: undefined as string | undefined };
  const runners: PhoneNative[] = [];
  const runner = {
    end: vi.fn(),
    poke: vi.fn(() => true),
    replay: vi.fn(),
    tools: vi.fn(() => [{ name: 'phone_apps', execute: async () => 'apps' }]),
  };
  const phones = createPhoneControl({
    hub,
    createRunner(native) {
      runners.push(native);
      return runner as unknown as PhoneRunner;
    },
    isOn: () => settings.on,
    mayOperate: () => settings.tier !== 'view',
    chosen: () => settings.chosen,
  });
  // Answers a command at once with what `answer` returns; `undefined` leaves it without a reply.
  // Recorders that return `commands.push(...)` do reply, as `push` gives the new length.
  const connect = (id: string, answer: (command: { id: string; c: string; a: unknown }) => unknown = () => ({})) =>
    hub.offer(id, `device ${id}`, { name: id, kind: 'phone' }, (command) => {
      const result = answer(command);
      if (result !== undefined) hub.reply(id, { id: command.id, ok: true, r: result });
    });
  return { hub, settings, runners, runner, phones, connect };
}

// The limit grows with what the steps ask for: 30,000 for none, 38,000 for one tap, 58,000 when
// that tap may wait 30 seconds for a text.
it.each([
  ['one plain step', 'act', { steps: [{ action: 'tap' }] }, 38_000],
  ['a long wait for a text', 'act', { steps: [{ action: 'tap', expect: 'x', timeout_s: 30 }] }, 58_000],
  ['a plain pause', 'act', { steps: [{ action: 'wait', ms: 9000 }] }, 43_000],
  ['no steps', 'act', {}, 30_000],
  ['an app that comes up', 'launch', { pkg: 'x' }, 40_000],
  ['a signal', 'interrupt', {}, 3000],
] as const)('gives a phone time for %s', (_, operation, argument, limit) =>
  expect(limitOf(operation, argument)).toBe(limit),
);

it('sends each operation under its name, and passes on why it failed', async () => {
  const { hub, connect } = setUp();
  const commands: unknown[] = [];
  connect('one', ({ c, a }) => commands.push([c, a]));
  const native = nativeOf(hub, 'one');
  await native.launch({ pkg: 'app', resume: true });
  expect(commands).toEqual([['launch', { pkg: 'app', resume: true }]]);
  hub.withdraw('one');
  await expect(native.status({})).rejects.toThrow('device gone');
});

it('lends only a phone that may command this computer, and only while that is switched on', async () => {
  const { settings, phones, connect } = setUp();
  const options = { sid: 'chat' } as Parameters<typeof phones.tools>[0];
  expect(phones.tools(options)).toEqual([]);
  connect('one');
  connect('two');
  expect(phones.remotePhone()?.id).toBe('one');
  expect(phones.tools(options)).toHaveLength(1);
  settings.chosen = 'device two';
  expect(phones.remotePhone()?.id).toBe('two');
  const [tool] = phones.tools(options);
  // The tool was fetched while control was on. It must check again at each run, or a turn under
  // way would go on after the switch.
  const run = () => tool!.execute('call', {});
  expect(await run()).toBe('apps');
  settings.on = false;
  await expect(run()).rejects.toThrow('关掉');
  expect([phones.remotePhone(), phones.tools(options), phones.connectedPhone()?.id]).toEqual([null, [], 'two']);
  settings.tier = 'view';
  expect(phones.connectedPhone()).toBeNull();
});

it('stops in the middle of a road or a list of steps once it is switched off, and gives the phone back', async () => {
  const { settings, runners, phones, connect } = setUp();
  const commands: string[] = [];
  connect('one', ({ c }) => commands.push(c));
  phones.tools({ sid: 'chat' } as Parameters<typeof phones.tools>[0]);
  const [ours] = runners;
  // Two guards over one phone: `ours` heeds the switch and the tier, `bots` the tier alone. So
  // `bots.observe` still passes with the switch off.
  const bots = phones.remoteNative('one');
  await ours!.observe({});
  settings.on = false;
  await expect(ours!.act({ gen: 1, steps: [] })).rejects.toThrow('关掉');
  await bots.observe({});
  settings.tier = 'view';
  await expect(bots.act({ gen: 1, steps: [] })).rejects.toThrow('关掉');
  await ours!.release({});
  // The two refused `act` calls are missing, as they never reached the phone, while `release` got
  // through with everything off.
  expect(commands).toEqual(['observe', 'observe', 'release']);
});

it('forgets all about a phone when it goes, and what was allowed there', () => {
  const { hub, runners, phones, connect } = setUp();
  const options = { sid: 'chat' } as Parameters<typeof phones.tools>[0];
  connect('one');
  phones.tools(options);
  phones.tools(options);
  expect(runners).toHaveLength(1);
  hub.withdraw('one');
  // The fake `poke` returns true, so false here shows that no runner was left to ask.
  expect(phones.poke('chat')).toBe(false);
  connect('one');
  phones.tools(options);
  expect(runners).toHaveLength(2);
});

it('goes on in the same turn with a phone whose line has broken and come back', async () => {
  const { hub, runners, phones, connect } = setUp();
  const offer = (id: string) => hub.offer(id, 'device one', { name: 'one', kind: 'phone' }, () => {});
  offer('one');
  const [tool] = phones.tools({ sid: 'chat' } as Parameters<typeof phones.tools>[0]);
  hub.withdraw('one');
  // Another device, so the tool must not move over to it, but wait until `device one` returns
  // under the new id `two`.
  connect('other');
  const running = tool!.execute('call', {});
  offer('two');
  expect(await running).toBe('apps');
  expect(runners).toHaveLength(2);
});

it('begins without a road when the phone does not tell of one in time, and waits for one that is being gone', async () => {
  vi.useFakeTimers();
  const { runner, phones, connect } = setUp();
  connect('one');
  runner.replay.mockReturnValueOnce(new Promise(() => {}));
  const silent = phones.replay('chat', 'task');
  // Past the 2,500 ms that a silent phone gets. In the second part `onStart` stops that clock, so
  // a road of 9,000 ms is waited for to its end.
  await vi.advanceTimersByTimeAsync(3000);
  expect(await silent).toBeNull();

  const replayed = { note: 'done', mode: 'done', done: 1, total: 1, ms: 9000 };
  runner.replay.mockImplementationOnce(async (_sid, _task, { onStart }) => {
    onStart('app');
    await new Promise((resolve) => setTimeout(resolve, 9000));
    return replayed;
  });
  const started = phones.replay('chat', 'task');
  await vi.advanceTimersByTimeAsync(9000);
  expect(await started).toBe(replayed);
  vi.useRealTimers();
});

it('takes only whole roads from a phone', async () => {
  const { phones, connect } = setUp();
  const step = { action: 'tap', target: 'Send' };
  const road = { id: 'r1', app: 'app', asks: ['send'], steps: [step], hits: 1, fails: 0, used: 5, at: 4 };
  // One bad step costs the whole road: it is dropped, not shortened.
  const broken = { ...road, id: 'r2', steps: [step, { action: 'format' }] };
  connect('one', () => ({ on: true, routes: [road, broken, null, { ...road, app: 7 }] }));
  expect(await phones.routes('one').load()).toEqual({ on: true, routes: [road] });
});
