import { expect, test } from 'vitest';
import { mergeNotebooks } from './edits.ts';
import { parseNotebook } from './notebook-file.ts';

/** From cells written as `id:source`. */
const notebook = (cells: string) =>
  parseNotebook(JSON.stringify({ cells: cells.split(',').map((cell) => ({ id: cell[0], source: cell.slice(2) })) }));

test.each([
  ['both type in one cell', 'a:mine 1,b:2,c:3', 'a:1 theirs,b:2,c:3', 'a:mine 1 theirs,b:2,c:3'],
  ['both add cells', 'a:1,m:M,b:2,c:3', 'a:1,b:2,c:3,t:T', 'a:1,m:M,b:2,c:3,t:T'],
  ['each removes one', 'b:2,c:3', 'a:1,b:2', 'b:2'],
  ['one removes what the other types in', 'a:1,b:2!,c:3', 'a:1,c:3', 'a:1,b:2!,c:3'],
  ['one moves what the other types in', 'c:3,a:1,b:2', 'a:1,b:2,c:3!', 'c:3!,a:1,b:2'],
])('%s', (_, mine, theirs, merged) => {
  expect(mergeNotebooks(notebook('a:1,b:2,c:3'), notebook(mine), notebook(theirs))).toEqual(notebook(merged));
});

test('two readings of a file without ids agree on its cells', () => {
  const text = JSON.stringify({ cells: [{ source: 'x' }, { source: 'x' }] });
  expect(parseNotebook(text)).toEqual(parseNotebook(text));
});
