// Whether money is at stake beside a press.
import type { AroundInfo, ElementInfo, PriceLine } from '../../page-scripts/index.ts';
import { AMOUNT, amountsIn, namesCost, namesSum } from '../../ui-labels/index.ts';

/** Of a price that adds up at most so many lines above it count. */
const MOST_ADDED = 12;

/** The last of them is what those before it come to, as in an order in whatever language. */
function addsUp(prices: readonly PriceLine[]): PriceLine | undefined {
  const values = prices.map(({ text }) => amountsIn(text).at(-1)?.value ?? 0);
  return prices.find((_, index) => {
    let sum = 0;
    for (let at = index - 1; at >= 0 && index - at <= MOST_ADDED; at--) {
      sum += values[at]!;
      if (index - at > 1 && values[at]! > 0 && Math.abs(sum - values[index]!) < 0.005) return true;
    }
    return false;
  });
}

const isSum = ({ text, picture, frame }: PriceLine) =>
  frame || (namesSum(text) && (picture || amountsIn(text).some(({ value }) => value > 0)));

/** The lines that say what is to be paid, wherever on the page they stand. */
export function sumsIn(prices: readonly PriceLine[] = []): PriceLine[] {
  const shown = prices.filter(({ hidden }) => !hidden);
  const named = shown.filter(isSum);
  const added = named.length > 0 ? undefined : addsUp(shown);
  return added ? [added] : named;
}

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
