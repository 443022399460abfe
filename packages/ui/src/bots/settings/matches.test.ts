/*
 * Checks that a rule for one collection survives the trip from form to match and back, separators
 * in its name included.
 */
import { expect, it } from 'vitest';
import { formOf, matchOf } from './matches.ts';

it('keeps a rule to the collection that was chosen, whatever signs its name has', () => {
  const form = { effect: 'write_app', kind: 'sets', value: '数学、物理' } as const;
  const match = matchOf(form);
  expect(match).toEqual({ effects: ['write_app'], sets: ['数学、物理'] });
  expect(formOf(match)).toEqual(form);
  expect(formOf({ sets: ['数学', '物理'] })).toBeNull();
});
