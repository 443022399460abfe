import { CORRECT, START_RATING } from './rating.ts';
import type { AnswerEvent, MatchEvent, PracticeEvent, PracticeItem } from './records.ts';
import { type CardSchedule, DAY, scheduleCard } from './schedule.ts';

export interface ItemRecord {
  rating: number;
  attempts: number;
  correct: number;
  last: number;
  lastR: number;
}

/** Everything that the logs of all devices say together. */
export interface PracticeState {
  /** The user's rating. */
  elo: number;
  answered: number;
  /** By card key. */
  mastery: Map<string, CardSchedule>;
  items: Map<string, ItemRecord>;
  hidden: Set<string>;
  starred: Set<string>;
  seen: Map<string, number>;
  matches: Omit<MatchEvent, 'e'>[];
  /** Cards whose last answer was not right, by the time of that answer. */
  weak: Map<string, number>;
}

function answer(state: PracticeState, event: AnswerEvent, items: ReadonlyMap<string, PracticeItem>): void {
  const { t, r } = event;
  state.elo = event.elo?.[1] ?? state.elo;
  state.answered++;
  const record = state.items.get(event.item);
  state.items.set(event.item, {
    rating: event.ir?.[1] ?? record?.rating ?? START_RATING,
    attempts: (record?.attempts ?? 0) + 1,
    correct: (record?.correct ?? 0) + (r >= CORRECT ? 1 : 0),
    last: t,
    lastR: r,
  });
  for (const card of event.cards ?? items.get(event.item)?.cards ?? []) {
    state.mastery.set(card, scheduleCard(state.mastery.get(card), r, t));
    if (r < CORRECT) state.weak.set(card, t);
    else state.weak.delete(card);
  }
}

/**
 * A device whose clock was ahead for a while has left events from times to come, which would hold their cards back until
 * then. They count from the one before them in the log.
 */
function withPastTimes(events: readonly PracticeEvent[], now: number): PracticeEvent[] {
  let last = 0;
  return events.map((event) => {
    if (event.t > now + DAY) return { ...event, t: last };
    last = event.t;
    return event;
  });
}

/** Folds the events of all devices, each device's in their order, into the state of practice. */
export function foldPracticeLog(
  events: readonly PracticeEvent[],
  items: ReadonlyMap<string, PracticeItem> = new Map(),
  now: number = Date.now(),
): PracticeState {
  const state: PracticeState = {
    elo: START_RATING,
    answered: 0,
    mastery: new Map(),
    items: new Map(),
    hidden: new Set(),
    starred: new Set(),
    seen: new Map(),
    matches: [],
    weak: new Map(),
  };
  for (const event of withPastTimes(events, now).sort((a, b) => a.t - b.t)) {
    if (event.e === 'answer') answer(state, event, items);
    else if (event.e === 'seen') state.seen.set(event.item, event.t);
    else if (event.e === 'hide') state.hidden.add(event.item);
    else if (event.e === 'star') state.starred[event.on ? 'add' : 'delete'](event.item);
    else if (event.e === 'match') {
      const { e, ...match } = event;
      state.matches.push(match);
    }
  }
  return state;
}
