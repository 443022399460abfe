/*
 * Checks that a search by name keeps the places above each hit, so its position stays readable.
 */
import { expect, it } from 'vitest';
import { placesNamed } from './PlaceList.tsx';

/**
 * Leading spaces give the depth: '  Green tea' has depth 2 and lies in Tea.
 */
const rows = ['Work', ' Tea', '  Green tea', '  Tools', ' Boats', 'Home', ' Kitchen', '  Teapots'].map((line) => {
  const name = line.trim();
  return { key: name, name, depth: line.length - name.length };
});

it.each([
  ['tea', ['(Work)', 'Tea', 'Green tea', '(Home)', '(Kitchen)', 'Teapots']],
  ['tools', ['(Work)', '(Tea)', 'Tools']],
  ['work', ['Work']],
  ['x', []],
])('finds "%s" below what it lies in', (name, found) => {
  // Brackets mark rows kept only as parents.
  expect(placesNamed(rows, name).map(({ row, isFound }) => (isFound ? row.name : `(${row.name})`))).toEqual(found);
});
