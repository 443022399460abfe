/*
 * Runs a match of graded questions per practice set and keeps them all in one store, as a map from
 * set to match. Starting or going on picks a question and puts an `ask` screen; submitting grades
 * it, logs the rating change and puts a `result`; ending, or having no question left, puts a
 * `report`. Each change puts a new match object, so a grading in progress can tell by identity
 * whether its match still stands. Ratings are not held here but folded from the set's events by
 * `stateOf`. An unfinished match is written to localStorage when the page goes, for `resumeMatch`.
 */
import { newId } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import {
  type AnswerImage,
  type Complete,
  type Grade,
  gradeAnswer,
  hintFactor,
  isPicked,
  type MatchAnswer,
  optionsOf,
  type PracticeItem,
  pickQuestion,
  rateAnswer,
  type SessionReport,
  type SetPractice,
  sessionReport,
  TIER_RATING,
  tierOf,
  tierOfItem,
} from '@lumivane/core/practice';
import { create } from 'zustand';
import { useAppStore } from '../../../frame/app/index.ts';
import { haptic } from '../../../kit/controls/index.ts';
import { completeUnlessStopped } from '../../../kit/platform/index.ts';
import { generateItems } from '../making/generate.ts';
import { logPracticeEvent, stateOf, usePracticeStore, visibleItems } from '../practice-store.ts';
import { type Problem, problemOf } from '../problem.ts';

export interface Asking {
  at: 'ask';
  it: PracticeItem;
  /**
   * Index into `optionsOf(it)`, so 0 is a real choice and only null means that none is picked.
   */
  picked: number | null;
  text: string;
  image?: AnswerImage;
  /** How many were shown. */
  hints: number;
  /**
   * Set while the answer is being graded; `submitAnswer` does nothing until it is cleared.
   */
  busy?: boolean;
  error?: Problem;
}

export interface Result {
  at: 'result';
  it: PracticeItem;
  grade: Grade;
  answer: string;
  image?: AnswerImage;
  hints: number;
  /**
   * The credit after hints, within 0 to 1, while `grade.score` is the score before them.
   */
  r: number;
  picked: number | null;
  delta: number;
  skipped: boolean;
}

export interface Match {
  id: string;
  /** The most questions that it will have. */
  length: number;
  /**
   * Rating and tier at the start, against which the report measures the change.
   */
  before: { elo: number; tier: number };
  answers: MatchAnswer[];
  /** Ids of questions that were put aside because they could not be graded. */
  passed: string[];
  screen: Asking | Result | { at: 'report'; report: SessionReport };
}

const MATCH_LENGTH = 10;

/** Each set's match waits, with a half-written answer, while the overlay is closed. */
export const useMatches = create<ReadonlyMap<SetPractice, Match>>(() => new Map());

const matchOf = (practice: SetPractice) => useMatches.getState().get(practice);

function put(practice: SetPractice, match?: Match): void {
  // A changed copy, since the store tells its subscribers only when the reference differs.
  const matches = new Map(useMatches.getState());
  if (match) matches.set(practice, match);
  else matches.delete(practice);
  // Replaces the state, because zustand's usual merge would turn the Map into a plain object.
  useMatches.setState(matches, true);
}

/**
 * Holds the set's name but not its library, which is why `resumeMatch` has to look for the
 * question in the pool.
 */
const keptAt = ({ set }: SetPractice) => `kq:match:${set}`;

window.addEventListener('pagehide', () => {
  for (const [practice, match] of useMatches.getState())
    try {
      if (match.screen.at !== 'report') localStorage.setItem(keptAt(practice), JSON.stringify(match));
    } catch {
      // Without room for it, it lives as long as the page.
    }
});

/** Goes on with the match that a window was closed over. Only one window gets it. */
export function resumeMatch(practice: SetPractice): void {
  const kept = localStorage.getItem(keptAt(practice));
  // A match already in memory wins, and the kept one stays where it is.
  if (!kept || matchOf(practice)) return;
  const { screen, ...match } = JSON.parse(kept) as Match;
  // It may be of another library's set of that name, and waits for that one.
  if (screen.at === 'report' || !practice.pool.pool.some(({ id }) => id === screen.it.id)) return;
  localStorage.removeItem(keptAt(practice));
  // The request ended with its page, so a `busy` left standing would block submitting for good.
  put(practice, { ...match, screen: screen.at === 'ask' ? { ...screen, busy: false } : screen });
}

export const leaveMatch = (practice: SetPractice): void => put(practice);

/** Changes the answer in the making. */
export function editAnswer(practice: SetPractice, change: Partial<Asking>): void {
  const match = matchOf(practice);
  if (match?.screen.at === 'ask') put(practice, { ...match, screen: { ...match.screen, ...change } });
}

const questionsOf = (practice: SetPractice) =>
  visibleItems({ pool: practice.pool.pool, state: stateOf(practice) }, 'question');

export function upcoming(practice: SetPractice, { answers, passed, length }: Omit<Match, 'screen'>) {
  // Only answers count towards the length: with 10 as the length, 9 answers and 3 questions
  // passed, one more is asked.
  if (answers.length >= length) return undefined;
  const { pool, graph } = practice.pool;
  return pickQuestion(
    pool.filter(({ id }) => !passed.includes(id)),
    stateOf(practice),
    graph,
    answers,
  );
}

function askNext(practice: SetPractice, match: Omit<Match, 'screen'>): void {
  const it = upcoming(practice, match);
  if (it) put(practice, { ...match, screen: { at: 'ask', it, picked: null, text: '', hints: 0 } });
  else finish(practice, match);
}

function finish(practice: SetPractice, match: Omit<Match, 'screen'>): void {
  const { id, answers, before } = match;
  // With nothing answered there is neither a report nor a log entry, and the match just goes.
  if (answers.length === 0) {
    leaveMatch(practice);
    return;
  }
  const report = sessionReport(answers, stateOf(practice), before.elo);
  const { score, after: elo } = report;
  logPracticeEvent({ t: Date.now(), e: 'match', id, n: answers.length, score, elo }, practice);
  put(practice, { ...match, screen: { at: 'report', report } });
}

/** A set without questions has some made first. */
export async function startMatch(practice: SetPractice): Promise<void> {
  if (questionsOf(practice).length === 0) {
    // No match starts when items are already being made, or when the model made none.
    if (usePracticeStore.getState().generating || (await generateItems(practice, 'question')) === 0) return;
  }
  const { elo, answered } = stateOf(practice);
  // State and length are read after the making, so new questions count: a set with 4 gets a match
  // of 4, one with 25 a match of 10.
  askNext(practice, {
    id: newId(),
    length: Math.min(MATCH_LENGTH, questionsOf(practice).length),
    before: { elo, tier: tierOf(elo, answered).index },
    answers: [],
    passed: [],
  });
}

/** Goes on from a result, or past a question that then counts for nothing. */
export function nextQuestion(practice: SetPractice): void {
  const match = matchOf(practice);
  if (!match || match.screen.at === 'report') return;
  // Passing logs no event, so ratings stay. If the question was being graded, the replaced match
  // also stops that.
  askNext(practice, match.screen.at === 'ask' ? { ...match, passed: [...match.passed, match.screen.it.id] } : match);
}

export function endMatch(practice: SetPractice): void {
  const match = matchOf(practice);
  if (match && match.screen.at !== 'report') finish(practice, match);
}

export const canSubmit = ({ it, picked, text, image }: Asking): boolean =>
  isPicked(it) ? picked !== null : text.trim() !== '' || image !== undefined;

/**
 * The model is looked up only when a request is made, so a missing one is an error only for
 * answers that need it.
 */
const askingModel =
  (signal: AbortSignal): Complete =>
  async (request) => {
    const ai = useAppStore.getState().platform?.ai;
    if (!ai) throw new Error(tx('这道题要由模型批改，这里用不了模型'));
    return completeUnlessStopped(ai, request, signal);
  };

const PULSE = { correct: 'success', partial: 'warning', wrong: 'error' } as const;

function credit(practice: SetPractice, match: Match, asked: Asking, grade: Grade, skipped: boolean): void {
  const { it, hints, picked, text, image } = asked;
  // A score of 0.8 with a hint factor of 0.5 gives 0.4; the clamp holds a score beyond 1 to full
  // credit.
  const r = Math.min(1, Math.max(0, grade.score * hintFactor(hints)));
  const state = stateOf(practice);
  const tier = tierOfItem(it);
  // The rating from earlier answers comes first, then the item's own, then the default of its
  // tier.
  const rating = state.items.get(it.id)?.rating ?? it.rating ?? TIER_RATING[tier];
  const after = rateAnswer(state.elo, rating, r, state.answered);
  const why = skipped ? 'skip' : grade.category;
  logPracticeEvent(
    {
      t: Date.now(),
      e: 'answer',
      item: it.id,
      cards: it.cards,
      r,
      tier,
      type: it.type,
      elo: [state.elo, after.user],
      ir: [rating, after.item],
      ...(hints > 0 && { hints }),
      ...(why && { why }),
      match: match.id,
    },
    practice,
  );
  if (!skipped) haptic(PULSE[grade.verdict]);
  const given = skipped
    ? { answer: '', picked: null }
    : { answer: picked === null ? text : (optionsOf(it)[picked] ?? ''), picked, image };
  // `state` was folded before the event was logged, so `delta` is the change made by this answer
  // alone.
  put(practice, {
    ...match,
    answers: [...match.answers, { item: it, r, raw: grade.score }],
    screen: { at: 'result', it, grade, hints, r, delta: after.user - state.elo, skipped, ...given },
  });
}

/** A picture that was still being read when the answer was submitted belongs to it: the answer is graded anew. */
export function attachPicture(practice: SetPractice, image: AnswerImage): void {
  // Read before the edit below clears `busy`, which tells whether a grading was under way.
  const asked = matchOf(practice)?.screen;
  editAnswer(practice, { image, busy: false });
  if (asked?.at === 'ask' && asked.busy) void submitAnswer(practice);
}

/** Grades the answer and moves the ratings. When grading fails, nothing counts and the question stays asked. */
export async function submitAnswer(practice: SetPractice, giveUp = false): Promise<void> {
  const asked = matchOf(practice)?.screen;
  if (asked?.at !== 'ask' || asked.busy || !(giveUp || canSubmit(asked))) return;
  editAnswer(practice, { busy: true, error: undefined });
  // Taken after the edit, which put a new object; the one from before would never count as
  // awaited.
  const match = matchOf(practice)!;
  // Cancelling, or ending the match, replaces it.
  const awaited = () => matchOf(practice) === match;
  const stop = new AbortController();
  // Runs on changes to other sets' matches too, hence the check before aborting.
  const unsubscribe = useMatches.subscribe(() => awaited() || stop.abort());
  const { it, picked, text, image } = asked;
  try {
    // Giving up asks no model and is still credited, with a score of 0 and logged as a skip.
    const grade: Grade = giveUp
      ? { verdict: 'wrong', score: 0, feedback: it.explain ? '' : tx('放弃了这题。') }
      : await gradeAnswer(it, picked ?? text, image, askingModel(stop.signal));
    if (awaited()) credit(practice, match, asked, grade, giveUp);
  } catch (error) {
    // An aborted request ends up here as well, and must not put its error on the screen that
    // replaced it.
    if (awaited()) {
      const { text, ...problem } = problemOf(error);
      editAnswer(practice, { busy: false, error: { ...problem, text: tx('批改失败：') + text } });
    }
  } finally {
    unsubscribe();
  }
}
