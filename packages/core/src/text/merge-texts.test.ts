/*
 * Tests `mergeTexts`, which joins two people's changes to one base within lines, down to words and
 * numbers. Tables fix the expected results; further tests change single digits in things that must
 * stay whole, try very long texts, and let two random writers edit the same base. Throughout, a
 * clash is expected to keep both versions, mine first, and not to choose between them.
 */
import { expect, it } from 'vitest';
import { mergeTexts } from './merge-texts.ts';

// Each row has the base, mine, theirs and the result. What parts two versions depends on them: 15
// and 20 get a blank, but 15 and 200 get " / ", since "15 200" would read as one number. Versions
// that are lines of their own get a line break.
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
  ['9:00 - 17:00', '3 : 2', '3 1/2', '5 % of 10', '9 to 17', '5 € 20', '5 ft 3', '1 250 000,50', '48.2082, 16.3738'],
  ['(555) 123-4567', '010 6552 9988', '（010）6552-9988', 'DE89 3704 0044 0532 0130 00', '978-3-16-148410-0'],
  ['March 12, 2026', '12 de marzo de 2026', '12 марта 2026', '2026年3月12日', '2026년 3월 12일', '12. 3. 2026'],
  ['$x^2+3$', '$$\na_1\n+ a_2\n$$', '\\(a_1 + a_2\\)', '\\[a_1 + a_2\\]', '`a1 + b2`', '2 H2 + O2 → 2 H2O', 'x^2 + 3x'],
  ['www.example.org/a1?b=1#c2', 'https://example.org/a1?b=1&c=2', 'C:\\a1\\b2.txt', 'v1.2.3-beta.4'],
])('makes no third out of two versions of %s and the like', (...pieces) => {
  for (const piece of pieces) {
    const digits = Array.from(piece.matchAll(/\d/g), ({ index }) => index);
    // Raises one digit by one, with 9 becoming 0, so the length stays and the version differs from
    // the piece.
    const version = (at: number) => piece.slice(0, at) + ((Number(piece[at]) + 1) % 10) + piece.slice(at + 1);
    for (const at of digits)
      for (const other of digits) {
        // Each side changes a different digit, so the versions differ too. From "3 : 2" come "4 :
        // 2" and "3 : 3", and a merge into "4 : 3" would be a score that nobody wrote.
        if (at === other) continue;
        const [own, their] = [version(at), version(other)];
        // Each side also adds a word at its own end of the sentence, and both words must survive
        // beside the clash.
        const merged = mergeTexts(`We saw ${piece} there`, `Today We saw ${own} there`, `We saw ${their} there again`);
        expect(merged).toMatch(/^Today We saw .* there again$/s);
        expect(merged).toContain(own);
        // Mine is taken out first, so that theirs must be there in its own right and can't be
        // found in an overlap with mine.
        expect(merged.replace(own, '')).toContain(their);
      }
  }
});

// Here the rows show how far a unit reaches. A weekday and its date stay together, so both
// versions are kept whole, while two formulas, two table cells or a link's title and address take
// one change from each side.
it.each([
  ['a day and a year that is added', 'March 12', 'March 13', 'March 12, 2026', 'March 13 March 12, 2026'],
  [
    'a weekday and its date',
    'Monday, March 2',
    'Tuesday, March 2',
    'Monday, March 9',
    'Tuesday, March 2 Monday, March 9',
  ],
  [
    'two lines of code',
    '```\na = 1 + b\n```',
    '```\na = 2 + b\n```',
    '```\na = 1 + c\n```',
    '```\na = 2 + b\na = 1 + c\n```',
  ],
  ['two formulas', 'With $a$ and $b$', 'With $c$ and $b$', 'With $a$ and $d$', 'With $c$ and $d$'],
  [
    'a link’s title and address',
    '[one](http://a.b/1)',
    '[two](http://a.b/1)',
    '[one](http://a.b/2)',
    '[two](http://a.b/2)',
  ],
  ['numbers of several things', '2 eggs, 3 pears', '4 eggs, 3 pears', '2 eggs, 5 pears', '4 eggs, 5 pears'],
  [
    'a date beside another',
    'On May 2, 2026',
    'On May 3, 2026',
    'On June 1, 2026 May 2, 2026',
    'On June 1, 2026 May 3, 2026',
  ],
  ['cells of a table', '| 12 | 15 |', '| 13 | 15 |', '| 12 | 16 |', '| 13 | 16 |'],
  [
    'a formula, of which one side did more',
    '$x^2 + long + y^2$',
    '$x^3 + long + y^3$',
    '$x^3 + long + y^2$',
    '$x^3 + long + y^3$',
  ],
])('joins or parts changes of %s', (_, base, mine, theirs, merged) => {
  expect(mergeTexts(base, mine, theirs)).toBe(merged);
});

it.each([
  ['lines', '\n'],
  ['words', ' '],
])('merges a change with thousands of others among the %s of a long text', (_, gap) => {
  // Every fourth piece is the mark, so one side changes 3000 of them, more than the 2000 edits
  // that `matchLines` follows exactly. Piece 6001 stands right after the mark at 6000, so the
  // other side's single change adjoins one of those and must still go in.
  const text = (mark: string, changed?: string) =>
    Array.from({ length: 12_000 }, (_, n) => (n === 6001 ? (changed ?? `w${n}`) : n % 4 ? `w${n}` : mark)).join(gap);
  expect(mergeTexts(text('old'), text('new'), text('old', 'mine'))).toBe(text('new', 'mine'));
});

it('comes to an end with two long texts of the same line over and over', () => {
  // No line but the last is unique here, so lines that stand only once give little hold for
  // matching. What both added alike must appear once, not twice.
  const lines = '0\n'.repeat(200_000);
  expect(mergeTexts('', `${lines}1`, `${lines}2`)).toBe(`${lines}1\n${lines}2`);
});

const SEEDS = Number(process.env.SEEDS ?? 300);
/**
 * To repeat one failure, set `FROM` to its seed and `SEEDS` to 1. Seeds start from 1 because a
 * state of 0 would stay 0 and every choice would be the first.
 */
const FROM = Number(process.env.FROM ?? 1);

it('leaves no word out and makes none up, whatever two people type', () => {
  for (let seed = FROM; seed < FROM + SEEDS; seed++) {
    let state = seed * 7919;
    const random = (below: number) => {
      state = (state * 48_271) % 2_147_483_647;
      return state % below;
    };
    const pick = <T>(items: readonly T[]) => items[random(items.length)]!;
    // Some words stand inside others, such as "no" in "know", and times and decimals have signs
    // within, so a careless cut or join yields a word that nobody typed.
    const word = () =>
      pick(['no', 'know', 'milk', 'milky', 'a', String(random(300)), `${random(12)}:${random(6)}0`, '1.5']);
    const typed = () => Array.from({ length: 1 + random(3) }, word).join(pick([' ', ' ', '\n', ', ']));
    // The numbers from 1000 up make each piece unique, so a lost one can't hide behind its double.
    // The base may also be empty.
    const base = Array.from(
      { length: random(12) },
      (_, n) => `${pick(['w', 'W', ''])}${1000 + n}${pick([' ', ' ', '. ', '\n'])}`,
    );
    function write(): string {
      const text = [...base];
      for (let edits = 1 + random(4); edits > 0; edits--) {
        // The place may be one past the end. Deleting there does nothing, replacing appends, and a
        // change of digits turns into an insertion.
        const at = random(text.length + 1);
        const kind = random(4);
        if (kind === 0) text.splice(at, 1);
        else if (kind === 1) text.splice(at, 1, typed() + pick([' ', '\n', '']));
        else if (kind === 2 && text[at]) text[at] = text[at].replace(/(?<=\d)\d/, String(random(100)));
        else text.splice(at, 0, pick([' ', '\n', '']), typed());
      }
      return text.join('');
    }
    // All three draw on the same random state, so their order decides the texts that a seed gives.
    const [former, mine, theirs] = [base.join(''), write(), write()];
    const merged = mergeTexts(former, mine, theirs);
    // A word includes inner dots and colons, so "1.5" counts as one. A text without words gives an
    // empty set.
    const [was, own, other, now] = [former, mine, theirs, merged].map(
      (text) => new Set(text.match(/[a-z\d]+(?:[.:][a-z\d]+)*/gi)),
    ) as [Set<string>, Set<string>, Set<string>, Set<string>];
    // The merge owes every word that either side brought in and every word that both still have.
    // One that only one side deleted may go.
    const due = own.union(other).difference(was).union(own.intersection(other));
    // A word that neither side has is made up, even if the base had it: what both deleted must not
    // return.
    const found = { left: due.difference(now), madeUp: now.difference(own.union(other)) };
    const texts = { seed, former, mine, theirs, merged };
    // The texts stand on both sides of the comparison only so that a failure prints them with
    // their seed.
    expect({ ...texts, ...found }).toEqual({ ...texts, left: new Set(), madeUp: new Set() });
  }
});
