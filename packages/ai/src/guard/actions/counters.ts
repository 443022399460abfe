// Pages count visitors and show prices that change every second. Only what the press is about has to hold still.
import { AMOUNT, namesCost } from '../../ui-labels/index.ts';
import type { Surroundings } from './surroundings.ts';

/** Stands in `counters` for a number that changes by itself. */
const NUMBER = '\uE000';
const WRITTEN = '\\d[\\d.,]*';

/** Accounts, phones and cards. */
const LONG_NUMBER = /\d{6}|@/;

const amountsIn = (text: string) => text.match(new RegExp(AMOUNT, 'gi'))?.length ?? 0;

function fits(counter: string, line: string): boolean {
  const parts = counter.split(NUMBER).map((part) => RegExp.escape(part));
  return new RegExp(`^${parts.join(WRITTEN)}$`, 'u').test(line);
}

/** The button or a line says what is to be paid. Such a line may never run. */
const namesPrice = ({ words, priced }: Surroundings) =>
  priced === true ||
  words.some((line, index) => namesCost(line) && AMOUNT.test([line, words[index + 1] ?? ''].join(' ')));

/**
 * Whether two readings of a line differ only in numbers that change by themselves and have nothing to do with the press:
 * counts of visitors, and prices beside the one that is to be paid.
 */
export function isOnlyCounting(before: string, now: string, around: Surroundings): boolean {
  const counter = around.counters?.find((each) => fits(each, now));
  if (!counter || !fits(counter, before)) return false;
  const above = around.words[around.words.indexOf(now) - 1] ?? '';
  const isNamed = namesCost(now) || (namesCost(above) && !/\d/.test(above));
  if (isNamed || LONG_NUMBER.test(now)) return false;
  if (amountsIn(now) > amountsIn(counter)) return around.pays === true && namesPrice(around);
  // A number without a word may be a price whose currency stands elsewhere.
  return /\p{L}/u.test(now) || !around.pays;
}
