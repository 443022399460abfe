import { type CellObject, type Range, utils, type WorkSheet } from '@e965/xlsx';
import { textToHtml } from '../escape.ts';

/** Some rows of a sheet, by their numbers in it. */
export interface SheetTable {
  firstRow: number;
  lastRow: number;
  /** As UTF-8, which passes from the worker to the page without a copy. */
  html: Uint8Array<ArrayBuffer>;
}

export interface Sheet {
  title: string;
  /** The workbook's own program doesn't show it. */
  hidden?: boolean;
  /** None for an empty sheet, several for a long one. */
  tables: SheetTable[];
  /** How many rows at its end had no room. */
  omittedRows: number;
}

type Rows = ((CellObject | undefined)[] | undefined)[];

/** Marks a cell that the workbook's own program doesn't show. */
export const HIDDEN = ' data-hidden';

/** A sheet of more cells is divided into tables of about `TABLE_CELLS`, which the page takes one at a time. */
const WHOLE_CELLS = 5_000;
const TABLE_CELLS = 2_000;
/** In em. */
const [NARROWEST, WIDEST, PADDING, ROW_HEIGHT] = [2, 24, 1.4, 2];

/** A formula shows only where it has no result. */
function textOf(cell: CellObject | undefined): string {
  if (cell?.t === 'z' && cell.f) return `=${cell.f}`;
  return cell?.v === undefined || cell.v === null ? '' : (cell.w ?? utils.format_cell(cell));
}

/** About how wide a text is, in em. */
function widthOf(text: string): number {
  let width = 0;
  for (let at = 0; at < text.length && width < WIDEST; at++) width += text.charCodeAt(at) > 0x2000 ? 1 : 0.62;
  return width;
}

/** Of empty rows or columns between others one is kept: a stray cell far away must not make millions. */
const withGaps = (used: number[]): number[] =>
  used.flatMap((index, at) => (at > 0 && used[at - 1]! < index - 1 ? [index - 1, index] : [index]));

function measure(data: Rows, merges: Range[]) {
  const wide = merges.filter(({ s, e }) => e.c > s.c);
  const merged = new Set(wide.map(({ s }) => data[s.r]?.[s.c]));
  const usedRows: number[] = [];
  const widths: number[] = [];
  data.forEach((cells, row) => {
    cells?.forEach((cell, column) => {
      const text = textOf(cell);
      if (!text) return;
      if (usedRows.at(-1) !== row) usedRows.push(row);
      widths[column] = Math.max(widths[column] ?? NARROWEST, merged.has(cell) ? 0 : widthOf(text));
    });
  });
  const columns = withGaps(Object.keys(widths).map(Number));
  const room = columns.map((at) => Math.ceil((widths[at] ?? 0) + PADDING));
  // Columns that are empty but for a merged cell have no width of their own.
  for (const { s, e } of wide) {
    const covered = [...columns.keys()].filter((at) => columns[at]! >= s.c && columns[at]! <= e.c);
    const missing = covered.reduce((rest, at) => rest - room[at]!, widthOf(textOf(data[s.r]?.[s.c])) + PADDING);
    if (missing > 0) for (const at of covered) room[at]! += Math.ceil(missing / covered.length);
  }
  return { rows: withGaps(usedRows), columns, widths: room };
}

function cellHtml(cell: CellObject | undefined, attributes: string): string {
  const text = textToHtml(textOf(cell));
  const link = cell?.l?.Target;
  const content = link && /^https?:/i.test(link) ? `<a href="${textToHtml(link)}">${text}</a>` : text;
  return `<td${attributes}${cell?.t === 'n' || cell?.t === 'd' ? ' align="right"' : ''}>${content}</td>`;
}

function rowsHtml(sheet: WorkSheet, rows: number[], columns: number[]): string {
  const { '!data': data = [], '!merges': merges = [], '!rows': rowLooks, '!cols': columnLooks } = sheet;
  const isHidden = (someRows: number[], someColumns: number[]) =>
    someRows.every((row) => rowLooks?.[row]?.hidden) || someColumns.every((column) => columnLooks?.[column]?.hidden);
  const mark = (someRows: number[], someColumns: number[]) =>
    (rowLooks || columnLooks) && isHidden(someRows, someColumns) ? HIDDEN : '';
  /** The attributes of a merged cell; null for the places that it covers. */
  const spans = new Map<string, string | null>();
  for (const { s, e } of merges) {
    if (e.r < rows[0]! || s.r > rows.at(-1)!) continue;
    const down = rows.filter((row) => row >= s.r && row <= e.r);
    const across = columns.filter((column) => column >= s.c && column <= e.c);
    for (const row of down) for (const column of across) spans.set(`${row} ${column}`, null);
    spans.set(`${down[0]} ${across[0]}`, ` rowspan="${down.length}" colspan="${across.length}"${mark(down, across)}`);
  }
  const html = (row: number, column: number) => {
    const span = spans.size > 0 ? spans.get(`${row} ${column}`) : undefined;
    return span === null ? '' : cellHtml(data[row]?.[column], span ?? mark([row], [column]));
  };
  return rows.map((row) => `<tr>${columns.map((column) => html(row, column)).join('')}</tr>`).join('');
}

/** A sheet's values as they are formatted there. The reader's own export would pass on the markup in a cell. */
export function sheetToTables(sheet: WorkSheet, mostCells: number): Omit<Sheet, 'title'> & { cells: number } {
  const data: Rows = sheet['!data'] ?? [];
  const merges = sheet['!merges'] ?? [];
  const { rows: allRows, columns, widths } = measure(data, merges);
  const rows = allRows.slice(0, Math.floor(mostCells / columns.length));
  const cells = rows.length * columns.length;
  const isWhole = cells <= WHOLE_CELLS;
  const step = isWhole ? rows.length : Math.ceil(TABLE_CELLS / columns.length / 10) * 10;
  const width = widths.reduce((sum, each) => sum + each, 0);
  const head = `<table style="width: ${width}em"><colgroup>${widths.map((em, at) => `<col${sheet['!cols']?.[columns[at]!]?.hidden ? ' class="doc-hidden-text"' : ''} style="width: ${em}em">`).join('')}</colgroup>`;
  const tables: SheetTable[] = [];
  for (let at = 0; at < rows.length; at += step) {
    const some = rows.slice(at, at + step);
    const size = `width: fit-content; contain-intrinsic-size: auto ${width}em auto ${some.length * ROW_HEIGHT}em`;
    const wrap = isWhole ? '<div class="sheet-wrap">' : `<div class="sheet-wrap doc-chunk" style="${size}">`;
    const html = new TextEncoder().encode(`${wrap}${head}${rowsHtml(sheet, some, columns)}</table></div>`);
    tables.push({ firstRow: some[0]! + 1, lastRow: some.at(-1)! + 1, html });
  }
  return { tables, omittedRows: allRows.length - rows.length, cells };
}
