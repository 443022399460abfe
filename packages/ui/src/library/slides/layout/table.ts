/*
 * Builds the HTML of a table from its grid, rows and cells. pptxTableHtml works out column shares
 * and a colour for each row, then cellHtml lays the cell's own fill, borders, margins and text
 * over these defaults. The text goes through the same paragraph code as that of shapes.
 */
import { pptxColor, schemeColor } from '../style/color.ts';
import { isCovered, spansOf } from '../text/tables.ts';
import { attribute, child, children, flagOf, numberOf } from '../xml/xml.ts';
import { type Context, DEFAULT_LINE_WIDTH, styleOf } from './context.ts';
import { lineCss, lineOf, pptxPictureHtml } from './fills.ts';
import { paragraphsHtml } from './text-body.ts';

const SIDES = Object.entries({ lnL: 'left', lnR: 'right', lnT: 'top', lnB: 'bottom' });
const ANCHORS = new Map(Object.entries({ ctr: 'middle', b: 'bottom' }));

/** The lines that a cell draws or leaves out itself. */
function ownBorders(tcPr: Element | undefined, context: Context): string[] {
  // A line that can be drawn is written out, and one that is present but gives no line becomes
  // none. An absent element adds nothing, so the cell's usual border stays.
  return SIDES.flatMap(([name, side]) => {
    const ln = child(tcPr, name);
    const line = lineOf(ln, undefined, context.theme);
    if (line) return `border-${side}:${lineCss(line, context)}`;
    return ln ? `border-${side}:none` : [];
  });
}

function cellHtml(cell: Element, isHeader: boolean, rowColor: string | undefined, context: Context): string {
  const { emu, theme, deck } = context;
  const tcPr = child(cell, 'tcPr');
  const background = pptxColor(child(tcPr, 'solidFill'), theme) ?? rowColor;
  const margin = (name: string, usual: number) => emu(numberOf(tcPr, name) ?? usual);
  // The usual border must come before the cell's own ones, as later declarations win in CSS.
  const style = styleOf(
    background && `background:${background}`,
    `border:${emu(DEFAULT_LINE_WIDTH)} solid rgba(255,255,255,0.9)`,
    ...ownBorders(tcPr, context),
    `padding:${margin('marT', 45_720)} ${margin('marR', 91_440)} ${margin('marB', 45_720)} ${margin('marL', 91_440)}`,
    `vertical-align:${ANCHORS.get(attribute(tcPr, 'anchor') ?? '') ?? 'top'}`,
  );
  const run = isHeader ? { b: true, color: 'rgb(255,255,255)' } : undefined;
  const text = paragraphsHtml(child(cell, 'txBody'), { lists: [deck.defaultTextStyle], run }, context);
  const picture = pptxPictureHtml(child(tcPr, 'blipFill'), context);
  // The picture carries the look, and the text stays on top as a ghost.
  const content = picture ? `${picture}<div class="pptx-ghost">${text}</div>` : text;
  return `<td${isHeader ? ' class="h"' : ''}${spansOf(cell)} style="${style}">${content}</td>`;
}

export const columnWidths = (tbl: Element): number[] =>
  children(child(tbl, 'tblGrid'), 'gridCol').map((column) => numberOf(column, 'w') ?? 0);

export function pptxTableHtml(tbl: Element, context: Context): string {
  const widths = columnWidths(tbl);
  // Falling back to 1 avoids a division by zero when the grid states no widths. Widths of 1 and 2
  // become 33.333% and 66.667%.
  const whole = widths.reduce((sum, width) => sum + width, 0) || 1;
  const columns = widths.map((width) => `<col style="width:${((100 * width) / whole).toFixed(3)}%">`);
  const tblPr = child(tbl, 'tblPr');
  const rows = children(tbl, 'tr').map((row, index) => {
    const isHeader = index === 0 && flagOf(tblPr, 'firstRow') === true;
    // Rows are counted with the header included, so below a header the bands begin with the
    // stronger 0.18. Without banding there is no row colour.
    const share = isHeader ? 1 : flagOf(tblPr, 'bandRow') && (index % 2 === 1 ? 0.18 : 0.08);
    const color = share ? schemeColor('accent1', context.theme, share) : undefined;
    // A covered cell must give no td, since the spanning cell already takes its place.
    const cells = children(row, 'tc').map((cell) => (isCovered(cell) ? '' : cellHtml(cell, isHeader, color, context)));
    return `<tr style="height:${context.emu(numberOf(row, 'h') ?? 0)}">${cells.join('')}</tr>`;
  });
  return `<table class="pptx-tbl"><colgroup>${columns.join('')}</colgroup>${rows.join('')}</table>`;
}
