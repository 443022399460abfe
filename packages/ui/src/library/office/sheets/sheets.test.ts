/*
 * Checks the way from a file's bytes to the HTML of its parts, calling the reading code directly
 * instead of through a worker. Workbooks are written by the library or taken from fixtures, and
 * some are unzipped, patched and zipped again to get states that the library didn't write. The
 * helpers then pick cell texts out of the HTML with patterns, so the tests depend on the exact
 * form of the tags.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { utils, write } from '@e965/xlsx';
import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate';
import { expect, it } from 'vitest';
import { sheetsToParts } from './parts.ts';
import { sheetToTables } from './table.ts';
import { readSheets } from './workbook.ts';

const encode = (text: string) => new TextEncoder().encode(text);
const firstPart = (bytes: Uint8Array, name: string) => sheetsToParts(readSheets({ bytes, name })).parts[0]?.html;
/**
 * Fits cells of plain text only: one with a link would come out as an empty string.
 */
const rowsOf = (html = '') =>
  [...html.matchAll(/<tr>(.*?)<\/tr>/g)].map(([, row]) =>
    [...row!.matchAll(/>([^<]*)<\/td>/g)].map(([, text]) => text),
  );

// In the second case the semicolon gives three fields and the comma two, so the semicolon
// separates. In the third the name settles on tabs, though commas would give more. The bytes of
// the fourth aren't valid UTF-8, so its words appear only if another encoding is chosen.
it.each([
  [
    'a.csv',
    encode('<b>,"1,5"\n007,1-2'),
    [
      ['&lt;b&gt;', '1,5'],
      ['007', '1-2'],
    ],
  ],
  ['a.csv', encode('ID;1,5;x'), [['ID', '1,5', 'x']]],
  ['a.tsv', encode('a,b,c\td'), [['a,b,c', 'd']]],
  ['a.csv', Uint8Array.of(0xd7, 0xd6, 0x2c, 0xc4, 0xbb), [['字', '幕']]],
  ['a.xls', encode('<html><table><tr><td>a</td><td>b</td></tr></table></html>'), [['a', 'b']]],
])('reads the text in %s as it is written (%#)', (name, bytes, rows) => {
  expect(rowsOf(firstPart(bytes, name))).toEqual(rows);
});

it('shows a formula whose result is not stored, and the result of any other', () => {
  // An empty string and a zero are stored results and must show as such; only the first formula
  // has none.
  const formulas = [
    { t: 'z', f: 'A1*2' },
    { t: 's', f: 'T(A1)', v: '' },
    { t: 'n', f: 'A1-2', v: 0 },
    { t: 'n', f: 'TODAY()', v: 0, z: 'yyyy-mm-dd' },
  ];
  const bytes = new Uint8Array(write(utils.book_new(utils.aoa_to_sheet([[2, ...formulas]])), { type: 'array' }));
  expect(rowsOf(firstPart(bytes, 'a.xlsx'))).toEqual([['2', '=A1*2', '', '0', '1900-01-00']]);

  const files = unzipSync(bytes);
  const book = strFromU8(files['xl/workbook.xml']!);
  // With this flag a stored zero no longer counts as a result, so both zeros give way to their
  // formulas, while the empty string stays.
  files['xl/workbook.xml'] = strToU8(book.replace('</workbook>', '<calcPr fullCalcOnLoad="1"/></workbook>'));
  expect(rowsOf(firstPart(zipSync(files), 'a.xlsx'))).toEqual([['2', '=A1*2', '', '=A1-2', '=TODAY()']]);
});

it('marks each part of a hidden sheet', () => {
  const book = utils.book_new(utils.aoa_to_sheet([['open']]), 'A');
  // 6000 cells are more than one table takes. At three columns a table gets 670 rows, so this
  // sheet makes three parts, and with the open one there are four.
  utils.book_append_sheet(book, utils.aoa_to_sheet(Array.from({ length: 2000 }, (_, row) => [row, 1, 2])), 'B');
  utils.book_set_sheet_visibility(book, 'B', 1);
  const sheets = readSheets({ bytes: new Uint8Array(write(book, { type: 'array' })), name: 'a.xlsx' });
  const marked = sheetsToParts(sheets).parts.map(({ html }) => html.startsWith('<div class="doc-hidden"'));
  expect(marked).toEqual([false, true, true, true]);
});

it('does not fill the way to a stray cell', () => {
  const sheet = utils.sheet_add_aoa(utils.aoa_to_sheet([['a']]), [['z']], { origin: 'ZZ900' });
  const bytes = new Uint8Array(write(utils.book_new(sheet), { type: 'array' }));
  const rows = rowsOf(firstPart(bytes, 'a.xlsx'));
  // Only the row and the column just before the stray cell are kept from the gap, which leaves
  // three of each.
  expect(rows.map(String)).toEqual(['a,,', ',,', ',,z']);
});

it('gives a merged cell room for its words', () => {
  const sheet = utils.aoa_to_sheet([['Quarterly report'], ['a', 'b']], { dense: true });
  sheet['!merges'] = [utils.decode_range('A1:D1')];
  const { parts } = sheetsToParts([{ title: 'Merged', ...sheetToTables(sheet, 100) }]);
  // The 16 letters need 16 × 0.62 + 1.4 = 11.32em. The two used columns have 4em each, so the
  // missing 3.32em adds 2em to both, and the table is 12em wide.
  expect(parts[0]?.html).toContain('<table style="width: 12em">');
});

it('divides a long sheet without losing a row, and says what had no room', () => {
  const rows = Array.from({ length: 4000 }, (_, n) => [String(n), 'x']);
  // Room for 7000 cells in two columns is 3500 rows. They are cut into tables of 1000, so the last
  // one starts at row 3001 and is part 3.
  const long = { title: 'Long', ...sheetToTables(utils.aoa_to_sheet(rows, { dense: true }), 7000) };
  const { parts, toc } = sheetsToParts([long, { title: 'Next', tables: [], omittedRows: 0 }]);
  expect(parts.flatMap(({ html }) => rowsOf(html))).toEqual(rows.slice(0, 3500));
  expect(parts[0]?.html).toContain('最后 500 行');
  expect(toc[0]?.children.at(-1)).toMatchObject({ title: '第 3001–3500 行', section: 3 });
  expect(parts[toc[1]!.section]?.html).toContain('（空表）');
});

const fixture = (name: string) =>
  new Uint8Array(readFileSync(join(import.meta.dirname, '../../../../../../tests/office/files', name)));
/**
 * Matches only td, as hidden columns have the same class on their col tags, and leaves out cells
 * without text.
 */
const hiddenIn = (html = '') =>
  Array.from(html.matchAll(/<td[^>]*doc-hidden-text[^>]*>([^<]*)/g), ([, text]) => text).filter(Boolean);

it.each(['xlsx', 'xlsb', 'xlml'] as const)('marks the hidden rows and columns of a workbook (%s)', (bookType) => {
  const sheet = utils.aoa_to_sheet(Array.from({ length: 4 }, (_, row) => ['a', 'b', 'c'].map((name) => name + row)));
  sheet['!rows'] = [{}, { hidden: true }];
  sheet['!cols'] = [{}, {}, { hidden: true }];
  // A merged cell shows as long as a part of it does.
  sheet['!merges'] = [utils.decode_range('A2:A3')];
  const bytes = new Uint8Array(write(utils.book_new(sheet), { type: 'array', bookType }));
  // a1 is missing because its merged cell reaches into row 3, which shows. The name ends in .xls
  // since a workbook written as plain XML is accepted under that ending alone.
  expect(hiddenIn(firstPart(bytes, 'a.xls'))).toEqual(['c0', 'b1', 'c1', 'c2', 'c3']);
});

it('marks what other office programs hide', () => {
  // Finds where a run of six bytes starts: the 8, then the five compared at the offsets after it.
  const old = fixture('fares.xls');
  const row = old.findIndex(
    (byte, at) => byte === 8 && [2, 16, 0, 1, 0].every((next, by) => old[at + 1 + by] === next),
  );
  // Sets a single bit and keeps the others of that byte.
  old[row + 16]! |= 0x20;
  expect(hiddenIn(firstPart(old, 'a.xls'))[0]).toBe('东岸');

  const files = unzipSync(fixture('fares.ods'));
  const collapsed = (tag: string) => `${tag} table:visibility="collapse"`;
  // Each replace changes the first match only, and `$&` puts the original column back after the
  // added one. So the sheet, its first row and its first column are hidden.
  const content = strFromU8(files['content.xml']!)
    .replace('table:display="true"', 'table:display="false"')
    .replace('<table:table-row ', '<table:table-row table:number-rows-repeated="1" table:visibility="filter" ')
    .replace('<table:table-column ', `${collapsed('<table:table-column')}/>$&`);
  files['content.xml'] = strToU8(content);
  const html = firstPart(zipSync(files), 'a.ods');
  expect(html).toContain('隐藏的工作表');
  // The first four are the whole first row; the fifth is the first cell of the next row, hidden by
  // its column.
  expect(hiddenIn(html).slice(0, 5)).toEqual(['渡口', '日期', '人数', '备注', '东岸']);
});
