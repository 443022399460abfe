import { escapeMarkdown } from '../../../text/markdown/index.ts';
import { plainTextOf } from './plain-text.ts';

const takes = (range: Range, cell: Element): boolean => {
  const own = document.createRange();
  own.selectNodeContents(cell);
  return (
    range.compareBoundaryPoints(Range.START_TO_END, own) > 0 && range.compareBoundaryPoints(Range.END_TO_START, own) < 0
  );
};

const written = (cell: Element): string => plainTextOf(cell).replace(/\s+/g, ' ').trim();
const rowOf = (cells: string[]): string =>
  `| ${cells.map((text) => escapeMarkdown(text).replaceAll('|', '\\|')).join(' | ')} |`;

/** Several cells of one table as a table, below the headings of their columns; null for any other selection. */
export function cellsToMarkdown(range: Range): string | null {
  const { commonAncestorContainer: around } = range;
  const place = around instanceof Element ? around : around.parentElement;
  // A large one is shown in pieces.
  const table = place?.closest('.doc-table') ?? place?.closest('table');
  // Merged cells have no place in such a table, and formulas are written in another way.
  if (!table || table.querySelector('.katex, math, pre, td table, [colspan], [rowspan]')) return null;
  const all = [...table.querySelectorAll('tr')];
  const rows = all
    .filter((row) => range.intersectsNode(row))
    .map((row) => ({ row, cells: [...row.cells].map((cell) => (takes(range, cell) ? written(cell) : null)) }))
    .filter(({ cells }) => cells.some((text) => text !== null));
  const [first] = rows;
  const heads = [...(all[0]?.cells ?? [])].map(written);
  const columns = [...heads.keys()].filter((column) => rows.some(({ cells }) => (cells[column] ?? null) !== null));
  if (!first || columns.length < 2) return null;
  const texts = rows.map(({ cells }) => columns.map((column) => cells[column] ?? ''));
  const names = columns.map((column) => heads[column]!);
  const areNames = names.every((name) => /\p{L}/u.test(name));
  const head = first.row === all[0] ? texts.shift()! : names.map((name) => (areNames ? name : ''));
  return [rowOf(head), `|${' --- |'.repeat(columns.length)}`, ...texts.map(rowOf)].join('\n');
}
