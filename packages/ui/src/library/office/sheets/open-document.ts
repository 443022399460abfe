/*
 * Finds hidden sheets, rows and columns by running two patterns over the XML text, and writes them
 * into the workbook it is given. Styles are gathered first, because a table names the style that
 * hides it. Tables, rows and columns are then met in the order of the text, with counters that
 * start again at each table.
 */
import type { WorkBook } from '@e965/xlsx';

/**
 * Quoted values are matched whole, so a ">" inside one doesn't end the tag.
 */
const STYLE = /<style:style\s((?:"[^"]*"|[^">])*)>\s*<style:table-properties\s((?:"[^"]*"|[^">])*)>/g;
/**
 * The lookahead keeps longer names such as table:table-cell from passing for a table.
 */
const PART = /<table:(table|table-row|table-column)(?=[\s/>])((?:"[^"]*"|[^">])*)>/g;

const MOST_COLUMNS = 16_384;

const valueIn = (attributes: string, name: string) => new RegExp(`(?:^|\\s)${name}="([^"]*)"`).exec(attributes)?.[1];

/** Adds what an OpenDocument hides, which the reader of workbooks leaves out. The names are still as XML writes them. */
export function markHiddenIn(book: WorkBook, xml: string): void {
  const hiding = new Set<string | undefined>();
  for (const [, style = '', look = ''] of xml.matchAll(STYLE))
    if (valueIn(look, 'table:display') === 'false') hiding.add(valueIn(style, 'style:name'));
  const looks = new Map<string, { Hidden: 0 | 1 }>();
  let rows: { hidden?: boolean }[] = [];
  let columns: { hidden?: boolean }[] = [];
  let [row, column, lastRow] = [0, 0, 0];
  for (const [, kind, attributes = ''] of xml.matchAll(PART)) {
    const isHidden = /\stable:visibility="(?:collapse|filter)"/.test(attributes);
    if (kind === 'table') {
      const name = valueIn(attributes, 'table:name') ?? '';
      // A second table of the same name gets no sheet, so it can't replace the row and column
      // marks of the first.
      const sheet = looks.has(name) ? undefined : book.Sheets[name];
      looks.set(name, { Hidden: hiding.has(valueIn(attributes, 'table:style-name')) ? 1 : 0 });
      [rows, columns, row, column, lastRow] = [[], [], 0, 0, sheet?.['!data']?.length ?? 0];
      // The sheet holds these very arrays, so marks added further on in the loop reach it.
      if (sheet) Object.assign(sheet, { '!rows': rows, '!cols': columns });
    } else if (kind === 'table-row') {
      const end = row + Number(valueIn(attributes, 'table:number-rows-repeated') ?? 1);
      // A repeat may run far past the data, so marks end at `lastRow` while the counter still
      // moves to `end`: from row 2, a repeat of 3 marks 2 to 4 and goes on at 5.
      for (; isHidden && row < Math.min(end, lastRow); row++) rows[row] = { hidden: true };
      row = end;
    } else {
      const end = column + Number(valueIn(attributes, 'table:number-columns-repeated') ?? 1);
      for (; isHidden && column < Math.min(end, MOST_COLUMNS); column++) columns[column] = { hidden: true };
      column = end;
    }
  }
  book.Workbook = { ...book.Workbook, Sheets: book.SheetNames.map((name) => looks.get(name) ?? {}) };
}
