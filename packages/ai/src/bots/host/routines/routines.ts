/*
 * Turns loosely typed input into routine fields and keeps the library's stored list, its clients
 * and its due summary in step. checkRoutine merges a change into the current routine and returns
 * the checked fields without storing them. updateRoutines runs a change function inside the
 * library's routine queue, compares the lists before and after, then saves, tells the clients and
 * refreshes the summary. refreshDue reports a new summary only when the count or the earliest time
 * moved.
 */
import type { BotRoutine } from '@lumivane/core/bots';
import type { ScheduleSpec } from '@lumivane/core/channels';
import { recordOf } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { nextRunAt } from '../../../schedules/index.ts';
import { oneLine } from '../../texts/index.ts';
import { botOf, type VaultState } from '../engine.ts';
import { HostError, idOf, modelRefOf, numberOf, type Params, textOf, wordListOf, wordsOf } from '../params.ts';
import { summaryChanged } from '../status.ts';

/**
 * Compared with name.length, so a character outside the basic Unicode plane counts as two.
 */
const NAME = 60;
const PROMPT = 20_000;

export type RoutineFields = Pick<
  BotRoutine,
  'botId' | 'name' | 'prompt' | 'spec' | 'enabled' | 'allow' | 'model' | 'paused'
>;

/**
 * Builds a fresh object for each kind, so properties the kind doesn't know never get into the
 * spec.
 */
function specOf(value: unknown, minEveryMin: number): ScheduleSpec {
  const { kind, time, days, minutes, at } = recordOf(value);
  if (kind === 'daily') {
    const clock = textOf(time, 5);
    const isDay = (day: unknown) => Number.isInteger(day) && (day as number) >= 0 && (day as number) <= 6;
    const areDays = days === undefined || (Array.isArray(days) && days.every(isDay));
    if (!/^\d{1,2}:\d\d$/.test(clock) || !areDays) throw new HostError('invalid', 'spec');
    // Days 1, 1, 3 become 1, 3. Without days the key is left out, while an empty list is kept as
    // an empty list.
    return { kind, time: clock, ...(days !== undefined && { days: [...new Set(days as number[])] }) };
  }
  if (kind === 'every') {
    // Rounding comes before the limit: with a minimum of 15, 14.6 counts as 15 and passes, 14.4
    // counts as 14 and is refused.
    const every = Math.round(numberOf(minutes) ?? 0);
    if (every < minEveryMin) throw new HostError('invalid', tx('最短每 {n} 分钟一次', { n: minEveryMin }));
    return { kind, minutes: every };
  }
  const once = numberOf(at);
  if (kind !== 'once' || once === undefined) throw new HostError('invalid', 'spec');
  return { kind, at: once };
}

function allowOf(value: unknown): BotRoutine['allow'] {
  const { hosts, sets } = recordOf(value);
  // Trimming and lower-casing must come before the Set, so that two spellings of one host end up
  // as one entry.
  const names = wordListOf(hosts, 50, 253).map((host) => host.trim().toLowerCase());
  return { hosts: [...new Set(names)].filter(Boolean), sets: wordListOf(sets, 50, 200) };
}

/** The fields of a routine after a change: what the change doesn't name stays. */
export function checkRoutine(library: VaultState, change: Params, current?: BotRoutine): RoutineFields {
  const { limits, ports } = library.host;
  // Tests for the key, not the value: a field sent as null replaces the stored value and doesn't
  // fall back to it.
  const given = <Field extends keyof RoutineFields>(field: Field): unknown =>
    Object.hasOwn(change, field) ? change[field] : current?.[field];
  // A stored routine keeps its bot: change.botId is read only when there is no current one.
  const botId = current?.botId ?? botOf(library, idOf(change.botId)).bot.id;
  const name = oneLine(textOf(given('name'), 400));
  const prompt = wordsOf(given('prompt'), PROMPT).trim();
  if (!name || name.length > NAME) throw new HostError('invalid', tx('例行任务要有名字，最多 {n} 个字', { n: NAME }));
  if (!prompt) throw new HostError('invalid', tx('写清楚例行任务要做什么'));
  // A new routine is on unless told otherwise; a given value other than true switches it off.
  const enabled = given('enabled') === undefined || given('enabled') === true;
  // A schedule that is over, or that is closer than the limits allow by now, still lets its routine be renamed or switched off.
  const isNewSpec = !current || Object.hasOwn(change, 'spec');
  const spec = isNewSpec ? specOf(change.spec, limits.routine.minEveryMin) : current.spec;
  const isChecked = isNewSpec || (enabled && !current.enabled);
  // A next run of 0 means that the schedule has none, for example because its only time has
  // passed.
  if (isChecked && nextRunAt(spec, ports.clock.now()) === 0)
    throw new HostError('invalid', tx('这个时间表一次都不会跑'));
  const model = modelRefOf(given('model'));
  return {
    botId,
    name,
    prompt,
    spec,
    enabled,
    allow: allowOf(given('allow')),
    ...(model && { model }),
    ...(current?.paused && { paused: current.paused }),
  };
}

function dueOf({ bots }: VaultState, list: BotRoutine[]): VaultState['due'] {
  const next = list
    .filter((routine) => routine.enabled && !routine.paused && routine.next > 0 && bots.get(routine.botId)?.mine)
    .map((routine) => routine.next);
  // Next times 500 and 300 give a count of 2 and 300. The empty case needs its own 0, since
  // Math.min without arguments is Infinity.
  return { on: next.length, next: next.length > 0 ? Math.min(...next) : 0 };
}

export function refreshDue(library: VaultState, list: BotRoutine[]): void {
  const due = dueOf(library, list);
  if (due.on === library.due.on && due.next === library.due.next) return;
  library.due = due;
  summaryChanged(library.host);
}

/** One change after another. Routines that stay the same object count as unchanged, and so nothing may be edited in place. */
export const updateRoutines = (
  library: VaultState,
  change: (list: BotRoutine[]) => BotRoutine[],
): Promise<BotRoutine[]> =>
  library.routineQ(async () => {
    const old = await library.vs.routines();
    const list = change(old);
    // Compared by object identity, while removals go by id: a routine replaced by a new object
    // with the same id counts as changed, not as removed.
    const changed = list.filter((routine) => !old.includes(routine));
    const removed = old.filter(({ id }) => !list.some((routine) => routine.id === id));
    // Saving comes before the pushes, so a failed write rejects the call and clients hear nothing
    // of it.
    if (changed.length > 0 || removed.length > 0) await library.vs.saveRoutines(list);
    if (library.active) {
      const { clients } = library.host;
      for (const routine of changed) clients.push({ t: 'routine', routine }, { botId: routine.botId, kind: 'state' });
      for (const { id } of removed) clients.push({ t: 'routine.removed', id }, { kind: 'state' });
    }
    // Runs even when the list is unchanged, since the summary also depends on which bots are the
    // owner's.
    refreshDue(library, list);
    return list;
  });
