/*
 * Drives NumberInput through a real DOM: focus, type, blur, then compare what was committed with
 * what the field shows. Field plays the parent that stores accepted values, starting from 8.
 */
import { act, useState } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, it } from 'vitest';
import { NumberInput } from './index.ts';

(globalThis as { IS_REACT_ACT_ENVIRONMENT?: boolean }).IS_REACT_ACT_ENVIRONMENT = true;

type Rules = Partial<Parameters<typeof NumberInput>[0]>;

/**
 * The rules are spread last, so a rule with its own onCommit replaces the recorder and nothing is
 * recorded.
 */
function Field({ rules, taken }: { rules: Rules; taken: (number | null)[] }) {
  const [value, setValue] = useState<number | null>(8);
  const onCommit = (next: number | null) => {
    taken.push(next);
    setValue(next);
  };
  return <NumberInput label="n" value={value} onCommit={onCommit} {...rules} />;
}

// Undefined in the third column means no recorded commit. 8.2 on a grid of 1 rounds to 8, which
// equals the old value, so it is not committed either.
it.each<[typed: string, rules: Rules, committed: number | null | undefined, shown: string]>([
  ['', {}, undefined, '8'],
  ['', { whenEmpty: null }, null, ''],
  ['', { whenEmpty: 0, min: 1, clamps: true }, 1, '1'],
  ['−3,5', {}, -3.5, '-3.5'],
  ['12', { max: 10 }, undefined, '8'],
  ['12', { max: 10, clamps: true }, 10, '10'],
  ['16.4', { grid: 1 }, 16, '16'],
  ['8.2', { grid: 1 }, undefined, '8'],
  ['loud', { clamps: true }, undefined, '8'],
  ['9', { onCommit: () => false }, undefined, '8'],
  ['9', { onCommit: () => Promise.reject(new Error('refused')) }, undefined, '8'],
])('takes “%s” with %o as %s', async (typed, rules, committed, shown) => {
  const taken: (number | null)[] = [];
  // The element must be attached to the document, or it could not take focus and blur would do
  // nothing.
  const place = document.body.appendChild(document.createElement('div'));
  await act(async () => createRoot(place).render(<Field rules={rules} taken={taken} />));
  const input = place.querySelector('input')!;
  // React tracks assignments to the input's own value property. The prototype's setter bypasses
  // that, so the input event counts as a change.
  const write = Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')!.set!;
  await act(async () => {
    input.focus();
    write.call(input, typed);
    input.dispatchEvent(new Event('input', { bubbles: true }));
  });
  expect(input.value).toBe(typed);
  await act(async () => input.blur());
  expect([taken, input.value]).toEqual([committed === undefined ? [] : [committed], shown]);
});
