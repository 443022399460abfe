import { expect, it } from 'vitest';
import { mergeTexts } from './merge-texts.ts';

it.each([
  ['one side only', 'ab', 'ab', 'abc', 'abc'],
  ['both alike', 'ab', 'abc', 'abc', 'abc'],
  ['different places', 'The fox runs', 'The red fox runs', 'The fox runs far', 'The red fox runs far'],
  ['the same place', 'ab', 'abX', 'abY', 'abXY'],
  ['a replaced word inside a deleted sentence', 'One. Two. End', 'One. End', 'One. Three. End', 'One. Three. End'],
  ['the same word', 'a cat sat', 'a dog sat', 'a hen sat', 'a doghen sat'],
  ['one more than the other', 'a', 'a b', 'a b c', 'a b c'],
  ['both ends against the middle', 'One two three', 'A One two three Z', 'One two and three', 'A One two and three Z'],
  ['the same in Chinese', '一二三四五六', '前一二三四五六后', '一二三中四五六', '前一二三中四五六后'],
  [
    'one sentence rewritten by both',
    'It is a cat. End',
    'We saw a dog. End',
    'So be a hen. End',
    'We saw a dogSo be a hen. End',
  ],
  ['halves of one character', '😀!', '😁!', '😀!?', '😁!?'],
])('merges changes of %s', (_, base, mine, theirs, merged) => {
  expect(mergeTexts(base, mine, theirs)).toBe(merged);
});
