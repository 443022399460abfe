/*
 * Lays out sheets as document parts, with contents that point to them by index. The first table of
 * a sheet shares a part with the heading, and each further table gets its own part and an entry
 * below the sheet's.
 */
import { tx } from '@lumivane/core/i18n';
import { type DocPart, hiddenMark, type TocItem } from '../../documents/index.ts';
import { textToHtml } from '../escape.ts';
import { HIDDEN, type Sheet, type SheetTable } from './table.ts';

const tablePart = (title: string, table: SheetTable | undefined, before = ''): DocPart => ({
  title,
  // Being a getter, it decodes the bytes only when a part is read, and again at each reading.
  get html() {
    const look = ` class="doc-hidden-text" title="${tx('隐藏的行或列')}"`;
    // The bytes carry just the short marker, and the class and translated title come in here. Text
    // in a cell has its "<" escaped, so it can't be taken for the marker.
    return before + new TextDecoder().decode(table?.html).replaceAll(`<td${HIDDEN}`, `<td${look}`);
  },
});

/** A part for each sheet, under its name. A long sheet goes on in further parts, which the contents list by their rows. */
export function sheetsToParts(sheets: Sheet[]): { parts: DocPart[]; toc: TocItem[] } {
  const parts: DocPart[] = [];
  const toc = sheets.map(({ title, hidden, tables, omittedRows }): TocItem => {
    const mark = hidden ? hiddenMark(tx('隐藏的工作表')) : '';
    // Taken before the push, this is the index of the sheet's first part.
    const section = parts.length;
    const omitted = tx('表格太大，最后 {count} 行没有显示。', { count: omittedRows });
    const heading = `${mark}<h2>${textToHtml(title)}</h2>${omittedRows > 0 ? `<p>${omitted}</p>` : ''}`;
    const [first, ...others] = tables;
    // A sheet with no tables but omitted rows isn't empty, it had no room, so only the count of
    // omitted rows is told.
    const empty = omittedRows > 0 ? '' : `<div class="sheet-wrap">${tx('<p>（空表）</p>')}</div>`;
    parts.push(tablePart(title, first, first ? heading : heading + empty));
    const children = others.map((table): TocItem => {
      const rows = tx('第 {from}–{to} 行', { from: table.firstRow, to: table.lastRow });
      // `push` returns the new length, so one less is the index of the part just added.
      return { title: rows, section: parts.push(tablePart(`${title} · ${rows}`, table, mark)) - 1, children: [] };
    });
    return { title, section, children };
  });
  return { parts, toc };
}
