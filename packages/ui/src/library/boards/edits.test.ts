import { type BoardDoc, removeItems } from '@lumivane/core/ink';
import { expect, it } from 'vitest';
import { blankItem, copiesOf, draggedItem, withData, withWords } from './edits.ts';

const empty: BoardDoc = { ink: [] };
const at = (x: number, y: number) => ({ x, y });

it.each([
  ['frame', at(1.001, 1), { x: 1, y: 1, w: 0.6, h: 0.4, z: -1 }, { title: '框 1' }],
  ['ellipse', at(1, 1), { x: 0.9, y: 0.9, w: 0.2, h: 0.2 }, { shape: 'ellipse' }],
  ['arrow', at(2, 2), { x: 1, y: 1 }, { shape: 'arrow' }],
  ['arrow', at(2, 0), { x: 1, y: 0 }, { shape: 'arrow', flip: true }],
  ['arrow', at(0, 2), { x: 0, y: 1 }, { shape: 'arrow', flip: true, reverse: true }],
  ['arrow', at(1, 0), { w: 0.006, h: 1 }, { shape: 'arrow', reverse: true }],
] as const)('makes a %s of a drag to %j', (tool, to, place, data) => {
  const made = draggedItem(empty, tool, at(1, 1), to);
  expect(made).toMatchObject(place);
  expect(made.data).toEqual(data);
});

it('keeps typed words when others changed or deleted the note meanwhile', () => {
  const doc = withWords(empty, blankItem(empty, 'sticky', at(0, 0)), 'roses and tulips');
  const note = doc.items![0]!;
  const changed = withData(doc, [note.id], { text: 'red roses and tulips', color: 'blue' });
  expect(withWords(changed, note, 'roses and tulips too').items![0]!.data).toEqual({
    text: 'red roses and tulips too',
    color: 'blue',
  });
  const deleted = removeItems(doc, [note.id]);
  expect(withWords(deleted, note, 'precious').items![0]!.data.text).toBe('precious');
  expect(withWords(deleted, note, 'roses and tulips')).toBe(deleted);
  expect(withWords(empty, blankItem(empty, 'text', at(0, 0)), ' ')).toBe(empty);
});

it('does not let a copy stand for the output of its original', () => {
  const original = { ...blankItem(empty, 'text', at(0, 0)), data: { text: 'a', out: 'o' } };
  expect(copiesOf({ ink: [], items: [original] }, [original.id]).map(({ data }) => data)).toEqual([{ text: 'a' }]);
});
