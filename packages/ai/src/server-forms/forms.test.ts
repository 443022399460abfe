/*
 * Builds a form from a schema with the kinds of field that can be asked for and one that can't,
 * then reads right and wrong answers through it.
 */
import { tx } from '@lumivane/core/i18n';
import { expect, it } from 'vitest';
import { serverForm } from './index.ts';

it('asks for every field of a server’s form, with its defaults, and says what is written wrongly', () => {
  const properties = {
    name: { type: 'string', title: 'Name', minLength: 2 },
    mail: { type: 'string', format: 'email' },
    seats: { type: 'integer', minimum: 1, default: 2 },
    outside: { type: 'boolean', default: false },
    size: { type: 'string', oneOf: [{ const: 's', title: 'Small' }], default: 's' },
    days: { type: 'array', items: { anyOf: ['mon', 'tue'].map((day) => ({ const: day, title: `On ${day}` })) } },
    odd: { type: 'object' },
  };
  const form = serverForm('s', 'Book', { properties, required: ['name', 'seats'] })!;
  // The optional field odd is left out, since an object can't be asked for. Defaults show as the
  // user sees them: 's' as Small, 2 as text.
  expect(form.req.questions.map(({ key, initial, optional }) => [key, initial, optional])).toEqual([
    ['name', undefined, undefined],
    ['mail', undefined, true],
    ['seats', '2', undefined],
    ['outside', tx('不是'), true],
    ['size', 'Small', true],
    ['days', undefined, true],
  ]);
  const given = { name: 'Ada', seats: '3', outside: tx('是的'), size: 'Small', days: ['On tue'] };
  expect(form.read(given)).toEqual({ content: { name: 'Ada', seats: 3, outside: true, size: 's', days: ['tue'] } });
  // A is under two characters, 0 is below the minimum, 1.5 is not whole, and ada has no @.
  const wrong = Object.entries({ name: ['A'], seats: ['0', '1.5', 'two'], mail: ['ada'] });
  for (const [key, answers] of wrong)
    for (const answer of answers) expect(form.read({ ...given, [key]: answer })).toHaveProperty('problem');
  // With odd required, no answers could complete the form, so there is none.
  expect(serverForm('s', '', { properties, required: ['odd'] })).toBeNull();
});
