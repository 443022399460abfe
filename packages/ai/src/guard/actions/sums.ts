// Whether money is at stake beside a press.
import type { AroundInfo, ElementInfo } from '../../page-scripts/index.ts';
import { AMOUNT, namesCost, sumsIn } from '../../ui-labels/index.ts';

const namesOf = ({ name, words, title }: Partial<ElementInfo>) => [name, words, title];

/** Somebody has filled in how much. */
const asksAmount = ({ fields }: AroundInfo) =>
  fields.some(
    ({ name, value, chosen, apart }) =>
      !chosen && !apart && /[1-9]/.test(value) && (AMOUNT.test(value) || namesCost(name)),
  );

/** A sum is to be paid there, or a single thing has a price. One of many things in a list is only on offer. */
export function moneyBeside(element: Partial<ElementInfo>): 'sum' | 'price' | undefined {
  const { around } = element;
  if (namesOf(element).some((name) => name && AMOUNT.test(name))) return 'price';
  if (!around) return undefined;
  if (sumsIn(around.prices).length > 0 && !around.listed) return 'sum';
  if (asksAmount(around)) return 'sum';
  const isPriced = around.prices
    ? around.prices.some(({ near, listed }) => near && !listed)
    : around.words.some((line) => AMOUNT.test(line));
  return isPriced && !around.listed ? 'price' : undefined;
}

/** Any price that can be seen beside it, also that of one thing in a list. */
export const hasPrice = ({ around, ...element }: Partial<ElementInfo>): boolean =>
  [...namesOf(element), ...(around?.words ?? []), ...(around?.fields ?? []).map(({ value }) => value)].some(
    (text) => text && AMOUNT.test(text),
  );
