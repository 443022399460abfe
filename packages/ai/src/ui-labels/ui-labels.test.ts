import { expect, it } from 'vitest';
import { isCommitLabel, isMessageLabel, isPayLabel } from './index.ts';

it('tells a button that posts from a link to another post', () => {
  expect(['Post', 'Post reply', 'Next post', 'Read the post'].map(isCommitLabel)).toEqual([true, true, false, false]);
});

it.each([
  ['Type a message…', true],
  ['Message #general', true],
  ['Search messages', false],
  ['Sent on', false],
])('knows whether Enter in the field %j may send something', (label, expected) =>
  expect(isMessageLabel(label)).toBe(expected),
);

it.each(['付\u200b款', 'P\u00aday', '\u202e付款', 'Ｐａｙ'])('reads %j as people see it', (label) =>
  expect(isPayLabel(label)).toBe(true),
);
