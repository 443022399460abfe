/*
 * Fills a feed with fragments that are neither hidden nor among those just shown. Each candidate
 * gets a base score once, from its age, its card's place in the graph and a few small bonuses. The
 * draws then go one by one through `best`, since the marks taken off for resembling the previous
 * pick change with every draw.
 */
import { best, subjectOf } from './pick-question.ts';
import type { PrereqGraph } from './prerequisites.ts';
import type { PracticeItem } from './records.ts';
import { DAY } from './schedule.ts';
import type { PracticeState } from './state.ts';

/** The next fragments of the feed; `recent` holds the ids shown last. */
export function pickFragments(
  items: readonly PracticeItem[],
  state: PracticeState,
  graph: PrereqGraph,
  recent: readonly string[],
  count: number,
  now: number = Date.now(),
  random: () => number = Math.random,
): PracticeItem[] {
  const shown = new Set(recent.slice(-8));
  const places = new Map(graph.order.map((card, place) => [card, place]));
  const length = graph.order.length;

  const base = (item: PracticeItem): number => {
    const card = item.cards[0];
    const seen = state.seen.get(item.id);
    // An unseen fragment gets 2. A seen one gets -3 after one day and stops at -1 after three, so
    // it stays well behind unseen ones.
    let points = seen === undefined ? 2 : Math.min(3, (now - seen) / DAY) - 4;
    if (card === undefined) points -= 0.5;
    else {
      if (state.weak.has(card)) points += 3;
      // A card that the order doesn't list counts as the last one.
      points += (graph.weight.get(card) ?? 0) * 0.15 - (places.get(card) ?? length) / Math.max(1, length);
    }
    if (item.type === 'quote') points -= 1.2;
    if (item.hook) points += 0.4;
    return points;
  };

  const left = new Map(
    items
      .filter((item) => item.kind === 'fragment' && !state.hidden.has(item.id) && !shown.has(item.id))
      .map((item) => [item, base(item)]),
  );
  const picked: PracticeItem[] = [];
  while (picked.length < count && left.size) {
    const previous = picked.at(-1);
    const next = best([...left.keys()], (item) => {
      // Three points for the same subject outweigh the random share, which stays below 0.9.
      const sameSubject = previous && subjectOf(previous) === subjectOf(item) ? 3 : 0;
      return left.get(item)! - sameSubject - (previous?.type === item.type ? 1 : 0) + random() * 0.9;
    })!;
    left.delete(next);
    picked.push(next);
  }
  return picked;
}
