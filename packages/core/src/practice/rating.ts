import { tx } from '../i18n/index.ts';
import type { PracticeItem, PracticeTier } from './records.ts';

export const START_RATING = 1000;

/** The rating of an item that nobody has answered yet. */
export const TIER_RATING: Record<PracticeTier, number> = { Q: 850, P: 1000, Z: 1200 };

/** So many answers place a user. */
export const PLACING_ANSWERS = 10;

export const CORRECT = 0.75;
export const MISS = 0.5;

const TIERS: PracticeTier[] = ['Q', 'P', 'Z'];

export const tierOfItem = (item: PracticeItem): PracticeTier =>
  item.tier && TIERS.includes(item.tier) ? item.tier : 'P';

/** The tier some steps harder or easier, as far as there are any. */
export const stepTier = (tier: PracticeTier, steps: number): PracticeTier =>
  TIERS[Math.min(TIERS.length - 1, Math.max(0, TIERS.indexOf(tier) + steps))]!;

const RANKS: [from: number, name: () => string][] = [
  [0, () => tx('青铜')],
  [900, () => tx('白银')],
  [1050, () => tx('黄金')],
  [1200, () => tx('铂金')],
  [1350, () => tx('钻石')],
  [1500, () => tx('大师')],
];

/** The rank of a user; index -1 while the first answers are still placing them. */
export function tierOf(rating: number, answered: number): { index: number; name: string } {
  if (answered < PLACING_ANSWERS) return { index: -1, name: tx('定级中') };
  const index = Math.max(
    0,
    RANKS.findLastIndex(([from]) => rating >= from),
  );
  return { index, name: RANKS[index]![1]() };
}

const USER_STEP = 24;
const PLACING_STEP = 48;
const ITEM_STEP = 12;

/** The ratings after an answer with this credited result (0 to 1). */
export function rateAnswer(
  user: number,
  item: number,
  result: number,
  answered: number,
): { user: number; item: number } {
  const surprise = result - 1 / (1 + 10 ** ((item - user) / 400));
  const step = answered < PLACING_ANSWERS ? PLACING_STEP : USER_STEP;
  return { user: Math.round(user + step * surprise), item: Math.round(item - ITEM_STEP * surprise) };
}
