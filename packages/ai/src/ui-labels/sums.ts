import { AMOUNT, amountsIn } from './amounts.ts';
import { namesSum } from './meanings.ts';

/** A line that names an amount. */
export interface CostLine {
  text: string;
  /** Only a form knows it. */
  hidden?: boolean;
  /** No currency stands beside the number. */
  bare?: boolean;
  /** The amount is a picture, or stands in another site's frame. */
  picture?: boolean;
  frame?: boolean;
}

/** At most so many prices add up. */
const MOST_ADDED = 12;

/** The last of several prices is what those before it come to, as in an order in whatever language. */
function addedUp<Line extends CostLine>(lines: readonly Line[]): Line | undefined {
  const values = lines.map(({ text }) => amountsIn(text).at(-1)?.value ?? 0);
  return lines.find((_, index) => {
    let sum = 0;
    for (let at = index - 1; at >= 0 && index - at <= MOST_ADDED; at--) {
      sum += values[at]!;
      if (index - at > 1 && values[at]! > 0 && Math.abs(sum - values[index]!) < 0.005) return true;
    }
    return false;
  });
}

const isSum = ({ text, picture, frame, bare }: CostLine) =>
  frame ||
  (namesSum(text) && (picture || (bare && /[1-9]/.test(text)) || amountsIn(text).some(({ value }) => value > 0)));

/** The lines that say what is to be paid. */
export function sumsIn<Line extends CostLine>(lines: readonly Line[] = []): Line[] {
  const shown = lines.filter(({ hidden }) => !hidden);
  const named = shown.filter(isSum);
  const added = named.length > 0 ? undefined : addedUp(shown);
  return added ? [added] : named;
}

/** The same for all that a window or a screen shows. What an amount is may stand in the text before it. */
export const showsSum = (texts: readonly string[]): boolean =>
  sumsIn(
    texts.flatMap((text, index) => {
      if (!AMOUNT.test(text)) return [];
      return { text: /\p{L}{4}/u.test(text) ? text : `${texts[index - 1] ?? ''} ${text}` };
    }),
  ).length > 0;
