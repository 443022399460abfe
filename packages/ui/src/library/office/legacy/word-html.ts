// biome-ignore-all lint/suspicious/noControlCharactersInRegex: they are the format's marks
import { textToHtml as escaped } from '../escape.ts';

/** What the paragraphs that end between two places of the stream have in common. */
export interface ParagraphRun {
  fc0: number;
  fc1: number;
  inTable: boolean;
  /** Its cell mark ends a row, not a cell. */
  rowEnd: boolean;
  /** At a row's end: where its cells begin and the last one ends, in twentieths of a point. */
  edges?: number[];
  /** Index of the style; 1 to 9 are the headings. */
  istd: number;
  list: boolean;
  lvl: number;
}

const CELL_MARK = '\x07';
const INNERMOST_FIELD = /\x13[^\x13-\x15]*(?:\x14([^\x13\x15]*))?\x15/g;
const DEEPEST_FIELD = 20;
const DEEPEST_LIST = 9;
const CHAPTER = /^(?:第[一二三四五六七八九十百零〇\d]+[章节部分篇讲]|chapter\s+\d)/i;
const LONGEST_CHAPTER = 40;
const LONGEST_HEADING = 199;

/** Signs of the private use area around the words that Word doesn't show. */
const [HIDDEN, SHOWN] = ['\ue005', '\ue006'];

function markHidden(written: string, isHidden: (at: number) => boolean): string {
  let marked = '';
  let inside = false;
  for (let at = 0; at < written.length; at++) {
    if (isHidden(at) !== inside) {
      inside = !inside;
      marked += inside ? HIDDEN : SHOWN;
    }
    marked += written[at];
  }
  return inside ? marked + SHOWN : marked;
}

const textToHtml = (text: string): string =>
  escaped(text)
    .replace(new RegExp(`${HIDDEN}([^${SHOWN}]*)${SHOWN}`, 'g'), '<span class="doc-hidden-text">$1</span>')
    // Those of which the other lay in a field's code.
    .replace(new RegExp(`[${HIDDEN}${SHOWN}]`, 'g'), '');

/** Leaves of a field its result, and takes out the marks of what is stored elsewhere. */
function clean(written: string): string {
  let text = written;
  for (let depth = 0; depth < DEEPEST_FIELD && text.includes('\x13'); depth++)
    text = text.replace(INNERMOST_FIELD, '$1');
  return (
    text
      // A table of contents is one field over many paragraphs: here stand its code and the first of them.
      .replace(/\x13[^\x13\x14]*\x14/g, '')
      .replace(/[\x01\x02\x05\x08\x13-\x15\x1f]/g, '')
      .replaceAll('\x1e', '-')
      .replace(/[\x0b\x0c]/g, '\n')
  );
}

function headingLevel(text: string, istd = 0): number | undefined {
  if (text.length > LONGEST_HEADING) return undefined;
  if (istd >= 1 && istd <= 9) return Math.min(istd + 1, 6);
  return text.length <= LONGEST_CHAPTER && !text.includes('\n') && CHAPTER.test(text) ? 2 : undefined;
}

interface Row {
  cells: string[];
  edges?: number[];
}

/** Edges that lie closer together are one line of the table. */
const SAME_EDGE = 60;

/** A cell spans the columns that other rows have between its edges. */
function tableHtml(rows: Row[]): string {
  const edges = [...new Set(rows.flatMap((row) => row.edges ?? []))].sort((one, other) => one - other);
  const lines = edges.filter((edge, at) => at === 0 || edge - edges[at - 1]! > SAME_EDGE);
  const rowHtml = ({ cells, edges = [] }: Row) =>
    cells.map((html, at) => {
      const [left = 0, right = left] = edges.slice(at, at + 2);
      const span = lines.filter((line) => line > left && line <= right).length;
      return `<td${span > 1 ? ` colspan="${span}"` : ''}>${html}</td>`;
    });
  return `<table>${rows.map((row) => `<tr>${rowHtml(row).join('')}</tr>`).join('')}</table>`;
}

/**
 * The blocks of a Word text. `runAt` gives the properties of the paragraph that ends at a character; `isHidden` tells
 * of one whether Word doesn't show it.
 */
export function wordTextToHtml(
  text: string,
  runAt: (cp: number) => ParagraphRun | undefined,
  isHidden?: (cp: number) => boolean,
): string {
  const blocks: string[] = [];
  let rows: Row[] = [];
  let cells: string[] = [];
  let cellText = '';
  let depth = 0;

  const nestLists = (wanted: number) => {
    for (; depth < wanted; depth++) blocks.push('<ul>');
    for (; depth > wanted; depth--) blocks.push('</ul>');
  };
  const endCell = (last: string) => {
    cells.push(textToHtml((cellText + last).trim()));
    cellText = '';
  };
  const endRow = (edges?: number[]) => {
    if (cellText.trim()) endCell('');
    if (cells.length > 0) rows.push({ cells, edges });
    cells = [];
  };
  const endTable = () => {
    endRow();
    if (rows.length === 0) return;
    nestLists(0);
    blocks.push(tableHtml(rows));
    rows = [];
  };
  const paragraph = (words: string, run?: ParagraphRun) => {
    endTable();
    if (!words) return;
    // Numbered headings are list paragraphs as well.
    const isItem = run?.list === true && !(run.istd >= 1 && run.istd <= 9);
    nestLists(isItem ? Math.min(run.lvl + 1, DEEPEST_LIST) : 0);
    const level = headingLevel(words, run?.istd);
    const tag = isItem ? 'li' : level ? `h${level}` : 'p';
    blocks.push(`<${tag}>${textToHtml(words)}</${tag}>`);
  };

  for (const { 1: written = '', 2: mark, index } of text.matchAll(/([^\r\x07]*)([\r\x07]|$)/g)) {
    const run = runAt(index + written.length);
    const piece = clean(isHidden ? markHidden(written, (at) => isHidden(index + at)) : written);
    if (mark === CELL_MARK) {
      // Without properties, an empty cell can't be told from the end of its row.
      if (run ? run.rowEnd : !piece && !cellText && cells.length > 0) endRow(run?.edges);
      else endCell(piece);
    } else if (run?.inTable) cellText += `${piece}\n`;
    else paragraph(piece.trim(), run);
  }
  endTable();
  nestLists(0);
  return blocks.join('\n');
}
