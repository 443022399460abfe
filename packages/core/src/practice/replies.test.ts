/*
 * Feeds typical and broken model replies to the readers and checks what survives: arrays and
 * grades out of loose text, then quotes, fragments and questions out of raw entries. The last two
 * tests cover the neighbours of that path, the grading of a fill-in with a mocked model and the
 * length limit of the outline.
 */
import { expect, it, vi } from 'vitest';
import type { Card, MapNode, MindMap } from '../formats/index.ts';
import { gradeAnswer } from './grader.ts';
import { mapsOutline } from './prompts.ts';
import type { PracticeItem } from './records.ts';
import { fragmentItemsFrom, parseGrade, parseJsonArray, questionItemsFrom, quoteItemsFrom } from './replies.ts';

/**
 * The title is missing unless a test gives one, and the cast hides that from the type checker.
 */
const card = (id: string, more?: Partial<Card>) => ({ id, set: 'S', note: '', ...more }) as Card;
const known = new Set(['S/a']);
const passages = [{ path: 'sources/b.pdf', unit: 3, label: 'b 3', text: '…' }];

// The last row has a stray quotation mark before the array and formulas inside it. Plain JSON
// would read the start of `\frac` as a form feed, so the backslash must be repaired first.
it.each([
  ['```JSON\n[1]\n```', [1]],
  ['{"note":"x","items":[1],"more":[2]}', [1]],
  ['A 5" sample: ["$\\frac{1}{2}\\alpha$"] Enjoy!', ['$\\frac{1}{2}\\alpha$']],
])('reads the array in %j', (reply, entries) => expect(parseJsonArray(reply)).toEqual(entries));

it.each(['Sorry.', '{"a":1}', '[{"cut":'])('finds no array in %j', (reply) =>
  expect(() => parseJsonArray(reply)).toThrow('模型没有返回合法的 JSON'),
);

// A score of 60 is no share of 1, so the verdict's own 0.5 is used, while 1.4 is cut to 1. An
// unknown verdict counts as wrong.
it.each([
  ['{"verdict":"partial"}', { verdict: 'partial', score: 0.5, feedback: '（没有讲解）' }],
  ['{"verdict":"partial","score":60}', { verdict: 'partial', score: 0.5, feedback: '（没有讲解）' }],
  ['So: {"verdict":"correct","score":1.4,"feedback":"Good"}.', { verdict: 'correct', score: 1, feedback: 'Good' }],
  [
    '{"verdict":"great","category":"sign","feedback":"No"}',
    { verdict: 'wrong', score: 0, category: 'sign', feedback: 'No' },
  ],
])('reads the grade in %j', (reply, grade) => expect(parseGrade(reply)).toEqual(grade));

it('takes one quote for each offered card', () => {
  // Only two entries survive. The second repeats a card, "Nine only" is one character short of the
  // ten needed, S/z was not offered, and null is no record.
  const entries = [
    { card: ' S/a ', prompt: 'Ten signs.', quote: 'q'.repeat(300) },
    { card: 'S/a', prompt: 'A second entry' },
    { card: 'S/b', prompt: 'Nine only' },
    { card: 'S/c', skip: 'A heading' },
    { card: 'S/z', prompt: 'Never offered' },
    null,
  ];
  expect(quoteItemsFrom(entries, [card('a', { title: 'Light' }), card('b'), card('c')], 'm')).toMatchObject([
    { id: 'quote-a', topic: 'Light', prompt: 'Ten signs.', quote: 'q'.repeat(240), cards: ['S/a'], model: 'm' },
    { id: 'quote-c', topic: 'A heading', prompt: '', skip: true },
  ]);
});

it('takes only fragments of a known type that rest on what was offered', () => {
  const good = { type: 'story', prompt: 'p'.repeat(20), cards: ['S/z', 'S/a'] };
  // The first two changes pass, one through the known card and one through the passage. The third
  // names S2, but only one passage is offered. The prompt of 20 characters sits right at the
  // minimum.
  const changes = [
    {},
    { cards: [], source: 'S1' },
    { cards: ['S/z'], source: 'S2' },
    { type: 'poem' },
    { prompt: 'p' },
  ];
  const entries = changes.map((change) => ({ ...good, ...change }));
  expect(fragmentItemsFrom(entries, known, 'm', () => 'id', passages)).toMatchObject([
    { kind: 'fragment', topic: '卡片', cards: ['S/a'] },
    { cards: [], source: { path: 'sources/b.pdf', unit: 3 } },
  ]);
});

// A judge answer of 1 could be meant in two ways, so it is refused, while a fill-in answer of 0 is
// real and must not be lost as a falsy value.
it.each([
  [{ type: 'judge', answer: 'False' }, false],
  [{ type: 'judge', answer: 1 }, undefined],
  [{ type: 'judge', answer: '1' }, undefined],
  [{ type: 'choice', options: ['x', 'y'], answer: 'B' }, 1],
  [{ type: 'choice', options: ['x', 'y'], answer: 'x' }, 0],
  [{ type: 'choice', options: ['x', 'y'], answer: 2 }, undefined],
  [{ type: 'fill', answer: 0 }, '0'],
  [{ type: 'short' }, undefined],
])('keeps a question only with an answer that is beyond doubt: %j', (entry, answer) => {
  const items = questionItemsFrom([{ prompt: '?', cards: ['S/a'], ...entry }], known, 'm', () => 'id', []);
  expect(items.map((item) => item.answer)).toEqual(answer === undefined ? [] : [answer]);
});

it('asks the model about a fill-in only when it differs, and takes no vague reply for a verdict', async () => {
  const item = { type: 'fill', prompt: 'Cobalt is ＿', answer: '$Co$' } as PracticeItem;
  // Two replies are queued for three answers: the first answer has to match without the model, so
  // the first recorded call belongs to "CO".
  const complete = vi.fn().mockResolvedValueOnce('{"same":false}').mockResolvedValueOnce('{"same":"maybe"}');
  expect((await gradeAnswer(item, ' Co. ', undefined, complete)).score).toBe(1);
  expect((await gradeAnswer(item, 'CO', undefined, complete)).score).toBe(0);
  expect(complete.mock.calls[0]![0].prompt).toBe('题目：Cobalt is ＿\n标准答案：$Co$\n学生答案：CO');
  await expect(gradeAnswer(item, 'C', undefined, complete)).rejects.toThrow('批改结果不是合法的 JSON');
});

it('stops an outline’s children at 150 lines and still heads every map', () => {
  const node = (key: string, children: MapNode[] = []) => ({ node: key, card: key, children }) as MapNode;
  const cards = new Map([['S/a', card('a', { excerpt: 'Two\n  words' })]]);
  const many = Array.from({ length: 200 }, () => node('S/a'));
  const maps = [
    { title: 'One', root: node('S/gone', many) },
    { title: 'Two', root: node('S/a', many), floats: [node('S/a')] },
  ] as MindMap[];
  // The root of the first map has no card and adds no line, so its title and 149 children make
  // 150. After that only the title, root and floating tree of the second map are added.
  const lines = mapsOutline(maps, cards).split('\n');
  expect(lines.slice(149)).toEqual(['  - Two words', '# Two', '- Two words', '  - Two words']);
});
