/*
 * Converts between a stored schedule and the state of a form, and draws that form. `whenOf` fills
 * the state, `WhenFields` hands each edit to its caller as a new object and keeps nothing itself,
 * and `specOf` checks the result on the way back.
 */
import { checkScheduleSpec, MIN_EVERY_MINUTES } from '@lumivane/ai/schedules';
import type { ScheduleSpec } from '@lumivane/core/channels';
import { langTag, tx } from '@lumivane/core/i18n';
import { Segments } from '../../kit/controls/index.ts';

/**
 * Monday first, with 0 for Sunday as in `Date`. The full week is stored as an empty list, which
 * `whenOf` turns back into this one.
 */
const WEEK = [1, 2, 3, 4, 5, 6, 0];
const HOUR = 3_600_000;

/** The fields of all three kinds, so that trying another kind loses nothing. */
export interface When {
  kind: ScheduleSpec['kind'];
  time: string;
  days: number[];
  minutes: string;
  at: string;
}

/**
 * The input wants local time without a zone, but `toISOString` writes UTC, so the offset is added
 * first: at UTC+8, 01:00 UTC gives 09:00.
 */
const localText = (at: number) => new Date(at - new Date(at).getTimezoneOffset() * 60_000).toISOString().slice(0, 16);

/**
 * Kinds other than the spec's own get defaults; for a single run that is the next full hour,
 * counted in UTC. A time input needs two digits for the hour, so `9:00` is padded to `09:00`.
 */
export function whenOf(spec: ScheduleSpec = { kind: 'daily', time: '09:00' }): When {
  const daily = spec.kind === 'daily' ? spec : undefined;
  return {
    kind: spec.kind,
    time: daily?.time.padStart(5, '0') ?? '09:00',
    days: daily?.days?.length ? daily.days : WEEK,
    minutes: String(spec.kind === 'every' ? spec.minutes : 60),
    at: localText(spec.kind === 'once' ? spec.at : Math.ceil(Date.now() / HOUR) * HOUR),
  };
}

/** Throws what the user must put right. */
export function specOf(when: When): ScheduleSpec {
  if (when.kind === 'daily' && when.days.length === 0) throw new Error(tx('至少选一天'));
  // Negated so that an empty or unreadable time, which parses to NaN, is refused too.
  if (when.kind === 'once' && !(Date.parse(when.at) > Date.now())) throw new Error(tx('请选一个将来的时间'));
  return checkScheduleSpec({ ...when, days: when.days.length === WEEK.length ? [] : when.days.toSorted() });
}

/** 1 January 2023 was a Sunday. */
const dayName = (day: number) => new Date(2023, 0, 1 + day).toLocaleDateString(langTag(), { weekday: 'short' });

export function WhenFields({ when, onChange }: { when: When; onChange: (when: When) => void }) {
  const field = (name: 'time' | 'minutes' | 'at') => ({
    className: 'text-input',
    required: true,
    value: when[name],
    onChange: ({ currentTarget }: { currentTarget: HTMLInputElement }) =>
      onChange({ ...when, [name]: currentTarget.value }),
  });
  // Never adds a day twice, which `specOf` relies on when it takes seven entries for the whole
  // week.
  const toggle = (day: number) =>
    onChange({
      ...when,
      days: when.days.includes(day) ? when.days.filter((each) => each !== day) : [...when.days, day],
    });
  return (
    <div className="task-when">
      <Segments
        label={tx('什么时候')}
        value={when.kind}
        options={[
          { value: 'daily', label: tx('按天') },
          { value: 'every', label: tx('按间隔') },
          { value: 'once', label: tx('仅一次') },
        ]}
        onChange={(kind) => onChange({ ...when, kind })}
      />
      {when.kind === 'once' && <input type="datetime-local" aria-label={tx('几点')} {...field('at')} />}
      {when.kind === 'every' && (
        <label>
          {tx('间隔（分钟）')}
          <input type="number" min={MIN_EVERY_MINUTES} max={525_600} {...field('minutes')} />
        </label>
      )}
      {when.kind === 'daily' && (
        <>
          <input type="time" aria-label={tx('几点')} {...field('time')} />
          <div className="task-days">
            {WEEK.map((day) => (
              <button key={day} type="button" aria-pressed={when.days.includes(day)} onClick={() => toggle(day)}>
                {dayName(day)}
              </button>
            ))}
          </div>
        </>
      )}
    </div>
  );
}
