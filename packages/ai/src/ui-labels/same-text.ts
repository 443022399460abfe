import { withPlainAmounts } from './amounts.ts';

/** Also the number in "59 s left" or "15 min". */
const CLOCK = /\d+(?::\d{2}){1,2}|\d+(?=\s*(?:秒|分钟|(?:s|secs?|seconds?|mins?|minutes?)(?![a-z])))/gi;
const SPELLED_CLOCK = /(\d+)\s*(?:分钟?|min|m)\s*(\d{1,2})\s*(?:秒|sec|s)/gi;
/** Seconds by which a time on the screen may lag behind. */
const LAG = 3;

const inUnits = (clock: string) => clock.split(':').reduce((sum, part) => sum * 60 + Number(part), 0);

/**
 * Equal, but for prices written in another way, clocks that have gone on, and the time that is left to pay. A button's own name may only count down: a
 * later time on it is another train.
 */
export function isSameText(before: string, now: string, seconds: number, isOwnName = false): boolean {
  const [was, is] = [before, now].map((text) => withPlainAmounts(text).replace(SPELLED_CLOCK, '$1:$2')) as [
    string,
    string,
  ];
  if (was === is) return true;
  if (was.replace(CLOCK, '') !== is.replace(CLOCK, '')) return false;
  const clocks = is.match(CLOCK) ?? [];
  return (was.match(CLOCK) ?? []).every((clock, index) => {
    const later = inUnits(clocks[index] ?? '') - inUnits(clock);
    if (isOwnName && later > 0) return false;
    const gone = Math.abs(later);
    return gone === 0 || Math.abs(gone - seconds) <= LAG || Math.abs(gone - seconds / 60) <= 1;
  });
}
