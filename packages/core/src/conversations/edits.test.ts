/*
 * Checks that an edit computed from two states of a value can be applied to the first, or to a
 * state that has moved on meanwhile. The tests share one starting value and build most edits with
 * `editBetween`, then apply them through `withEdit`; the last ones write edits by hand, in shapes
 * that must change nothing.
 */
import { expect, it } from 'vitest';
import { editBetween, withEdit } from './edits.ts';

const before = { text: 'One', tools: [{ id: 'a' }, { id: 'b', live: 'x' }], note: 'n', at: 1 };

it.each([
  ['a longer text', { ...before, text: 'One two' }],
  ['another text', { ...before, text: 'Two' }],
  ['a part of a part', { ...before, tools: [before.tools[0], { id: 'b', live: 'xy' }] }],
  ['more parts', { ...before, tools: [...before.tools, { id: 'c' }] }],
  ['fewer parts', { ...before, tools: [{ id: 'b' }] }],
  ['members that come and go', { text: 'One', tools: before.tools, at: { x: 1 }, more: null }],
])('says %s in a way that survives the road', (_, after) => {
  const edit = editBetween(before, after)!;
  expect(withEdit(before, JSON.parse(JSON.stringify(edit)))).toEqual(after);
  // A clone shares no objects with the original, so equality is found by comparing contents, not
  // by the identity shortcut.
  expect(editBetween(before, structuredClone(before))).toBeUndefined();
});

it('joins edits that do not know of each other, and takes one that comes again once', () => {
  const spoken = editBetween(before, { ...before, text: 'One two' })!;
  const pressed = editBetween(before, { ...before, tools: [{ id: 'a', state: 1 }, before.tools[1]] })!;
  const both = withEdit(withEdit(before, spoken), pressed);
  expect(both).toMatchObject({ text: 'One two', tools: [{ state: 1 }, { live: 'x' }] });
  // `spoken` adds " two" at 3; that text already stands there, so the longer one stays.
  expect(withEdit(withEdit(both, editBetween({ text: 'One two' }, { text: 'One two three' })!), spoken)).toMatchObject({
    text: 'One two three',
  });
  // The edit replaces index 1, but an empty list only accepts a new entry at index 0.
  expect(withEdit({ tools: [] }, editBetween(before, { ...before, tools: [before.tools[0], { id: 'c' }] })!)).toEqual({
    tools: [],
  });
});

it('changes the part that is meant, wherever it stands by now, and none that has taken its place', () => {
  const pressed = editBetween(before, { ...before, tools: [{ id: 'a', state: 1 }, before.tools[1]] })!;
  const withTools = (...tools: unknown[]) => withEdit({ tools }, pressed);
  expect(withTools({ id: 'z' }, { id: 'a' })).toEqual({ tools: [{ id: 'z' }, { id: 'a', state: 1 }] });
  expect(withTools({ id: 'z' })).toEqual({ tools: [{ id: 'z' }] });
});

it('lets no edit from outside make a list of any length', () => {
  expect(withEdit([1], { in: { 4e9: { is: 2 }, length: { is: 4e9 }, '-1': { is: 2 } } })).toEqual([1]);
});

it('changes no entry that somebody has taken away, and no prototype', () => {
  // Index 1 is the next free place, yet only an `is` edit may append.
  expect(withEdit([{}], { in: { 1: { in: { state: { is: 1 } } } } })).toEqual([{}]);
  // `JSON.parse` makes `__proto__` an own member, whereas an object literal would set the
  // prototype.
  const hostile = JSON.parse('{ "in": { "__proto__": { "is": { "tools": 5 } } } }');
  expect(withEdit({ a: 1 }, hostile)).not.toHaveProperty('tools');
});
