/*
 * Checks that rows keep their text and order when large tables are cut or cleaned. Two tests cut
 * the same section of 900 rows: one looks up quotes in it by offsets from an uncut twin, the other
 * copies a selection that crosses a cut. The last sends a table through the cleaner, which takes
 * plain rows out and puts them back.
 */
import { expect, it } from 'vitest';
import { cleanTree } from '../sections/clean.ts';
import { SectionText } from '../text/section-text.ts';
import { selectionToMarkdown } from '../text/selection-markdown.ts';
import { divideLongSection } from './chunks.ts';
import { findAnchor } from './highlights.ts';

const row = (at: number) => `<tr>\n  <td>row ${at}</td>\n  <td>${at * 7}</td><td>same</td>\n</tr>`;
/**
 * Counted with the header as 901 rows of three cells, that makes 2703, over the 2000 up to which a
 * table stays whole.
 */
const rows = Array.from({ length: 900 }, (_, at) => row(at));
// A cell that reaches over many rows, just where a cut would come.
rows[260] = rows[260]!.replace('<td>', '<td rowspan="40">').replace('<td>same</td>', '');

function section(): HTMLElement {
  const element = document.createElement('section');
  element.innerHTML = `<p>Before</p><div><table id="t"><colgroup> <col> </colgroup><thead><tr><th>Name</th><th>Size</th><th>Kind</th></tr></thead>\n<tbody>${rows.join('\n')}</tbody>\n</table></div> <p>After the table</p>`;
  return element;
}

it('cuts a large table into pieces in which every mark stays on its words', () => {
  const [whole, cut] = [section(), section()];
  divideLongSection(cut);
  const pieces = [...cut.querySelectorAll<HTMLTableElement>('.doc-chunk > table')];
  expect(pieces.length).toBeGreaterThan(3);
  expect(Math.max(...pieces.map((piece) => piece.rows.length))).toBeLessThan(400);
  expect(cut.querySelectorAll('#t')).toHaveLength(1);
  // Marks are character offsets, so even the line breaks between rows have to survive.
  expect(cut.textContent).toBe(whole.textContent);
  const text = new SectionText(cut);
  for (const quote of ['row 3', 'row 899', 'After the table']) {
    const start = whole.textContent.indexOf(quote);
    const place = findAnchor(text, { type: 'doc', section: 0, start, end: start + quote.length, quote });
    expect(String(text.range(place!.start, place!.end))).toBe(quote);
  }
  // A cut is due after 268 rows, but row 260 reaches down to row 299, so it waits until row 300:
  // index 261 with the header, plus 40, is just the piece's 301 rows.
  const spanning = cut.querySelector<HTMLTableCellElement>('[rowspan]')!;
  const own = spanning.closest('table')!.rows;
  expect([...own].indexOf(spanning.parentElement as HTMLTableRowElement) + 40).toBeLessThanOrEqual(own.length);
});

it('writes cells of several pieces as one table', () => {
  const cut = section();
  cut.querySelector('[rowspan]')!.removeAttribute('rowspan');
  divideLongSection(cut);
  const [, second, third] = cut.querySelectorAll<HTMLTableElement>('.doc-chunk > table');
  const range = document.createRange();
  range.setStart(second!.rows[second!.rows.length - 1]!.cells[0]!.firstChild!, 0);
  // Ends after the first digit, yet the whole number is expected; the cell behind it stays empty.
  range.setEnd(third!.rows[0]!.cells[1]!.firstChild!, 1);
  const at = Number(third!.rows[0]!.cells[0]!.textContent!.slice(4));
  expect(selectionToMarkdown(range).split('\n')).toEqual([
    '| Name | Size | Kind |',
    '| --- | --- | --- |',
    `| row ${at - 1} | ${(at - 1) * 7} | same |`,
    `| row ${at} | ${at * 7} |  |`,
  ]);
});

it('cleans long tables as it cleans everything else', () => {
  const root = document.createElement('div');
  const plain = Array.from({ length: 80 }, (_, at) => row(at)).join('\n');
  const bad =
    '<tr onclick="x"><td style="a" onclick="x">bad<script>x</script></td><td><img src="a" onerror="x"></td></tr>';
  root.innerHTML = `<form><table><tbody>${plain}${bad}${plain}</tbody></table></form>`;
  cleanTree(root);
  expect(root.querySelectorAll('tr')).toHaveLength(161);
  expect(root.innerHTML).not.toMatch(/form|script|on(?:click|error)|data-lang/);
  // The bad row parts the plain ones into two runs, and each must return to its own side of it: 79
  // * 7 = 553 closes the first.
  expect(root.textContent).toMatch(/row 79\s+553same\s+bad\s*row 0/);
});
