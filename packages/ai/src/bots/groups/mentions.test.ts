/*
 * Checks whom an `@` addresses, with names that begin alike, a stranger, a mail address and a lone
 * sign.
 */
import { expect, it } from 'vitest';
import { mentionedMembers } from './index.ts';

const members = [
  { id: 'b_bob', name: 'Bob' },
  { id: 'b_bobby', name: 'Bobby' },
  { id: 'b_ann', name: 'Ann Lee' },
  { id: 'b_min', name: '小明' },
];
const everyone = members.map(({ id }) => id);

// Results keep the order of `members`, so Bob comes before Ann Lee though the text names her
// first.
it.each<[string, string[]]>([
  ['@Bobby please', ['b_bobby']],
  ['@bob: look', ['b_bob']],
  ['@Ann Lee and @Bob', ['b_bob', 'b_ann']],
  ['问问@小明你怎么看', ['b_min']],
  ['@Bobx do it', everyone],
  ['@all', everyone],
  ['Write to bob@example.com', []],
  ['Nobody @ home', []],
])('%s', (text, expected) => {
  expect(mentionedMembers(members, text)).toEqual(expected);
});
