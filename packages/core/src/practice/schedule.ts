export const DAY = 86_400_000;

const RETRY = 600_000;
const MIN_EASE = 1.3;

/** When a card is due again. */
export interface CardSchedule {
  ease: number;
  /** Days. */
  interval: number;
  due: number;
  reps: number;
  lapses: number;
  last: number;
  lastR: number;
}

const NEW_CARD: CardSchedule = { ease: 2.5, interval: 0, due: 0, reps: 0, lapses: 0, last: 0, lastR: 0 };

function quality(score: number): number {
  if (score >= 0.95) return 5;
  if (score >= 0.75) return 4;
  if (score >= 0.5) return 3;
  return score > 0 ? 2 : 0;
}

/** A card's schedule after an answer (a variant of SM-2). Right answers before it is due don't put it off further. */
export function scheduleCard(
  previous: CardSchedule | undefined,
  score: number,
  now: number = Date.now(),
): CardSchedule {
  const card = previous ?? { ...NEW_CARD, due: now };
  const answer = { last: now, lastR: score };
  const q = quality(score);
  if (q < 3) return { ...card, ...answer, reps: 0, interval: 0, due: now + RETRY, lapses: card.lapses + 1 };
  if (now < card.due) return { ...card, ...answer };
  const ease = Math.max(MIN_EASE, card.ease + 0.1 - (5 - q) * (0.08 + (5 - q) * 0.02));
  const interval = [1, 3][card.reps] ?? Math.round(card.interval * ease);
  return { ...card, ...answer, ease, interval, due: now + interval * DAY, reps: card.reps + 1 };
}
