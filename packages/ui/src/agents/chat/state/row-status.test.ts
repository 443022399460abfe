/*
 * Pins the precedence of badges: waiting cards first, then running work, then how the last turn
 * ended.
 */
import { expect, it } from 'vitest';
import { chatRowStatus } from './row-status.ts';

/**
 * Having seen turn 3 leaves its failure showing; acknowledging it with `a: 3` clears it.
 */
const failed = { end: { n: 3, failed: true } };

it.each([
  [{ appr: 1, run: true }, { asks: 1 }, undefined, 'approval'],
  [{ run: true }, { asks: 1 }, undefined, 'input'],
  [failed, { subs: 1 }, undefined, 'working'],
  [{}, {}, undefined, undefined],
  [failed, {}, { boot: 'now', n: 3 }, 'failed'],
  [failed, {}, { boot: 'now', n: 3, a: 3 }, undefined],
  [{ end: { n: 3, failed: true, quota: true } }, {}, undefined, 'quota'],
  [{ end: { n: 3 } }, {}, { boot: 'now', n: 3 }, undefined],
  [{ end: { n: 3 } }, {}, { boot: 'earlier', n: 9 }, 'done-unread'],
])('gives %j with %j, seen as %j, the badge %s', (status, live, seen, badge) => {
  // Records from another boot are ignored, so `n: 9` from 'earlier' leaves turn 3 unread.
  expect(chatRowStatus(status, live, seen, 'now')).toBe(badge);
});
