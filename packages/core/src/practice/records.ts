/** From easy to hard. */
export type PracticeTier = 'Q' | 'P' | 'Z';

/** A question or a short fragment made from cards. */
export interface PracticeItem {
  id: string;
  kind: 'question' | 'fragment';
  /** `quote`, `judge`, `choice` and others. */
  type: string;
  topic: string;
  prompt: string;
  /** Card keys; the first one is the item's main card. */
  cards: string[];
  /** The model that made it, or `card`. */
  model: string;
  created: string;
  hook?: string;
  quote?: string;
  source?: { path: string; unit: number; label: string };
  /** The card is not worth a quote. */
  skip?: boolean;
  tier?: PracticeTier;
  rating?: number;
  options?: string[];
  answer?: unknown;
  explain?: string;
  /** From the slightest to the plainest. */
  hints?: string[];
}

/** A page or section of a source, as it is offered to the model. */
export interface Passage {
  path: string;
  /** A PDF's page from 1, a document's section from 0. */
  unit: number;
  label: string;
  text: string;
}

export interface Grade {
  verdict: 'correct' | 'partial' | 'wrong';
  /** From 0 to 1. */
  score: number;
  category?: string;
  feedback: string;
}

type Change = [before: number, after: number];

interface At {
  /** Milliseconds. */
  t: number;
}

export interface AnswerEvent extends At {
  e: 'answer';
  item: string;
  cards: string[];
  /** The credited result, from 0 to 1. */
  r: number;
  /** The user's rating. */
  elo: Change;
  /** The item's rating. */
  ir: Change;
  tier?: PracticeTier;
  type?: string;
  hints?: number;
  why?: string;
  match?: string;
}

export interface MatchEvent extends At {
  e: 'match';
  id: string;
  n: number;
  score: number;
  elo: number;
}

/** One line of a device's log. */
export type PracticeEvent =
  | AnswerEvent
  | MatchEvent
  | (At & { e: 'seen' | 'hide'; item: string })
  | (At & { e: 'star'; item: string; on: boolean });

/** An answer of the running match. */
export interface MatchAnswer {
  item: PracticeItem;
  /** The score after the discount for hints. */
  r: number;
  /** The grader's score. */
  raw?: number;
}
