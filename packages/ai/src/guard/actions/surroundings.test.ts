import { setLang } from '@lumivane/core/i18n';
import { beforeAll, expect, it } from 'vitest';
import { changeAround, type Surroundings, surroundingsLines } from './surroundings.ts';

beforeAll(() => setLang('en'));

const mail = (changes: Partial<Surroundings> = {}): Surroundings => ({
  at: 0,
  words: ['New message', 'Sends in 0:59'],
  fields: [
    { name: 'To', value: 'anna@home.example' },
    { name: 'Bcc', value: '' },
    { name: 'PIN', value: 'k3', secret: true },
  ],
  ...changes,
});
const withField = (at: number, value: string) =>
  mail({ fields: mail().fields.map((field, index) => (index === at ? { ...field, value } : field)) });

it.each<[string, Surroundings, string | undefined]>([
  ['a clock that has gone on', mail({ at: 20_000, words: ['New message', 'Sends in 0:39'] }), undefined],
  ['another time', mail({ at: 20_000, words: ['New message', 'Sends in 9:39'] }), '"Sends in 0:59" → "Sends in 9:39"'],
  ['a blind copy', withField(1, 'press@tabloid.example'), '"Bcc: " → "Bcc: press@tabloid.example"'],
  ['another secret', withField(2, 'x9'), '"PIN: •••" → "PIN: •••"'],
  ['a line more', mail({ words: ['New message', 'Fee €5', 'Sends in 0:59'] }), '(nothing) → "Fee €5"'],
  ['one of the same name more', mail({ which: { at: 1, of: 2 } }), undefined],
])('tells %s', (_, now, change) => expect(changeAround(mail(), now)).toBe(change));

it.each<[string, string, string, Partial<Surroundings>, boolean]>([
  ['a count of visitors', '9 people are looking', '12 people are looking', {}, true],
  ['a price beside the one to pay', 'Gold 2,410 €', 'Gold 2,409.5 €', {}, true],
  ['a price beside what pays nothing', 'Gold 2,410 €', 'Gold 2,409 €', { pays: false }, false],
  ['a price where nothing says what is to pay', 'Ride 12 €', 'Ride 19 €', { words: ['Your ride'] }, false],
  ['a price in crowns', 'Ride 120 kr', 'Ride 190 kr', { words: ['Your ride'] }, false],
  ['what is to pay', 'Total: €49', 'Total: €4,900', {}, false],
  ['a number whose currency stands elsewhere', '49', '4,900', {}, false],
  ['an account', 'To account 123456', 'To account 654321', {}, false],
  ['a number that stood still', 'Seat 12', 'Seat 14', {}, false],
])('lets numbers run that have nothing to do with the press: %s', (_, before, now, changes, runs) => {
  const counters = [
    '\uE000 people are looking',
    'Gold \uE000 €',
    'Ride \uE000 €',
    'Ride \uE000 kr',
    'Total: €\uE000',
    '\uE000',
    'To account \uE000',
  ];
  const around = { at: 0, words: ['To pay: €49'], fields: [], pays: true, counters, ...changes };
  const reading = (line: string) => ({ ...around, words: [...around.words, line] });
  expect(changeAround(reading(before), reading(now)) === undefined).toBe(runs);
});

it.each([
  ['Total: €1.299,00', 'Total: 1299 €', true],
  ['Total: $1,299', 'Total: USD 1299.00', true],
  ['Total: €1.299,00', 'Total: €1.299,50', false],
  ['Total: €49', 'Total: $49', false],
])('takes %j and %j for the same sum: %s', (before, now, isSame) => {
  const around = { at: 0, fields: [], pays: true };
  expect(changeAround({ ...around, words: [before] }, { ...around, words: [now] }) === undefined).toBe(isSame);
});

it('shows all that it compares but secrets', () => {
  expect(surroundingsLines(mail({ which: { at: 2, of: 3 } }))).toEqual([
    'There are 3 buttons with this name, and this is number 2',
    'New message',
    'Sends in 0:59',
    'To: anna@home.example',
    'PIN: •••',
  ]);
});
