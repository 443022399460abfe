/*
 * Makes an XLSX workbook with one sheet for a chapter, whose heading names the sheet and whose
 * table fills it. The cells' words are kept twice: as values for the sheet and as one text for a
 * sheet to place the quotes in.
 */
import { utils, write } from '@e965/xlsx';
import { placeQuotes, type Source, takeMarks } from '../quotes.ts';
import { blocksOf, chaptersOf, wordsOf } from './blocks.ts';

/**
 * East Asian signs count double in the column widths, so `表A` is 3 wide.
 */
const isWide = (sign: string): boolean => /[\u1100-\u11ff\u3000-\u9fff\uac00-\ud7af\uff00-\uffef]/.test(sign);
const widthOf = (text: string): number => [...text].reduce((sum, sign) => sum + (isWide(sign) ? 2 : 1), 0);

/** A spreadsheet with a sheet for each main heading, which shows the table below it. */
export function sheet(markdown: string): Source {
  const { text, marked } = takeMarks(markdown);
  const book = utils.book_new();
  const texts = chaptersOf(text).map((chapter) => {
    // Blank lines give no blocks, so the table may stand apart from its heading. Blocks behind the
    // table aren't read.
    const [title, table] = blocksOf(chapter);
    if (title?.kind !== 'heading' || table?.kind !== 'table') throw new Error('A sheet is a heading with a table');
    const rows = table.rows.map((row) => row.map(wordsOf));
    // Plain digits with an optional fraction become numbers: `3.5` does, while `1,200`, `-4` and
    // `12 %` stay text.
    const cells = rows.map((row) => row.map((cell) => (/^\d+(?:\.\d+)?$/.test(cell) ? Number(cell) : cell)));
    const page = utils.aoa_to_sheet(cells);
    page['!cols'] = rows[0]!.map((_, at) => ({ wch: 2 + Math.max(...rows.map((row) => widthOf(row[at] ?? ''))) }));
    // The library refuses names over 31 signs and repeated ones, so headings must be short and
    // distinct.
    utils.book_append_sheet(book, page, wordsOf(title.runs));
    return rows.flat().join('\n');
  });
  const created = new Date('2026-01-01T00:00:00Z');
  book.Props = { CreatedDate: created, ModifiedDate: created };
  const bytes = new Uint8Array(write(book, { type: 'buffer', bookType: 'xlsx', compression: true }) as Buffer);
  return { bytes, quotes: placeQuotes(marked, texts) };
}
