import { tx } from '../i18n/index.ts';
import { subjectOf } from './pick-question.ts';
import { CORRECT, tierOfItem } from './rating.ts';
import type { MatchAnswer, PracticeTier } from './records.ts';
import type { PracticeState } from './state.ts';

export interface SubjectReport {
  card: string;
  topic: string;
  /** The grader's mean score. */
  score: number;
  level: string;
}

export interface SessionReport {
  tiers: Record<PracticeTier, [right: number, total: number]>;
  cards: SubjectReport[];
  /** The mean of the credited scores. */
  score: number;
  before: number;
  after: number;
  delta: number;
}

const mean = (scores: number[]): number =>
  scores.length ? scores.reduce((sum, score) => sum + score, 0) / scores.length : 0;

function levelOf(score: number): string {
  if (score >= CORRECT) return tx('稳');
  return score >= 0.4 ? tx('摇摆') : tx('不会');
}

/** How a match went; `before` is the user's rating at its start. */
export function sessionReport(answers: readonly MatchAnswer[], state: PracticeState, before: number): SessionReport {
  const graded = (answer: MatchAnswer) => answer.raw ?? answer.r;
  const tiers: SessionReport['tiers'] = { Q: [0, 0], P: [0, 0], Z: [0, 0] };
  for (const answer of answers) {
    const count = tiers[tierOfItem(answer.item)];
    if (graded(answer) >= CORRECT) count[0]++;
    count[1]++;
  }
  const cards = [...Map.groupBy(answers, (answer) => subjectOf(answer.item))].map(([card, group]) => {
    const score = mean(group.map(graded));
    return { card, topic: group[0]!.item.topic, score, level: levelOf(score) };
  });
  const score = mean(answers.map((answer) => answer.r));
  return { tiers, cards, score, before, after: state.elo, delta: state.elo - before };
}
