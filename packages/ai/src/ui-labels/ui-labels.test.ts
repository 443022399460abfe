import { expect, it } from 'vitest';
import { isCommitLabel, isMessageLabel } from './index.ts';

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
