/*
 * Checks the functions that derive a new document or item from an old one: drags, moves, merged
 * words and copies. They run on small literal documents, without a board or a DOM. Where nothing
 * should change, the result is compared by identity.
 */
import { type BoardDoc, removeItems } from '@lumivane/core/ink';
import { expect, it } from 'vitest';
import { blankItem, copiesOf, draggedItem, moved, withData, withFramed, withWords } from './edits.ts';
import { shapePaths } from './shapes.ts';

const empty: BoardDoc = { ink: [] };
const at = (x: number, y: number) => ({ x, y });

// Each drag starts at (1, 1). The first is shorter than 0.024, so it counts as a click and gives a
// frame of the default size. In the last, the width of 0 is widened to 0.006 and x goes back by
// half of that, to 0.997.
it.each([
  ['frame', at(1.001, 1), { x: 1, y: 1, w: 0.6, h: 0.4, z: -1 }, { title: '框 1' }],
  ['ellipse', at(1, 1), { x: 0.9, y: 0.9, w: 0.2, h: 0.2 }, { shape: 'ellipse' }],
  ['arrow', at(2, 2), { x: 1, y: 1 }, { shape: 'arrow' }],
  ['arrow', at(2, 0), { x: 1, y: 0 }, { shape: 'arrow', flip: true }],
  ['arrow', at(0, 2), { x: 0, y: 1 }, { shape: 'arrow', flip: true, reverse: true }],
  ['arrow', at(1, 0), { x: 0.997, w: 0.006, h: 1 }, { shape: 'arrow', reverse: true }],
] as const)('makes a %s of a drag to %j', (tool, to, place, data) => {
  const made = draggedItem(empty, tool, at(1, 1), to);
  expect(made).toMatchObject(place);
  expect(made.data).toEqual(data);
});

// The paths count 1000 to a board unit. A level drag gets the least height of 0.006, so its line
// runs at 3, in the middle; with h at 0.012 the middle is 6. The slanted drag is higher than the
// least and runs from corner to corner.
it.each([
  ['level, as drawn', at(1.3, 1), {}, 'M0 3L300 3'],
  ['upright, as drawn', at(1, 0.7), {}, 'M3 300L3 0'],
  ['level, once resized by a corner', at(1.3, 1), { h: 0.012 }, 'M0 6L300 6'],
  ['slanted', at(1.05, 1.012), {}, 'M0 0L50 12'],
])('draws an arrow %s', (_, to, resized, path) => {
  const arrow = { ...draggedItem(empty, 'arrow', at(1, 1), to), ...resized };
  expect(shapePaths(arrow).outline).toBe(path);
});

it('takes along what lies in a frame, handwriting too', () => {
  // The first stroke runs from 1.92 to 2.02, past the frame's edge at 2, but its middle at 1.97
  // lies inside. The second has its middle at 2.05 and stays.
  const stroke = (id: string, x: number) => ({
    id,
    tool: 'pen',
    color: 'red',
    size: 0.01,
    pts: [x, 1.2, 1, x + 0.1, 1.3, 1],
  });
  const frame = draggedItem(empty, 'frame', at(1, 1), at(2, 2));
  const note = { ...blankItem(empty, 'sticky', at(1.5, 1.5)), data: { text: 'in' } };
  const texts = [{ id: 't', x: 1.4, y: 1.4, w: 0.2, fs: 0.02, text: 'typed' }];
  const doc = { ink: [stroke('in', 1.92), stroke('out', 2)], texts, items: [frame, note] };
  const after = moved(doc, withFramed(doc, [frame.id]), at(1, 0));
  expect(after.items?.map(({ x }) => x)).toEqual([2, 2.4]);
  expect([...after.ink.map(({ pts }) => pts[0]), after.texts?.[0]?.x]).toEqual([2.92, 2, 2.4]);
  // A note takes nothing along, so the strokes must even be the same array.
  expect(moved(doc, withFramed(doc, [note.id]), at(1, 0)).ink).toBe(doc.ink);
});

it('keeps typed words when others changed or deleted the note meanwhile', () => {
  const doc = withWords(empty, blankItem(empty, 'sticky', at(0, 0)), 'roses and tulips');
  const note = doc.items![0]!;
  const changed = withData(doc, [note.id], { text: 'red roses and tulips', color: 'blue' });
  // Both sides started from 'roses and tulips': one put a word before it, the other one after it,
  // and both stay.
  expect(withWords(changed, note, 'roses and tulips too').items![0]!.data).toEqual({
    text: 'red roses and tulips too',
    color: 'blue',
  });
  // New words bring a deleted note back, but unchanged ones let the deletion stand.
  const deleted = removeItems(doc, [note.id]);
  expect(withWords(deleted, note, 'precious').items![0]!.data.text).toBe('precious');
  expect(withWords(deleted, note, 'roses and tulips')).toBe(deleted);
  expect(withWords(empty, blankItem(empty, 'text', at(0, 0)), ' ')).toBe(empty);
});

it('does not let a copy stand for the output of its original', () => {
  const original = { ...blankItem(empty, 'text', at(0, 0)), data: { text: 'a', out: 'o' } };
  expect(copiesOf({ ink: [], items: [original] }, [original.id]).map(({ data }) => data)).toEqual([{ text: 'a' }]);
});
