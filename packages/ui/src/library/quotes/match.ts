export interface Match {
  start: number;
  /** Exclusive. */
  end: number;
  how: 'exact' | 'fuzzy';
}

/** The share of a quotation's characters that may be missing, added or different. */
const TOLERANCE = 0.2;
/** Shorter quotations would be found in places that only resemble them. */
const SHORTEST_FUZZY = 10;

/** Finds a quotation in a text, both normalised: the first place that holds it unchanged, else the one most like it. */
export function matchQuote(text: string, quote: string): Match | null {
  const start = text.indexOf(quote);
  if (start >= 0) return { start, end: start + quote.length, how: 'exact' };
  return quote.length < SHORTEST_FUZZY ? null : closest(text, quote);
}

/**
 * The stretch of the text that takes the fewest changes to become the quotation. Walks through the text once, keeping
 * for each length of the quotation's beginning the cost of ending here, and where that stretch began.
 */
function closest(text: string, quote: string): Match | null {
  const most = Math.floor(quote.length * TOLERANCE);
  const length = quote.length;
  let costs = Uint16Array.from({ length: length + 1 }, (_, index) => index);
  let starts = new Uint32Array(length + 1);
  let [nextCosts, nextStarts] = [new Uint16Array(length + 1), new Uint32Array(length + 1)];
  let best = { cost: most + 1, start: 0, end: 0 };
  for (let at = 0; at < text.length; at++) {
    nextCosts[0] = 0;
    nextStarts[0] = at + 1;
    const sign = text.charCodeAt(at);
    for (let index = 1; index <= length; index++) {
      const kept = costs[index - 1]! + (quote.charCodeAt(index - 1) === sign ? 0 : 1);
      const added = costs[index]! + 1;
      const missing = nextCosts[index - 1]! + 1;
      if (kept <= added && kept <= missing) {
        nextCosts[index] = kept;
        nextStarts[index] = starts[index - 1]!;
      } else if (added <= missing) {
        nextCosts[index] = added;
        nextStarts[index] = starts[index]!;
      } else {
        nextCosts[index] = missing;
        nextStarts[index] = nextStarts[index - 1]!;
      }
    }
    if (nextCosts[length]! < best.cost) best = { cost: nextCosts[length]!, start: nextStarts[length]!, end: at + 1 };
    [costs, nextCosts] = [nextCosts, costs];
    [starts, nextStarts] = [nextStarts, starts];
  }
  return best.cost > most ? null : { start: best.start, end: best.end, how: 'fuzzy' };
}
