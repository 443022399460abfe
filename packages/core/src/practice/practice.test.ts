/*
 * Checks the practice logic end to end with small made-up cards, items and log events: scheduling,
 * folding the logs, the order of learning, both pickers, excerpt filtering, the match report and
 * the ratings. The builders below fill in whatever a case doesn't care about. Times are passed in,
 * and the pickers get a fixed random source, so the expected orders can be worked out by hand.
 */
import { describe, expect, it } from 'vitest';
import type { Card, MapNode, MindMap } from '../formats/index.ts';
import { excerptUsable, weakestCards } from './cards.ts';
import { pickFragments } from './pick-fragments.ts';
import { pickQuestion } from './pick-question.ts';
import { prereqOrder } from './prerequisites.ts';
import { rateAnswer } from './rating.ts';
import type { PracticeEvent, PracticeItem } from './records.ts';
import { sessionReport } from './report.ts';
import { type CardSchedule, DAY, scheduleCard } from './schedule.ts';
import { foldPracticeLog } from './state.ts';

/**
 * The type defaults to the id, so two items differ in type unless a test sets it, and the pickers
 * take nothing off for a repeated type.
 */
const item = (id: string, fields: Partial<PracticeItem> = {}): PracticeItem => ({
  id,
  kind: 'question',
  type: id,
  topic: id,
  prompt: id,
  cards: [`S/${id}`],
  model: 'm',
  created: '',
  ...fields,
});
/**
 * The time is built into both ratings, so an expected 1005 or 895 shows that the answer at t = 5
 * was the last one folded.
 */
const answer = (t: number, id: string, r: number): PracticeEvent => ({
  t,
  e: 'answer',
  item: id,
  cards: [`S/${id}`],
  r,
  elo: [1000, 1000 + t],
  ir: [900, 900 - t],
});
const card = (id: string, fields: Partial<Card> = {}): Card => ({
  id,
  set: 'S',
  kind: 'topic',
  title: id,
  note: '',
  tags: [],
  created: '',
  ...fields,
});
const node = (id: string, ...children: MapNode[]): MapNode => ({ node: id, card: `S/${id}`, children });
const map = (root: MapNode): MindMap => ({ id: 'm', set: 'S', title: '', root });
/**
 * Stands in for the random source, which leaves the scores without any jitter.
 */
const never = () => 0;

describe('scheduling a card', () => {
  /** Each answer comes when the card is due. */
  const run = (...scores: number[]) =>
    scores.reduce<CardSchedule | undefined>((card, score) => scheduleCard(card, score, card?.due ?? 1000), undefined)!;

  it('spaces right answers out and starts over after a miss', () => {
    expect([run(0.8), run(0.8, 1), run(0.8, 1, 0.75)].map((card) => [card.ease, card.interval])).toEqual([
      [2.5, 1],
      [2.6, 3],
      [2.6, 8],
    ]);
    // The first answer at 1000 sets the card due a day later; the second comes exactly then and
    // adds three days, which makes four.
    expect(run(0.8, 1).due).toBe(1000 + 4 * DAY);
    // The miss comes at 1000 + 4 days and brings the card back 600,000 ms later, which is ten
    // minutes. The ease stays as it was.
    expect(run(0.8, 1, 0.3)).toMatchObject({ ease: 2.6, interval: 0, reps: 0, lapses: 1, due: 601_000 + 4 * DAY });
    expect(run(...Array(20).fill(0.6)).ease).toBe(1.3);
  });

  it('puts a card that is asked about again and again no further off', () => {
    const card = run(0.8, 1);
    // A right answer one millisecond early moves only `last`, so repeated practice can't push the
    // card away. An early miss still resets it.
    expect(scheduleCard(card, 1, card.due - 1)).toEqual({ ...card, last: card.due - 1 });
    expect(scheduleCard(card, 0, card.due - 1)).toMatchObject({ reps: 0, lapses: 1 });
  });
});

it('folds the logs of all devices by time', () => {
  const star = (t: number, on: boolean): PracticeEvent => ({ t, e: 'star', item: 'a', on });
  // The events are out of order on purpose: the latest answer stands first, and the star is taken
  // off at 4 before the list puts it on at 3.
  const events = [answer(5, 'a', 0.8), star(4, false), answer(2, 'a', 0.7), star(3, true), answer(4, 'b', 0.5)];
  // An event of a kind the program doesn't know must leave the result as it is.
  const state = foldPracticeLog([...events, { t: 1, e: 'later' } as unknown as PracticeEvent]);
  expect(state).toMatchObject({ elo: 1005, answered: 3 });
  expect(state.items.get('a')).toEqual({ rating: 895, attempts: 2, correct: 1, last: 5, lastR: 0.8 });
  expect([...state.weak]).toEqual([['S/b', 4]]);
  expect(state.starred.size).toBe(0);
});

it('holds no card back that was answered while the clock was years ahead', () => {
  const now = 100 * DAY;
  // Days 5000 and 5001 lie far beyond `now`, which is day 100. Card b's miss is dated after its
  // later right answer, yet the schedule has to run from day 95.
  const events = [answer(90 * DAY, 'a', 0.5), answer(5000 * DAY, 'a', 0.8), answer(5001 * DAY, 'b', 0.2)];
  const later = [...events, answer(95 * DAY, 'b', 0.8)];
  const { mastery, weak, items } = foldPracticeLog(later, undefined, now);
  expect(mastery.get('S/a')).toMatchObject({ due: 91 * DAY, reps: 1 });
  expect(mastery.get('S/b')).toMatchObject({ due: 96 * DAY, lapses: 1 });
  expect([weak.size, items.get('b')?.last]).toEqual([0, 95 * DAY]);
});

describe('the order of learning', () => {
  it('follows the map: the card above and the last two beside', () => {
    // The node `unknown` has no card, so c below it builds on a instead. Card b stands here twice,
    // and its second place, after d and e, gives the longer list of prerequisites.
    const maps = [map(node('a', node('b'), node('unknown', node('c')), node('d'), node('e'), node('b')))];
    const cards = ['a', 'b', 'c', 'd', 'e', 'loose'].map((id) => card(id, { note: id === 'b' ? 'n' : '' }));
    const graph = prereqOrder(maps, cards);
    expect(graph.order).toEqual(['S/a', 'S/b', 'S/c', 'S/d', 'S/e', 'S/loose']);
    expect(Object.fromEntries(graph.prereqs)).toEqual({
      'S/a': [],
      'S/b': ['S/a', 'S/d', 'S/e'],
      'S/c': ['S/a'],
      'S/d': ['S/a', 'S/b'],
      'S/e': ['S/a', 'S/b', 'S/d'],
    });
    // Card a is at the top: 1 + 0.5 × 3 = 2.5. Card b has a note and sits one level down, 1 + 1 +
    // 1 = 3, counted for both of its places. The loose card gets the flat 1.
    expect([graph.weight.get('S/a'), graph.weight.get('S/b'), graph.weight.get('S/loose')]).toEqual([2.5, 6, 1]);
  });

  const graph = prereqOrder(
    [map(node('a', node('b', node('c'))))],
    ['a', 'b', 'c'].map((id) => card(id)),
  );
  // The answers in `pick` name items by index here: 0 and 1 are about c, 2 and 3 about b, 4 and 5
  // about a. The even ones are P, the odd ones Q.
  const items = ['c', 'b', 'a'].flatMap((id) => [
    item(`${id}`, { tier: 'P' }),
    item(`${id}2`, { tier: 'Q', cards: [`S/${id}`] }),
  ]);
  const pick = (...answers: [number, number][]) =>
    pickQuestion(
      items,
      foldPracticeLog([]),
      graph,
      answers.map(([at, r]) => ({ item: items[at]!, r })),
      0,
      never,
    )?.id;

  it('asks first what the rest builds on, and goes back after misses', () => {
    expect(pick()).toBe('a2');
    // One miss on the P question about c asks for an easier one on the same card.
    expect(pick([0, 0])).toBe('c2');
    // After two misses the focus moves to b, which c builds on.
    expect(pick([4, 0.2], [0, 0.4])).toBe('b2');
    expect(pick(...items.map((_, at): [number, number] => [at, 1]))).toBeUndefined();
  });

  it('fills the feed with unseen fragments, changing the subject', () => {
    const feed = ['a', 'b', 'c'].flatMap((id) =>
      [0, 1].map((n) => item(id + n, { kind: 'fragment', type: 'x', cards: [`S/${id}`] })),
    );
    const state = foldPracticeLog([
      { t: 0, e: 'seen', item: 'a0' },
      { t: 0, e: 'hide', item: 'b0' },
    ]);
    // The added item is a question and must never turn up in the feed. With `now` at one day, a0
    // was seen a day ago and starts from -3.
    const ids = (count: number, recent: string[] = []) =>
      pickFragments([...feed, item('q')], state, graph, recent, count, DAY, never).map(({ id }) => id);
    // With a1, b1 and c0 gone, c1 loses 4 points for repeating subject and type but still ends
    // near -2.4, ahead of a0 near -3.6. The hidden b0 is missing.
    expect(ids(9)).toEqual(['a1', 'b1', 'c0', 'c1', 'a0']);
    // Nine recent ids push a1 out of the last eight, so it may return; with eight ids in the next
    // case it is still held back.
    expect(ids(1, ['a1', ...'12345678'])).toEqual(['a1']);
    expect(ids(1, ['a1', ...'1234567'])).toEqual(['b1']);
    expect(ids(0)).toEqual([]);
  });

  it('names the cards with the fewest items', () => {
    // The first card has neither title nor note, so it isn't named although no item is about it.
    const cards = [card('empty', { title: '' }), card('c'), card('b'), card('a')];
    const made = [item('a'), item('c', { type: 'quote' })];
    expect(weakestCards(cards, made, graph, 'question', 3).map(({ id }) => id)).toEqual(['b', 'c', 'a']);
  });
});

// The close pairs matter most: a sentence that begins with "Part of" passes, while "part iv" is
// taken for a heading.
it.each([
  ['第三章 海洋与陆地的分布规律', false],
  ['Chapter 2 of the story of my life', false],
  ['Part of the reason is that people forget', true],
  ['part iv the long way home, again', false],
  ['《红楼梦》', false],
  ['1.2 Introduction to the field', false],
  ['一、绪论部分的内容说明，以及其他', false],
  ['$E = mc^2$', true],
  ['没有标点的十个字呀', false],
  ['短句也行。', true],
  ['12 34 56 78 90 12 34 56 78 ab', false],
  ['**> #**', false],
])('judges the excerpt %s', (excerpt, usable) => {
  expect(excerptUsable({ excerpt })).toBe(usable);
});

// The first answer counts as right in tier Q through its raw 1, although hints cut its credit to
// 0.5. The delta is the folded rating, 1030, less the 1000 passed in.
it('reports on a match', () => {
  const [a, b] = [item('a', { tier: 'Q' }), item('b')];
  const state = foldPracticeLog([answer(30, 'a', 1)]);
  const report = sessionReport(
    [
      { item: a, r: 0.5, raw: 1 },
      { item: b, r: 0.5 },
      { item: a, r: 0.5 },
    ],
    state,
    1000,
  );
  expect(report).toMatchObject({ tiers: { Q: [1, 2], P: [0, 1], Z: [0, 0] }, score: 0.5, delta: 30 });
  expect(report.cards.map(({ topic, level }) => [topic, level])).toEqual([
    ['a', '稳'],
    ['b', '摇摆'],
  ]);
  // A match without answers must give 0 and not the NaN of a division by zero.
  expect(sessionReport([], state, 0)).toMatchObject({ score: 0, tiers: { Q: [0, 0] } });
});

it('moves ratings by how surprising an answer is', () => {
  // The expected result at 200 points below the item is about 0.24, so a win gives 18 points and a
  // loss takes 6.
  const [won, lost] = [rateAnswer(1000, 1200, 1, 50), rateAnswer(1000, 1200, 0, 50)];
  expect(won.user - 1000).toBeGreaterThan(1000 - lost.user);
  expect(won.item).toBeLessThan(1200);
  expect(rateAnswer(1000, 1200, 1, 0).user).toBeGreaterThan(won.user);
});
