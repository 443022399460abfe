/*
 * Tests the line merge and the matching of lines beneath it, with fixed cases, with random words
 * and with texts too different for the exact search.
 */
import { expect, it } from 'vitest';
import { matchLines, mergeText3 } from './merge-lines.ts';

it.each([
  ['changes in different lines', 'a\nb\nc', 'a\nB\nc', 'a\nb\nc\nd', 'a\nB\nc\nd', 0],
  ['theirs around mine', '1\n2\n3\n4\n5\n6\n7', '1\n2\n3\n!\n5\n6\n7', 'x\n2\n3\n4\n5\n6\ny', 'x\n2\n3\n!\n5\n6\ny', 0],
  ['the same change of both', 'a\nb\nc', 'a\nB\nc', 'a\nB\nc', 'a\nB\nc', 0],
  ['the same change beside another', 'a\nb\nc\nd', 'a\nB\nc\nd', 'a\nB\nc\nD', 'a\nB\nc\nD', 0],
  ['one line in two ways', 'a\nb\nc', 'a\nmine\nc', 'a\ntheirs\nc', 'a\nmine\nc', 1],
  ['adjoining lines', 'a\nb\nc', 'a\nB\nc', 'a\nb\nnew\nc', 'a\nB\nc', 1],
  ['a deleted and a new line', 'a\nb\nc\nd', 'b\nc\nd', 'a\nb\nc\nd\ne', 'b\nc\nd\ne', 0],
])('merges %s', (_, base, mine, theirs, text, conflicts) => {
  expect(mergeText3(base, mine, theirs)).toEqual({ text, conflicts });
  // With the sides swapped and the other one preferred, the same text must win, so neither place
  // in the argument list has an advantage of its own.
  expect(mergeText3(base, theirs, mine, 'theirs')).toEqual({ text, conflicts });
});

it('finds as many common lines as there are', () => {
  const longest = (a: string, b: string): number => {
    const row = Array(b.length + 1).fill(0);
    // `row[j]` is the length of the longest common row that ends with `b[j - 1]`. Going down
    // through `j` keeps one letter of `a` from counting twice.
    for (const sign of a)
      for (let j = b.length; j > 0; j--) if (b[j - 1] === sign) row[j] = Math.max(...row.slice(0, j)) + 1;
    return Math.max(...row);
  };
  // The fixed seed gives the same 500 pairs in each run.
  let seed = 7;
  const random = (below: number) => {
    seed = (seed * 48_271) % 2_147_483_647;
    return seed % below;
  };
  const word = () => Array.from({ length: random(9) }, () => 'abc'[random(3)]).join('');
  for (let round = 0; round < 500; round++) {
    const [a, b] = [word(), word()];
    const pairs = matchLines([...a], [...b]);
    expect(pairs.map(([x]) => a[x])).toEqual(pairs.map(([, y]) => b[y]));
    expect([a, b, pairs.length]).toEqual([a, b, longest(a, b)]);
    expect(pairs.every(([x, y], at) => at === 0 || (x > pairs[at - 1]![0] && y > pairs[at - 1]![1]))).toBe(true);
  }
});

it('comes to an end with long texts that have nothing in common', () => {
  const lines = (sign: string) => Array.from({ length: 100_000 }, (_, index) => `${sign}${index}`).join('\n');
  // Nothing matches even after 2000 edits, so each side is one hunk over the whole base, and the
  // two make one conflict.
  expect(mergeText3(lines('a'), lines('b'), lines('c')).conflicts).toBe(1);
});
