import type { PdfDocument, PdfPage } from './open.ts';
import type { TextRun } from './page-text.ts';
import { textWidth } from './text-width.ts';

/** The font's name of what is filled into forms; no font of the document has such a name. */
export const FIELD_FONT = 'form field';
export const FIELD_STYLE = { fontFamily: 'sans-serif', ascent: 0.8, descent: -0.2, vertical: false };

/** What the renderer tells of a field, as far as it matters here. */
interface Field {
  subtype: string;
  fieldType?: string;
  fieldValue?: string | string[] | null;
  rect: [left: number, bottom: number, right: number, top: number];
  hidden?: boolean;
  password?: boolean;
  multiLine?: boolean;
  /** Each letter stands in a box of its own. */
  comb?: boolean;
  textContent?: string[];
  /** Where its text begins, seen from the corner at the lower left. */
  textPosition?: [x: number, y: number];
  defaultAppearanceData?: { fontSize?: number };
}

const LEADING = 1.16;
const PADDING = 2;
const USUAL_SIZE = 12;

/** Lines that are no wider than the field. */
function brokenLines(text: string, width: number): string[] {
  const lines: string[] = [];
  for (const paragraph of text.split(/\r\n?|\n/)) {
    let line = '';
    for (const word of paragraph.split(/(?<=\s)/)) {
      if (line && textWidth(FIELD_STYLE.fontFamily, (line + word).trimEnd()) > width) {
        lines.push(line);
        line = '';
      }
      line += word;
    }
    lines.push(line);
  }
  return lines;
}

function runsOf(field: Field): TextRun[] {
  const { rect, fieldValue, multiLine, comb, textContent, textPosition, defaultAppearanceData } = field;
  const value = Array.isArray(fieldValue) ? fieldValue.join('\n') : fieldValue;
  const text = (comb ? value : (textContent?.join('\n') ?? value)) ?? '';
  if (!text.trim()) return [];
  const [left, bottom, right, top] = rect;
  const height = top - bottom;
  const size = defaultAppearanceData?.fontSize || (multiLine ? USUAL_SIZE : Math.min(USUAL_SIZE, 0.7 * height));
  const [x, y] = textPosition ?? [PADDING, multiLine ? height - size - PADDING : (height - 0.6 * size) / 2];
  const room = right - left - x;
  const lines = multiLine ? brokenLines(text, room / size) : [text];
  return lines.map((str, line): TextRun => {
    const width = comb ? room : Math.min(room, size * textWidth(FIELD_STYLE.fontFamily, str) || room);
    // What has no room in the field is not drawn below it either.
    const transform = [size, 0, 0, size, left + x, bottom + Math.max(PADDING, y - line * size * LEADING)];
    return { str, dir: 'ltr', transform, width, height: size, fontName: FIELD_FONT, hasEOL: true };
  });
}

/** What is filled into a page's form fields, which is drawn and yet no part of the page's own text. */
export async function fieldRuns(opened: PdfDocument, page: PdfPage): Promise<TextRun[]> {
  if (!(await opened.getFieldObjects())) return [];
  const fields: Field[] = await page.getAnnotations();
  const runs = fields
    .filter(({ subtype, fieldType = '', hidden, password }) => {
      return subtype === 'Widget' && /^(?:Tx|Ch)$/.test(fieldType) && !hidden && !password;
    })
    .flatMap(runsOf);
  // They begin on a line of their own.
  return runs.length > 0 ? [{ ...runs[0]!, str: '', width: 0, hasEOL: true }, ...runs] : [];
}
