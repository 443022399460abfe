/*
 * Chooses the next question of a match. `aim` turns the answers so far into a tier and, after a
 * miss, a set of cards to return to. `pickQuestion` then scores each question that is not hidden
 * or already asked against that aim, the user's rating and the state of the question's main card,
 * and `best` takes the top one. The random share only settles close calls.
 */
import type { PrereqGraph } from './prerequisites.ts';
import { CORRECT, MISS, START_RATING, stepTier, TIER_RATING, tierOfItem } from './rating.ts';
import type { MatchAnswer, PracticeItem, PracticeTier } from './records.ts';
import { DAY } from './schedule.ts';
import type { PracticeState } from './state.ts';

/** The tiers of a match question by question; the last one goes on. */
const MATCH_TIERS: PracticeTier[] = ['Q', 'Q', 'P', 'P', 'P', 'Z', 'P'];

/** What an item is about. */
export const subjectOf = (item: PracticeItem): string => item.cards[0] ?? item.topic;

/** How hard the next question should be and, after a miss, which cards it should be about. */
function aim(answers: readonly MatchAnswer[], graph: PrereqGraph): { tier: PracticeTier; focus?: Set<string> } {
  // The first and second question are Q, the sixth is Z, and from the seventh on the tier stays P.
  const tier = MATCH_TIERS[Math.min(answers.length, MATCH_TIERS.length - 1)]!;
  const [before, last] = [answers.at(-2), answers.at(-1)];
  if (!last) return { tier };
  // Two misses in a row lead back to what the last item's cards build on. Without such cards the
  // focus is left out, and the usual card scores decide.
  if (last.r < MISS && before && before.r < MISS) {
    const focus = new Set(last.item.cards.flatMap((card) => graph.prereqs.get(card) ?? []));
    return { tier: 'Q', ...(focus.size && { focus }) };
  }
  if (last.r < MISS) return { tier: stepTier(last.item.tier ?? tier, -1), focus: new Set(last.item.cards) };
  return { tier: before && last.r >= CORRECT && before.r >= CORRECT ? stepTier(tier, 1) : tier };
}

/** The question that suits the user best now. */
export function pickQuestion(
  items: readonly PracticeItem[],
  state: PracticeState,
  graph: PrereqGraph,
  answers: readonly MatchAnswer[],
  now: number = Date.now(),
  random: () => number = Math.random,
): PracticeItem | undefined {
  const { tier, focus } = aim(answers, graph);
  // Half of the user's distance from the start rating shifts the target: at 1200, tier P aims at
  // 1000 + 100 = 1100.
  const target = TIER_RATING[tier] + (state.elo - START_RATING) * 0.5;
  const asked = new Set(answers.map((answer) => answer.item.id));
  const questions = items.filter((item) => item.kind === 'question' && !state.hidden.has(item.id));
  const covered = new Set(questions.flatMap((item) => item.cards));
  const recent = new Set(answers.slice(-3).map((answer) => subjectOf(answer.item)));
  const last = answers.at(-1)?.item;

  // What nobody can be asked about holds nothing back.
  const mastered = (card: string) => !covered.has(card) || (state.mastery.get(card)?.reps ?? 0) > 0;

  const cardScore = (card: string): number => {
    const schedule = state.mastery.get(card);
    // An unmet prerequisite costs more than a due, weak or new card usually gains, so the
    // groundwork tends to come first.
    return (
      ((graph.prereqs.get(card) ?? []).every(mastered) ? 0 : -5) +
      (schedule && schedule.due <= now ? 2 : 0) +
      (state.weak.has(card) ? 1.5 : 0) +
      (schedule ? 0 : 1 + (graph.weight.get(card) ?? 0) * 0.2)
    );
  };

  const score = (item: PracticeItem): number => {
    const record = state.items.get(item.id);
    const card = item.cards[0];
    const rating = record?.rating ?? item.rating ?? TIER_RATING[tierOfItem(item)];
    // Every 100 rating points away from the target cost one point.
    let points = -Math.abs(rating - target) / 100 + random() * 0.8;
    if (tierOfItem(item) === tier) points += 2;
    // In focus, the spacing of subjects is skipped, because coming back to the same subject is the
    // point.
    if (focus) points += card !== undefined && focus.has(card) ? 6 : -4;
    else {
      if (card !== undefined) points += cardScore(card);
      if (recent.has(subjectOf(item))) points -= 3;
    }
    if (record && now - record.last < 7 * DAY) points -= 1.5;
    if (last?.type === item.type) points -= subjectOf(last) === subjectOf(item) ? 3.6 : 0.6;
    return points;
  };

  return best(
    questions.filter((item) => !asked.has(item.id)),
    score,
  );
}

/** The item with the highest score, the first of several. */
export function best<T>(items: readonly T[], score: (item: T) => number): T | undefined {
  let found: T | undefined;
  let highest = -Infinity;
  for (const item of items) {
    const points = score(item);
    // The strict comparison keeps the first of equals; the second test lets an item through even
    // at -Infinity.
    if (points > highest || found === undefined) {
      found = item;
      highest = points;
    }
  }
  return found;
}
