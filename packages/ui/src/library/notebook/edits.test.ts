/*
 * Checks the three-way merge on whole file texts, using a short notation in which `a:1,b:2` means
 * two cells with ids a and b.
 */
import { expect, test } from 'vitest';
import { mergeNotebookFiles } from './edits.ts';
import { parseNotebook } from './notebook-file.ts';

/** A file with cells written as `id:source`. */
const notebook = (cells: string) =>
  JSON.stringify({ cells: cells.split(',').map((cell) => ({ id: cell[0], source: cell.slice(2) })) });
const cellsOf = (file: string) => parseNotebook(file).cells.map(({ id, source }) => `${id}:${source}`);

// Each row gives its name, mine, theirs and the expected result; the base is the same for all,
// `a:1,b:2,c:3`.
test.each([
  ['both type in one cell', 'a:mine 1,b:2,c:3', 'a:1 theirs,b:2,c:3', 'a:mine 1 theirs,b:2,c:3'],
  ['both add cells', 'a:1,m:M,b:2,c:3', 'a:1,b:2,c:3,t:T', 'a:1,m:M,b:2,c:3,t:T'],
  ['each removes one', 'b:2,c:3', 'a:1,b:2', 'b:2'],
  ['one removes what the other types in', 'a:1,b:2!,c:3', 'a:1,c:3', 'a:1,b:2!,c:3'],
  ['one moves what the other types in', 'c:3,a:1,b:2', 'a:1,b:2,c:3!', 'c:3!,a:1,b:2'],
])('%s', (_, mine, theirs, merged) => {
  const file = mergeNotebookFiles(notebook('a:1,b:2,c:3'), notebook(mine), notebook(theirs));
  expect(cellsOf(file)).toEqual(merged.split(','));
});

// Equal sources hash alike, so the second cell's id is counted up by one, in the same way at each
// reading.
test('two readings of a file without ids agree on its cells', () => {
  const text = JSON.stringify({ cells: [{ source: 'x' }, { source: 'x' }] });
  expect(parseNotebook(text)).toEqual(parseNotebook(text));
});
