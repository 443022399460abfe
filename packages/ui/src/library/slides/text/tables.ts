/*
 * Writes slide tables and charts as bare HTML tables. plainTable takes its cells' text from
 * textLines, which is HTML already, whereas chartTable escapes the names, categories and formatted
 * numbers itself. Both pass finished rows of cells to one small helper.
 */
import { escapeHtml } from '../../../kit/typeset/index.ts';
import { type Chart, formatValue } from '../deck/chart-data.ts';
import type { Relationships } from '../xml/parts.ts';
import { child, children, flagOf, numberOf } from '../xml/xml.ts';
import { textLines } from './paragraphs.ts';

/** Whether another cell reaches over this one. */
export const isCovered = (cell: Element): boolean => flagOf(cell, 'hMerge') === true || flagOf(cell, 'vMerge') === true;

/** The attributes of a cell that reaches over others. */
export function spansOf(cell: Element): string {
  // A span of 1, or none, writes nothing; a `gridSpan` of 3 gives ` colspan="3"`, with the leading
  // space that parts it from the tag name.
  const span = (name: string, written: string) =>
    (numberOf(cell, name) ?? 1) > 1 ? ` ${written}="${numberOf(cell, name)}"` : '';
  return span('gridSpan', 'colspan') + span('rowSpan', 'rowspan');
}

const table = (rows: string[]): string => `<table>${rows.map((row) => `<tr>${row}</tr>`).join('')}</table>`;

/** A table with nothing but its words. */
export function plainTable(tbl: Element, rels: Relationships): string {
  const rows = children(tbl, 'tr').map((row, index) => {
    const tag = index === 0 && flagOf(child(tbl, 'tblPr'), 'firstRow') ? 'th' : 'td';
    // Covered cells must go, because the cell that spans them already fills their places and the
    // row would grow too wide.
    return children(row, 'tc')
      .filter((cell) => !isCovered(cell))
      .map((cell) => `<${tag}${spansOf(cell)}>${textLines(child(cell, 'txBody'), rels).join('<br>')}</${tag}>`)
      .join('');
  });
  return table(rows);
}

/** A chart's title and its numbers. */
export function chartTable({ title, categories, plots }: Chart): string {
  const series = plots.flatMap((plot) => plot.series);
  // The empty first heading stands over the column of categories.
  const head = ['', ...series.map(({ name }) => name)].map((name) => `<th>${escapeHtml(name)}</th>`).join('');
  const rows = categories.map((category, index) => {
    // A missing or non-finite value leaves an empty cell, so later series stay under their own
    // headings.
    const values = series.map(({ values, format }) =>
      Number.isFinite(values[index]) ? formatValue(values[index]!, format) : '',
    );
    return [category, ...values].map((text) => `<td>${escapeHtml(text)}</td>`).join('');
  });
  return (title && `<p><b>${escapeHtml(title)}</b></p>`) + table([head, ...rows]);
}
