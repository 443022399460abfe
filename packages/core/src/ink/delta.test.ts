/*
 * Checks that a delta rebuilds the next version of an ink document while staying small, and that
 * merging it depends on the stored version. The helpers build strokes, pages and books; a delta is
 * turned into JSON text, as it would be for sending, before it is applied or merged.
 */
import { expect, it } from 'vitest';
import { applyInkDelta, inkDelta } from './delta.ts';
import { inkHash } from './hash.ts';
import { inkText, mergeInkDelta } from './merge.ts';

const stroke = (id: string, x = 0) => ({ id, tool: 'pen', color: 'red', size: 0.002, pts: [x, 0.1, 1, 0.5, 0.2, 0.7] });
const page = (id: string, ...strokes: object[]) => ({ id, bg: 'grid', ink: strokes });
const book = (...pages: object[]) => ({ v: 1, aspect: 1.4, pages });
const [a, b, c] = [stroke('a'), stroke('b', 0.2), stroke('c', 0.4)];

it.each([
  ['a new stroke', { ink: [a, b] }, { ink: [a, b, c] }, 150],
  ['a stroke below others', { ink: [a, b] }, { ink: [c, a, b] }, 170],
  ['moved and erased strokes', { ink: [a, b, c] }, { ink: [stroke('a', 0.9), c], deleted: { b: 5 } }, 200],
  ['a stroke on a page', book(page('p', a), page('q', b)), book(page('p', a), page('q', b, c)), 180],
  ['a page in between', book(page('p', a), page('q', b)), book(page('p', a), page('r'), page('q', b)), 140],
  ['another paper', { ink: [a], bg: 'grid', gap: 2 }, { ink: [a], bg: 'dots' }, 60],
  ['the first text', { ink: [] }, { ink: [], texts: [{ id: 't', text: 'hi' }] }, 60],
  ['a list with doubles', { ink: [a, a] }, { ink: [a, a, b] }, 400],
])('carries %s over, and little else', (_, former, next, most) => {
  // The list with doubles is the exception in size: an id that occurs twice rules out changes by
  // id, so the whole list is sent.
  const delta = JSON.stringify(inkDelta(former, next));
  expect(applyInkDelta(former, JSON.parse(delta))).toEqual(next);
  expect(delta.length).toBeLessThan(most);
});

it('merges a delta only into the version that it was made for', () => {
  const path = 'S/sources/x.inkcanvas';
  const stored = { ink: [b, a] };
  const next = { ink: [a, b, c] };
  const delta = JSON.stringify(inkDelta({ ink: [a, b] }, next));
  const push = (text: string | null, sent = delta, base = inkHash({ ink: [a, b] })) =>
    mergeInkDelta(path, text, sent, base);
  // The stored strokes stand in another order than in the base, yet this counts as the same
  // version.
  const merged = push(inkText(stored));
  expect(merged).toMatchObject({ changed: true, behind: false, hash: inkHash(next) });
  // Without a readable stored text of the right version the answer asks for the full document.
  for (const text of [null, '{', inkText({ ink: [a] })]) expect(push(text)).toBe('full');
  for (const sent of ['{', '[]', '{"lists":{"ink":{"put":[1]}}}', '{"lists":{"__proto__":{"put":[]}}}'])
    expect(push(inkText(stored), sent)).toBeNull();
  // A path that is no ink document gets null, like a malformed delta.
  expect(mergeInkDelta('a.md', '{}', '{}', inkHash({}))).toBeNull();
});
