import { type CellObject, read, type WorkBook } from '@e965/xlsx';
import { tx } from '@lumivane/core/i18n';
import { decodeText } from '@lumivane/core/text';
import { checkPackage, isCompoundFile, isZip, openPackage } from '../../office-files/index.ts';
import { markHiddenIn } from './open-document.ts';
import { type Sheet, sheetToTables } from './table.ts';

export interface SheetsRequest {
  bytes: Uint8Array;
  name: string;
}

/** Some hundred thousand rows. */
const MOST_XML = 200 * 2 ** 20;
/** As many as a page can hold. */
const MOST_CELLS = 1_000_000;
const OPTIONS = { dense: true, cellDates: true, cellHTML: false, cellFormula: false, dateNF: 'yyyy-mm-dd' };

const locked = () => new Error(tx('文件有密码保护，请先去掉密码再导入'));
const wrongFormat = () => new Error(tx('文件的内容和扩展名不符，可能是别的格式'));

/** Values stay as they are written: 007 is no number, and 1-2 no date. */
function readSeparated(text: string, name: string): WorkBook {
  const [firstLine = ''] = text
    .slice(0, 4096)
    .replace(/"[^"]*"/g, '')
    .split('\n');
  const count = (sign: string) => firstLine.split(sign).length;
  const [separator] = /\.tsv$/i.test(name) ? ['\t'] : [',', '\t', ';'].sort((one, other) => count(other) - count(one));
  // With this line the reader guesses at no other format, whatever the first cell holds.
  const declared = /^sep=.\r?\n/.test(text) ? text : `sep=${separator}\n${text}`;
  const [sheet] = Object.values(read(declared, { ...OPTIONS, type: 'string', raw: true }).Sheets);
  const title = name.replace(/\.[^.]*$/, '');
  return { SheetNames: [title], Sheets: { [title]: sheet! } };
}

const SHEET = /^xl\/worksheets\/[^/]+\.xml$/i;
const [SPACE, LESS, EQUALS, GREATER, LETTER_F, LETTER_H] = [0x20, 0x3c, 0x3d, 0x3e, 0x66, 0x68];

/** Whether a sheet has formulas without results, as scripts write them; with `anyFormula`, whether it has any. */
function hasUncalculated(xml: Uint8Array, anyFormula: boolean): boolean {
  for (let at = xml.indexOf(LETTER_F); at >= 0; at = xml.indexOf(LETTER_F, at + 1)) {
    // Usually </f><v> and the result. What is written otherwise is looked at by the reader.
    const isEnd = xml[at + 1] === GREATER && xml[at - 1] !== LESS;
    if (isEnd && (anyFormula || xml[at + 4] !== GREATER || xml[at + 5] === LESS)) return true;
  }
  return false;
}

/** Whether a sheet has hidden rows or columns, of which the reader tells only together with every cell's style. */
function hasHidden(xml: Uint8Array): boolean {
  for (let at = xml.indexOf(LETTER_H); at >= 0; at = xml.indexOf(LETTER_H, at + 1))
    if (xml[at - 1] === SPACE && xml[at + 'hidden'.length] === EQUALS) return true;
  return false;
}

/** Some scripts write 0 for every result, and ask the next program to calculate them. */
function dropZeros({ Sheets }: WorkBook): void {
  // As a date it is the day before the first.
  const isZero = ({ v }: CellObject) => v === 0 || (v instanceof Date && v.getUTCFullYear() < 1900);
  for (const { '!data': rows = [] } of Object.values(Sheets))
    for (const cell of rows.flatMap((cells) => cells ?? [])) if (cell?.f && isZero(cell)) cell.t = 'z';
}

const SIGNS: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" };

/** The reader leaves the names of an OpenDocument's sheets as XML writes them. */
function withPlainNames({ SheetNames, Sheets, ...rest }: WorkBook): WorkBook {
  const plain = (name: string) => name.replace(/&(\w+);/g, (entity, sign) => SIGNS[sign] ?? entity);
  return {
    ...rest,
    SheetNames: SheetNames.map(plain),
    Sheets: Object.fromEntries(SheetNames.map((name) => [plain(name), Sheets[name]!])),
  };
}

function readBinary(bytes: Uint8Array): WorkBook {
  const archive = isZip(bytes) ? openPackage(bytes) : undefined;
  let [isUncalculated, withFormulas] = [false, {}];
  // The binary formats are quick to read either way.
  let cellStyles = !archive || archive.names.some((entry) => /\/workbook\.bin$/i.test(entry));
  if (archive) {
    if (!archive.names.some((entry) => /^xl\/|^content\.xml$/i.test(entry))) throw wrongFormat();
    if (archive.text('META-INF/manifest.xml')?.includes(':encryption-data')) throw locked();
    isUncalculated = /\sfullCalcOnLoad="(?:1|true)"/.test(archive.text('xl/workbook.xml') ?? '');
    const readEntry = (name: string) => {
      const entry = archive.read(name);
      // The reader takes a formula without a result for an empty cell, and those it leaves out.
      if (entry && SHEET.test(name) && hasUncalculated(entry, isUncalculated))
        withFormulas = { cellFormula: true, sheetStubs: true };
      cellStyles ||= entry !== undefined && SHEET.test(name) && hasHidden(entry);
      return entry;
    };
    checkPackage({ ...archive, read: readEntry }, MOST_XML);
  }
  try {
    const book = read(bytes, { ...OPTIONS, ...withFormulas, cellStyles, type: 'array' });
    if (isUncalculated) dropZeros(book);
    const openDocument = archive?.text('content.xml');
    if (!openDocument) return book;
    markHiddenIn(book, openDocument);
    return withPlainNames(book);
  } catch (error) {
    const { message } = error as Error;
    if (/password|encrypt/i.test(message)) throw locked();
    if (/cannot find workbook/i.test(message)) throw wrongFormat();
    throw new Error(tx('文件不完整或已损坏，请重新获取一份'));
  }
}

function readWorkbook(bytes: Uint8Array, name: string): WorkBook {
  if (bytes.length === 0) throw new Error(tx('文件是空的'));
  if (isZip(bytes) || isCompoundFile(bytes)) return readBinary(bytes);
  const text = decodeText(bytes);
  // What web sites export as .xls is often a page or a plain table.
  if (!/\.(?:csv|tsv|xls)$/i.test(name) || text.includes('\0') || text.startsWith('%PDF')) throw wrongFormat();
  const isMarkup = /\.xls$/i.test(name) && /^\s*</.test(text);
  return isMarkup ? read(text, { ...OPTIONS, cellStyles: true, type: 'string', raw: true }) : readSeparated(text, name);
}

/** The sheets of a workbook or of a table in text, in their order. */
export function readSheets({ bytes, name }: SheetsRequest): Sheet[] {
  const { SheetNames, Sheets, Workbook } = readWorkbook(bytes, name);
  let remainingCells = MOST_CELLS;
  return SheetNames.map((title, index) => {
    const { cells, ...tables } = sheetToTables(Sheets[title] ?? {}, remainingCells);
    remainingCells -= cells;
    return { title, ...tables, ...(Workbook?.Sheets?.[index]?.Hidden && { hidden: true }) };
  });
}
