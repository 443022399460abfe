/*
 * Checks that `compactSnapshot` gives away nothing typed into a secret field, and that the other
 * fields of a window decide what a PIN code is.
 */
import { expect, it } from 'vitest';
import { type AdNode, compactSnapshot } from './index.ts';

it('keeps what is typed into a secret field to itself', () => {
  const secret = '482913';
  // The code stands in the field's value and again in a text two levels below it, so both ways out
  // are covered.
  const field: AdNode = {
    ...{ role: 'textfield', name: '验证码', ref_id: 'e1', value: secret, available_actions: ['SetValue'] },
    children: [{ role: 'group', children: [{ role: 'statictext', name: secret }] }],
  };
  const read = compactSnapshot({ snapshot_id: 's1', app: 'Shop', tree: { role: 'window', children: [field] } });
  expect(read.text).toContain('e1 textfield 「验证码」 （已填）');
  expect(JSON.stringify([read.text, [...read.elements], read.shown])).not.toContain(secret);
});

it('takes a PIN code for a postal one only among the fields of an address', () => {
  // The PIN field is always first, hence `shown[0]`. A card number outweighs the city beside it.
  const secureWith = (...names: string[]) => {
    const children = ['PIN code', ...names].map((name, at) => ({ role: 'textfield', name, ref_id: `e${at}` }));
    return compactSnapshot({ snapshot_id: 's1', app: 'Shop', tree: { role: 'window', children } }).shown[0]!.secure;
  };
  expect(secureWith('Street', 'City')).toBeUndefined();
  expect(secureWith('Amount')).toBe(true);
  expect(secureWith('City', 'Card number')).toBe(true);
});
