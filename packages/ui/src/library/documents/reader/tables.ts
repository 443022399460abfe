import { isWide } from '../text/blocks.ts';

/** A table of more cells is divided into pieces of about `PIECE_CELLS`. */
const WHOLE_CELLS = 2_000;
const PIECE_CELLS = 800;
/** How many rows tell the columns' widths: the first ones, and as many from all over the table. */
const MEASURED = 60;
/** In em of the table: how wide columns get without their padding, and how high a row of one line is. */
const [NARROWEST, WIDEST, PADDING, ROW, LINE] = [1.7, 24, 1.9, 2.6, 1.55];
/** The letters of a table are smaller than the text around it. */
const LETTERS = 0.94;

function widthOf(cell: Element): number {
  const text = ((cell.querySelector('.katex-html') ?? cell).textContent ?? '').trim();
  return text.length * (isWide(text) ? 1 : 0.58);
}

interface Measure {
  /** Of the columns. */
  widths: number[];
  /** Of a row, on the average. */
  height: number;
}

function measure(rows: HTMLTableRowElement[]): Measure {
  const step = Math.ceil(rows.length / MEASURED);
  const some = rows.filter((_, at) => at < MEASURED || at % step === 0);
  const spanOf = (row: HTMLTableRowElement) => [...row.cells].reduce((sum, { colSpan }) => sum + colSpan, 0);
  const columns = Math.max(...some.map(spanOf));
  const needed = some.map((row) => {
    // What reaches down from rows above stands at the left, such as the names of groups.
    let at = columns - spanOf(row);
    const own: [column: number, width: number][] = [];
    for (const cell of row.cells) {
      if (cell.colSpan === 1) own.push([at, widthOf(cell)]);
      at += cell.colSpan;
    }
    return own;
  });
  const room = new Array<number>(columns).fill(NARROWEST);
  for (const [at, width] of needed.flat()) room[at] = Math.min(WIDEST, Math.max(room[at]!, width));
  const lines = needed.map((own) => Math.max(1, ...own.map(([at, width]) => Math.ceil(width / room[at]!))));
  const average = lines.reduce((sum, count) => sum + count, 0) / lines.length;
  return { widths: room.map((width) => Math.ceil(width + PADDING)), height: ROW + (average - 1) * LINE };
}

/** The rows before which a table may be cut: no cell reaches over them from above. */
function cutsOf(table: HTMLTableElement, step: number): HTMLTableRowElement[] {
  const cuts: HTMLTableRowElement[] = [];
  const mayReachDown = table.querySelector('[rowspan]') !== null;
  for (const { rows } of table.tBodies) {
    let [free, last] = [0, 0];
    for (let at = 0; at < rows.length; at++) {
      const row = rows[at]!;
      if (at >= free && at - last >= step) {
        cuts.push(row);
        last = at;
      }
      if (mayReachDown)
        for (const { rowSpan } of row.cells) free = Math.max(free, rowSpan === 0 ? rows.length : at + rowSpan);
    }
  }
  return cuts;
}

function divide(table: HTMLTableElement): void {
  const rows = [...table.rows];
  const { widths, height } = measure(rows);
  const step = Math.max(10, 2 * Math.ceil(PIECE_CELLS / widths.length / 2));
  const width = widths.reduce((sum, each) => sum + each, 0);
  const columns = document.createElement('colgroup');
  columns.className = 'doc-columns';
  for (const each of widths) columns.appendChild(document.createElement('col')).style.width = `${each}em`;
  const frame = document.createElement('div');
  frame.className = 'doc-table';
  frame.dir = table.dir;
  table.before(frame);
  const empty = table.cloneNode(false) as HTMLTableElement;
  for (const name of ['id', 'dir']) empty.removeAttribute(name);
  const addPiece = (piece: HTMLTableElement) => {
    piece.style.width = `${width}em`;
    piece.prepend(columns.cloneNode(true));
    const chunk = document.createElement('div');
    chunk.className = 'doc-chunk';
    const size = `auto ${(width * LETTERS).toFixed(1)}em auto ${(piece.rows.length * height * LETTERS).toFixed(1)}em`;
    chunk.style.containIntrinsicSize = size;
    chunk.append(piece);
    frame.prepend(chunk);
  };
  // From the end, so that each row moves once. All that stands between the rows goes along: places are counted in it.
  for (const row of cutsOf(table, step).reverse()) {
    const rest = document.createRange();
    rest.setStartBefore(row);
    rest.setEnd(table, table.childNodes.length);
    const piece = empty.cloneNode(false) as HTMLTableElement;
    piece.append(rest.extractContents());
    piece.tBodies[0]?.removeAttribute('id');
    addPiece(piece);
  }
  addPiece(table);
}

/**
 * Cuts large tables between their rows, into pieces with columns of one width that the browser lays out only when they
 * come near the view. Letting it find the widths from all cells takes seconds, again whenever something moves.
 */
export function divideTables(root: ParentNode): void {
  for (const table of root.querySelectorAll('table')) {
    const { rows } = table;
    if (rows.length * (rows[rows.length >> 1]?.cells.length ?? 0) > WHOLE_CELLS && !table.closest('td, th'))
      divide(table);
  }
}
