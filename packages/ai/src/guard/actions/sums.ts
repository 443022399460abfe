// Whether money is at stake beside a press.
import type { AroundInfo, ElementInfo } from '../../page-scripts/index.ts';
import { AMOUNT, amountsIn, namesCost, sumsIn } from '../../ui-labels/index.ts';

/** All that it is called. */
export const namesOf = ({ name, words, title }: Partial<ElementInfo>): string[] =>
  [name, words, title].filter((text): text is string => Boolean(text?.trim()));

/** Somebody has filled in how much. */
const asksAmount = ({ fields }: AroundInfo) =>
  fields.some(
    ({ name, value, chosen, apart }) =>
      !chosen && !apart && /[1-9]/.test(value) && (AMOUNT.test(value) || namesCost(name)),
  );

/** What costs nothing has no price. */
const isPrice = (line: string) => AMOUNT.test(line) && amountsIn(line).some(({ value }) => value > 0);

/** A sum is to be paid there, or a single thing has a price. One of many things in a list is only on offer. */
export function moneyBeside(element: Partial<ElementInfo>): 'sum' | 'price' | undefined {
  const { around } = element;
  if (namesOf(element).some((name) => AMOUNT.test(name))) return 'price';
  if (!around) return undefined;
  if (sumsIn(around.prices).length > 0 && !around.listed) return 'sum';
  if (asksAmount(around)) return 'sum';
  const isPriced = around.prices
    ? around.prices.some(({ text, near, listed, bare }) => near && !listed && !bare && isPrice(text))
    : around.words.some(isPrice);
  return isPriced && !around.listed ? 'price' : undefined;
}

/** Any price that can be seen beside it, also that of one thing in a list. */
export const hasPrice = ({ around, ...element }: Partial<ElementInfo>): boolean =>
  [...namesOf(element), ...(around?.words ?? []), ...(around?.fields ?? []).map(({ value }) => value)].some((text) =>
    AMOUNT.test(text),
  );
