/*
 * Turns the loose arguments of `phone_clock` into a checked `PhoneClock`, and words such a clock
 * for the card and for the model. `clockOf` throws at the first argument that doesn't fit, so the
 * wording functions can rely on its ranges. Optional parts that are empty are left out of the
 * object instead of being set to undefined.
 */
import { mt, tx } from '@lumivane/core/i18n';
import { onOneLine } from '../../desktop/index.ts';
import type { PhoneClock } from '../native.ts';
import { textArg } from './result.ts';

/** As phones number them. */
const WEEKDAY_NUMBERS: Record<string, number> = { sun: 1, mon: 2, tue: 3, wed: 4, thu: 5, fri: 6, sat: 7 };

const LONGEST_TIMER = 24 * 3600;
const LONGEST_TITLE = 200;

const invalid = (zh: string, en: string) => new Error(mt(zh, en));

function timeOfDay(written: unknown): { hour: number; minute: number } {
  // Takes a full-width colon too, and an hour of one digit: 7:30 passes, 7:5 and 24:00 don't.
  // Without a match the empty array leaves `hour` undefined, which the next check refuses.
  const [, hour, minute] = /^(\d{1,2})[:：](\d{2})$/.exec(textArg(written)) ?? [];
  if (hour === undefined || Number(hour) > 23 || Number(minute) > 59)
    throw invalid('time 写成 HH:MM（24 小时制），比如 07:30', 'time must be HH:MM on a 24-hour clock, e.g. 07:30');
  return { hour: Number(hour), minute: Number(minute) };
}

function weekdays(written: unknown): number[] | undefined {
  if (written === undefined || written === null) return undefined;
  // A single name counts as a list of one.
  const names = Array.isArray(written) ? written : [written];
  const numbers = names.map((name) => WEEKDAY_NUMBERS[textArg(name).toLowerCase()]);
  if (numbers.some((number) => number === undefined))
    throw invalid('days 只能是 sun、mon、tue、wed、thu、fri、sat', 'days takes sun, mon, tue, wed, thu, fri and sat');
  // Repeats are dropped and the order is fixed: mon, sun, mon gives 2, 1, 2 and ends as [1, 2]. An
  // empty list answers the same as none, an alarm that doesn't repeat.
  const days = [...new Set(numbers as number[])].sort((a, b) => a - b);
  return days.length > 0 ? days : undefined;
}

/** In the time zone of this computer. A date alone is that day's beginning. */
function moment(written: unknown, field: string): { at: number; isDate: boolean } {
  const text = textArg(written);
  // Seconds are let through but not captured, so 08:30:45 is taken as 08:30.
  const [, date, time] = /^(\d{4}-\d{2}-\d{2})(?:[T ](\d{2}:\d{2})(?::\d{2})?)?$/.exec(text) ?? [];
  // Without a zone suffix, a date with a time is read as local. The explicit 00:00 matters, as
  // JavaScript reads a bare date as UTC.
  const at = date ? new Date(`${date}T${time ?? '00:00'}:00`) : undefined;
  // 2026-02-31 would else become a day in March.
  const isReal = at && !Number.isNaN(at.getTime()) && at.getDate() === Number(date!.slice(-2));
  if (!isReal)
    throw invalid(
      `${field} 写成 YYYY-MM-DD HH:MM（全天的只写日期）`,
      `${field} must be YYYY-MM-DD HH:MM (the date alone for a whole day)`,
    );
  return { at: at.getTime(), isDate: !time };
}

/** Checks the arguments of `phone_clock`. */
export function clockOf(args: Record<string, unknown>): PhoneClock {
  const label = textArg(args.title).slice(0, LONGEST_TITLE);
  if (args.kind === 'alarm') {
    const days = weekdays(args.days);
    return { kind: 'alarm', ...timeOfDay(args.time), ...(label && { label }), ...(days && { days }) };
  }
  if (args.kind === 'timer') {
    // Rounded before the range check: 0.5 becomes 1 and passes, 0.4 becomes 0 and fails. Text that
    // is no number gives NaN, which fails both comparisons, hence the negated condition.
    const seconds = Math.round(Number(args.seconds));
    if (!(seconds >= 1 && seconds <= LONGEST_TIMER))
      throw invalid(`seconds 要在 1 到 ${LONGEST_TIMER} 之间`, `seconds must lie between 1 and ${LONGEST_TIMER}`);
    return { kind: 'timer', seconds, ...(label && { label }) };
  }
  if (args.kind !== 'event') throw invalid('kind 只能是 alarm、timer 或 event', 'kind must be alarm, timer or event');
  if (!label) throw invalid('日程要有 title', 'An event needs a title');
  const start = moment(args.start, 'start');
  const end = textArg(args.end) ? moment(args.end, 'end').at : undefined;
  // An end equal to the start is allowed. A date alone as the end means that day's midnight, so it
  // is refused after a start with a later time on the same day.
  if (end !== undefined && end < start.at) throw invalid('end 不能早于 start', 'end must not lie before start');
  const place = textArg(args.place).slice(0, LONGEST_TITLE);
  return {
    kind: 'event',
    title: label,
    start: start.at,
    ...(end !== undefined && { end }),
    ...(place && { place }),
    ...(start.isDate && { allDay: true }),
  };
}

const twoDigits = (number: number) => String(number).padStart(2, '0');

const timeText = ({ hour, minute }: Extract<PhoneClock, { kind: 'alarm' }>) => `${hour}:${twoDigits(minute)}`;

function durationText(seconds: number): string {
  // 5400 seconds give 1, 30 and 0, shown as 1:30:00; 90 seconds have no hours and show as 1:30.
  const [hours, minutes, rest] = [Math.floor(seconds / 3600), Math.floor(seconds / 60) % 60, seconds % 60];
  return hours > 0 ? `${hours}:${twoDigits(minutes)}:${twoDigits(rest)}` : `${minutes}:${twoDigits(rest)}`;
}

/** What the card says. */
export function clockStep(clock: PhoneClock): string {
  if (clock.kind === 'alarm') return tx('设闹钟 {time}', { time: timeText(clock) });
  if (clock.kind === 'timer') return tx('设计时器 {time}', { time: durationText(clock.seconds) });
  return tx('往日历里加日程「{title}」', { title: onOneLine(clock.title) });
}

/**
 * Speaks of handing over, since a calendar may still wait for Save in its own UI.
 */
export function clockDone(clock: PhoneClock, app: string): string {
  if (clock.kind === 'alarm')
    return mt(
      `已经把 ${timeText(clock)} 的闹钟交给「${app}」。`,
      `Handed an alarm for ${timeText(clock)} to "${app}".`,
    );
  if (clock.kind === 'timer')
    return mt(
      `已经把 ${durationText(clock.seconds)} 的计时器交给「${app}」。`,
      `Handed a timer of ${durationText(clock.seconds)} to "${app}".`,
    );
  return mt(
    `已经把日程「${clock.title}」交给「${app}」。有的日历要在它的界面上再点一次保存：看下面的界面，没保存就点保存。`,
    `Handed the event "${clock.title}" to "${app}". Some calendars still want Save tapped in their own UI: check the UI below, and tap Save if it is not saved yet.`,
  );
}
