/*
 * Runs the scheduler against a mocked store, a fake clock and a chosen time zone, so that each
 * case can place a task at an exact moment. The scheduler cases add a task, move the clock or the
 * zone, call tick by hand, and look at how often dispatch was called or what the list then holds.
 * Nothing calls start, so no interval ticks in between. The two tables before them check nextRunAt
 * and checkScheduleSpec directly.
 */
import type { ScheduledTask, ScheduleSpec } from '@lumivane/core/channels';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { checkScheduleSpec, createScheduler, nextRunAt } from './index.ts';

const at = Date.parse;
const daily = (time: string, days?: number[]): ScheduleSpec => ({ kind: 'daily', time, days });

// Local dates follow TZ. The clock starts on a Saturday at 08:00 in Berlin, so a daily task for
// 09:00 is first due an hour later, and one for 08:00 only the next day.
beforeEach(() => {
  vi.stubEnv('TZ', 'Europe/Berlin');
  vi.useFakeTimers({ now: at('2027-01-09T08:00+01:00') });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllEnvs();
});

// The table is built before the zone is stubbed, so its instants carry their own offsets. On 28
// March 02:30 does not exist and becomes 03:30. On 31 October 02:10+01:00 lies in the second pass
// of the hour, when the first 02:30 is already over, so the next run is on 1 November.
it.each<[string, ScheduleSpec, string, string]>([
  ['the allowed weekday', daily('07:30', [1]), '2027-01-09T08:00+01:00', '2027-01-11T07:30+01:00'],
  ['a week later', daily('07:30', [6]), '2027-01-09T07:30+01:00', '2027-01-16T07:30+01:00'],
  ['the same hour after a short night', daily('08:00'), '2027-03-27T08:00+01:00', '2027-03-28T08:00+02:00'],
  ['the same hour after a long night', daily('08:00'), '2027-10-30T08:00+02:00', '2027-10-31T08:00+01:00'],
  ['an hour that is skipped', daily('02:30'), '2027-03-27T02:30+01:00', '2027-03-28T03:30+02:00'],
  ['not again in an hour that repeats', daily('02:30'), '2027-10-31T02:10+01:00', '2027-11-01T02:30+01:00'],
  ['no sooner than the minimum', { kind: 'every', minutes: 1 }, '2027-01-09T08:00Z', '2027-01-09T08:05Z'],
])('next run: %s', (_, spec, now, next) => {
  expect(new Date(nextRunAt(spec, at(now)))).toEqual(new Date(next));
});

// A string stands for a piece of the expected error. 31 February would roll over into March, 07:59
// is a minute before the fake now, 7.6 minutes are rounded to 8, and '1' and 1 count as one day.
it.each<[object, object | string]>([
  [
    { kind: 'once', at: '2027-02-01 09:00' },
    { kind: 'once', at: at('2027-02-01T09:00+01:00') },
  ],
  [{ kind: 'once', at: '2027-02-01' }, 'once 的 at'],
  [{ kind: 'once', at: '2027-02-31 09:00' }, 'once 的 at'],
  [{ kind: 'once', at: '2027-01-09 07:59' }, 'once 的 at'],
  [
    { kind: 'every', minutes: '7.6' },
    { kind: 'every', minutes: 8 },
  ],
  [{ kind: 'every', minutes: 4 }, '至少 5'],
  [{ kind: 'daily', time: ' 7:30 ', days: ['1', 1] }, daily('7:30', [1])],
  [{ kind: 'daily', time: '24:00' }, 'HH:MM'],
  [{ kind: 'daily', time: '07:30', days: [7] }, '0–6'],
  [{ kind: 'daily', time: '07:30', days: 1 }, '数组'],
  [{}, 'when.kind'],
])('checks %o', (given, result) => {
  if (typeof result === 'string') expect(() => checkScheduleSpec(given)).toThrow(result);
  else expect(checkScheduleSpec(given)).toEqual(result);
});

function setUp(stored: ScheduledTask[] = []) {
  const store = { load: () => stored, save: vi.fn(), dispatch: vi.fn(() => true) };
  return { ...store, scheduler: createScheduler(store) };
}

it('saves nothing over tasks that could not be read, and finds them later', async () => {
  const task = await setUp().scheduler.upsert({ name: 'Tea', spec: daily('09:00') });
  // Only the first load throws. The scheduler then still counts as not loaded, so list asks the
  // store again.
  const load = vi
    .fn(() => [task])
    .mockImplementationOnce(() => {
      throw new Error('busy');
    });
  const save = vi.fn();
  const scheduler = createScheduler({ load, save, dispatch: () => true });
  await expect(scheduler.upsert({ name: 'New', spec: daily('09:00') })).rejects.toThrow('busy');
  expect(save).not.toHaveBeenCalled();
  expect(await scheduler.list()).toEqual([task]);
});

const later = (days: number) => vi.setSystemTime(Date.now() + days * 86_400_000);

it('keeps a task due until it is taken, and does not catch up on the time it was switched off', async () => {
  const { scheduler, dispatch } = setUp();
  const { id, next } = await scheduler.upsert({ spec: daily('09:00'), mode: 'thread' });
  later(3);
  // An edit that leaves the schedule alone keeps the due time, even one that is three days past.
  expect((await scheduler.upsert({ id, name: 'renamed' })).next).toBe(next);
  dispatch.mockReturnValueOnce(false);
  // The first tick is turned down and leaves the task due, the second is taken and moves next to
  // 09:00 today, and the third finds nothing due. So there are two calls, and three days away cost
  // one run.
  await Promise.all([scheduler.tick(), scheduler.tick(), scheduler.tick()]);
  expect(dispatch).toHaveBeenCalledTimes(2);
  await scheduler.done(id, { status: 'error', chat: 'c1', error: 'x'.repeat(400) });
  expect(await scheduler.list()).toMatchObject([{ chat: 'c1', last: { at: Date.now(), error: 'x'.repeat(300) } }]);

  await scheduler.upsert({ id, enabled: false });
  later(7);
  // Switching on plans afresh from 19 January 08:00, so next is 09:00 that day and the tick has
  // nothing to run.
  await scheduler.upsert({ id, enabled: true });
  await scheduler.tick();
  expect(dispatch).toHaveBeenCalledTimes(2);
});

it('waits no longer than usual after the clock was ahead for a while', async () => {
  const { scheduler } = setUp();
  later(365);
  await scheduler.upsert({ spec: daily('09:00') });
  later(-365);
  // The task was planned for January 2028. That is later than the two coming runs, on 9 and 10
  // January 2027, so the tick moves it to the nearer one.
  await scheduler.tick();
  expect(await scheduler.list()).toMatchObject([{ next: at('2027-01-09T09:00+01:00') }]);
});

it('runs once for its time though the clock was years behind for a while', async () => {
  const { scheduler, dispatch } = setUp();
  await scheduler.upsert({ spec: daily('09:00') });
  vi.setSystemTime(at('2027-01-09T09:00+01:00'));
  await scheduler.tick();
  // The tick in 2000 pulls next back to that year. Once the clock is right again, next lies before
  // the last run and is counted from that run instead, which gives 10 January and no second
  // dispatch.
  for (const now of ['2000-01-01T00:00Z', '2027-01-09T10:00+01:00']) {
    vi.setSystemTime(at(now));
    await scheduler.tick();
  }
  expect(dispatch).toHaveBeenCalledOnce();
  expect(await scheduler.list()).toMatchObject([{ next: at('2027-01-10T09:00+01:00') }]);
});

it('on a full disk refuses an edit, but does not repeat a run', async () => {
  const { scheduler, save, dispatch } = setUp();
  const { id } = await scheduler.upsert({ name: 'a', spec: { kind: 'once', at: Date.now() + 1 } });
  save.mockRejectedValue(new Error('full'));
  await expect(scheduler.upsert({ id, name: 'b' })).rejects.toThrow('full');
  later(1);
  await expect(scheduler.tick()).rejects.toThrow('full');
  // The run is kept in memory although its save failed. The task is now switched off, so this tick
  // changes nothing, saves nothing and does not reject.
  await scheduler.tick();
  expect(dispatch).toHaveBeenCalledOnce();

  // A new scheduler that loads a task still marked as running takes that run for interrupted.
  const restarted = setUp(await scheduler.list()).scheduler;
  expect(await restarted.list()).toMatchObject([
    { name: 'a', enabled: false, last: { status: 'error', error: '已中断' } },
  ]);
});

// The run is planned for 07:00Z, which is 08:00 in Berlin on 10 January. In New York 08:00 is
// 13:00Z, so at 07:05Z it still waits. In Tokyo 08:00 has passed by 08:00Z and the next is 16
// hours after the plan, so the run is made up for at once.
it.each([
  ['west', 'America/New_York', '2027-01-10T07:05Z', 0, '2027-01-10T13:00Z'],
  ['west, and too late for it', 'America/New_York', '2027-01-10T14:00Z', 1, '2027-01-11T13:00Z'],
  ['east', 'Asia/Tokyo', '2027-01-09T20:00Z', 0, '2027-01-09T23:00Z'],
  ['east, and too late for it', 'Asia/Tokyo', '2027-01-10T08:00Z', 1, '2027-01-10T23:00Z'],
])('keeps the hour of a daily task on a journey %s', async (_, zone, now, runs, next) => {
  const { scheduler, dispatch } = setUp();
  await scheduler.upsert({ name: 'Tea', spec: daily('08:00') });
  vi.stubEnv('TZ', zone);
  vi.setSystemTime(at(now));
  await scheduler.tick();
  expect(dispatch).toHaveBeenCalledTimes(runs);
  expect(await scheduler.list()).toMatchObject([{ next: at(next) }]);
});

it('does not run a second time on one day for whoever goes west after the first', async () => {
  const { scheduler, dispatch } = setUp();
  await scheduler.upsert({ spec: daily('09:00') });
  vi.setSystemTime(at('2027-01-09T09:00+01:00'));
  await scheduler.tick();
  vi.stubEnv('TZ', 'Europe/Lisbon');
  // 09:00 in Lisbon is an hour after 09:00 in Berlin, so it comes again on the day of the first
  // run. It is passed over, and the second run waits for 10 January.
  for (const now of ['2027-01-09T08:30Z', '2027-01-09T09:00Z', '2027-01-10T09:00Z']) {
    vi.setSystemTime(at(now));
    await scheduler.tick();
    expect(dispatch).toHaveBeenCalledTimes(now.startsWith('2027-01-09') ? 1 : 2);
  }
});
