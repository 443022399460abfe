import { expect, it } from 'vitest';
import { mergeTexts } from './merge-texts.ts';

it.each([
  ['one side only', 'ab', 'ab', 'abc', 'abc'],
  ['both alike', 'ab', 'abc', 'abc', 'abc'],
  ['different places', 'The fox runs', 'The red fox runs', 'The fox runs far', 'The red fox runs far'],
  ['one word at its end', 'ab', 'abX', 'abY', 'abX abY'],
  ['a replaced word inside a deleted sentence', 'One. Two. End', 'One. End', 'One. Three. End', 'One. Three. End'],
  ['the same word', 'a cat sat', 'a dog sat', 'a hen sat', 'a dog hen sat'],
  ['one more than the other', 'a', 'a b', 'a b c', 'a b c'],
  ['both ends against the middle', 'One two three', 'A One two three Z', 'One two and three', 'A One two and three Z'],
  ['the same in Chinese', '一二三四五六', '前一二三四五六后', '一二三中四五六', '前一二三中四五六后'],
  [
    'one sentence rewritten by both',
    'It is a cat. End',
    'We saw a dog. End',
    'So be a hen. End',
    'We saw a dog So be a hen. End',
  ],
  ['halves of one character', '😀!', '😁!', '😀!?', '😁!?'],
  ['a number', 'Dose: 10 mg', 'Dose: 15 mg', 'Dose: 20 mg', 'Dose: 15 20 mg'],
  ['a number of thousands', 'Dose: 10 mg', 'Dose: 15 mg', 'Dose: 200 mg', 'Dose: 15 / 200 mg'],
  ['a price', 'Cost: €100', 'Cost: €150', 'Cost: €180', 'Cost: €150 €180'],
  ['a decimal number', '1.5 l', '1.7 l', '2.5 l', '1.7 2.5 l'],
  ['a time', '9:00', '9:30', '9:15', '9:30 9:15'],
  ['a number in Chinese', '花了三百元', '花了五百元', '花了三千元', '花了五百 三千元'],
  ['a word in Chinese', '他在北京工作', '他在南京工作', '他在北海工作', '他在南京 北海工作'],
  ['lines with the same words', 'milk\n', 'milk\n5 eggs\n', 'milk\n15 eggs\n', 'milk\n5 eggs\n15 eggs\n'],
  ['lines of which one begins the other', 'a', 'a\nmilk', 'a\nmilk chocolate', 'a\nmilk\nmilk chocolate'],
  ['an empty text into lists', '', '- milk\n- eggs', '- tea\n- rice', '- milk\n- eggs\n- tea\n- rice'],
  ['last lines', 'a\n', 'a\n5', 'a\n250', 'a\n5\n250'],
  ['words that stand in others by chance', 'So', 'So no', 'So I know', 'So no I know'],
  ['a number and its unit', 'Take 10 mg daily', 'Take 10 ml daily', 'Take 20 mg daily', 'Take 10 ml 20 mg daily'],
  ['two numbers of one', '+49 30 1234567', '+49 30 7654321', '+49 40 1234567', '+49 30 7654321 40 1234567'],
  ['both halves of a product', '3*4 = 12', '3*5 = 12', '2*4 = 12', '3*5 2*4 = 12'],
  ['joined pictures', '👨‍👩‍👧 trip', '👨‍👩‍👦 trip', '👩‍👩‍👧 trip', '👨‍👩‍👦 👩‍👩‍👧 trip'],
  ['flags', '🇦🇹!', '🇦🇺!', '🇮🇹!', '🇦🇺 🇮🇹!'],
  ['what parts two numbers', '5 . 7', '5. 7', '5 .7', '5. 7'],
])('merges changes of %s', (_, base, mine, theirs, merged) => {
  expect(mergeTexts(base, mine, theirs)).toBe(merged);
});

it.each([
  ['lines', '\n'],
  ['words', ' '],
])('merges a change with thousands of others among the %s of a long text', (_, gap) => {
  const text = (mark: string, changed?: string) =>
    Array.from({ length: 12_000 }, (_, n) => (n === 6001 ? (changed ?? `w${n}`) : n % 4 ? `w${n}` : mark)).join(gap);
  expect(mergeTexts(text('old'), text('new'), text('old', 'mine'))).toBe(text('new', 'mine'));
});

it('comes to an end with two long texts of the same line over and over', () => {
  const lines = '0\n'.repeat(200_000);
  expect(mergeTexts('', `${lines}1`, `${lines}2`)).toBe(`${lines}1\n${lines}2`);
});

const SEEDS = Number(process.env.SEEDS ?? 300);
const FROM = Number(process.env.FROM ?? 1);

it('leaves no word out and makes none up, whatever two people type', () => {
  for (let seed = FROM; seed < FROM + SEEDS; seed++) {
    let state = seed * 7919;
    const random = (below: number) => {
      state = (state * 48_271) % 2_147_483_647;
      return state % below;
    };
    const pick = <T>(items: readonly T[]) => items[random(items.length)]!;
    const word = () =>
      pick(['no', 'know', 'milk', 'milky', 'a', String(random(300)), `${random(12)}:${random(6)}0`, '1.5']);
    const typed = () => Array.from({ length: 1 + random(3) }, word).join(pick([' ', ' ', '\n', ', ']));
    const base = Array.from(
      { length: random(12) },
      (_, n) => `${pick(['w', 'W', ''])}${1000 + n}${pick([' ', ' ', '. ', '\n'])}`,
    );
    function write(): string {
      const text = [...base];
      for (let edits = 1 + random(4); edits > 0; edits--) {
        const at = random(text.length + 1);
        const kind = random(4);
        if (kind === 0) text.splice(at, 1);
        else if (kind === 1) text.splice(at, 1, typed() + pick([' ', '\n', '']));
        else if (kind === 2 && text[at]) text[at] = text[at].replace(/(?<=\d)\d/, String(random(100)));
        else text.splice(at, 0, pick([' ', '\n', '']), typed());
      }
      return text.join('');
    }
    const [former, mine, theirs] = [base.join(''), write(), write()];
    const merged = mergeTexts(former, mine, theirs);
    const [was, own, other, now] = [former, mine, theirs, merged].map(
      (text) => new Set(text.match(/[a-z\d]+(?:[.:][a-z\d]+)*/gi)),
    ) as [Set<string>, Set<string>, Set<string>, Set<string>];
    const due = own.union(other).difference(was).union(own.intersection(other));
    const found = { left: due.difference(now), madeUp: now.difference(own.union(other)) };
    const texts = { seed, former, mine, theirs, merged };
    expect({ ...texts, ...found }).toEqual({ ...texts, left: new Set(), madeUp: new Set() });
  }
});
