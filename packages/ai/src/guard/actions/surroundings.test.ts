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

it('shows all that it compares but secrets', () => {
  expect(surroundingsLines(mail({ which: { at: 2, of: 3 } }))).toEqual([
    'There are 3 buttons with this name, and this is number 2',
    'New message',
    'Sends in 0:59',
    'To: anna@home.example',
    'PIN: •••',
  ]);
});
