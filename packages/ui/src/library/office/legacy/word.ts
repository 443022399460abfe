/** The text of Word 97-2003 files. Names and offsets are those of the published format, [MS-DOC]. */
import { tx } from '@lumivane/core/i18n';
import { damagedFile, narrowText, openCompoundFile, viewOf, wideText } from './compound-file.ts';
import { type ParagraphRun, wordTextToHtml } from './word-html.ts';

const FIB = {
  wIdent: 0,
  flags: 10,
  ccpText: 76,
  fcPlcfHdd: 242,
  lcbPlcfHdd: 246,
  fcPlcfBteChpx: 250,
  fcPlcfBtePapx: 258,
  fcClx: 418,
  lcbClx: 422,
};
const WORD_97 = 0xa5ec;
const ENCRYPTED = 0x0100;
const SECOND_TABLE = 0x0200;
const PAGE = 512;

interface Piece {
  cp0: number;
  cp1: number;
  fc: number;
  compressed: boolean;
}

/** The last of some sorted items that begins at or before a position. */
function lastFrom<Item>(items: Item[], position: number, startOf: (item: Item) => number): Item | undefined {
  let [low, high] = [0, items.length];
  while (low < high) {
    const middle = (low + high) >> 1;
    if (startOf(items[middle]!) <= position) low = middle + 1;
    else high = middle;
  }
  return items[low - 1];
}

const filePosition = ({ cp0, fc, compressed }: Piece, cp: number): number =>
  compressed ? (fc >>> 1) + (cp - cp0) : fc + 2 * (cp - cp0);

/** The texts that a file keeps one after the other, in their order; 32 bits each tell their lengths from `ccpText` on. */
const STORIES = ['main', 'footnotes', 'headers', 'macros', 'comments', 'endnotes', 'boxes', 'headerBoxes'] as const;

interface WordText {
  text: string;
  positionOf(cp: number): number;
  /** Where the other texts lie behind the main one; null for a file that is damaged there. */
  rest: { text: string; places: Map<(typeof STORIES)[number], [from: number, to: number]> } | null;
}

/** The main text, where each character lies in the stream (-1 outside of it), and the texts that belong to it. */
export function readWordText(main: Uint8Array, table: Uint8Array): WordText {
  const [fib, clx] = [viewOf(main), viewOf(table)];
  if (main.length < FIB.lcbClx + 4 || fib.getUint16(FIB.wIdent, true) !== WORD_97)
    throw new Error(tx('不是 Word 97–2003 文档'));
  const length = Math.min(fib.getInt32(FIB.ccpText, true), main.length);
  let at = fib.getUint32(FIB.fcClx, true);
  const end = Math.min(table.length, at + fib.getUint32(FIB.lcbClx, true));
  while (at + 3 <= end && table[at] === 1) at += 3 + Math.max(0, clx.getInt16(at + 1, true));
  if (table[at] !== 2 || at + 5 > end || at + 5 + clx.getUint32(at + 1, true) > table.length)
    throw new Error(tx('读不到文档的文字（片段表损坏）'));
  const count = Math.floor((clx.getUint32(at + 1, true) - 4) / 12);
  const positions = at + 5;
  const pieces: Piece[] = [];

  function pieceAt(index: number): Piece {
    const place = clx.getUint32(positions + 4 * (count + 1) + 8 * index + 2, true);
    pieces[index] = {
      cp0: clx.getUint32(positions + 4 * index, true),
      cp1: clx.getUint32(positions + 4 * index + 4, true),
      fc: place & 0x3fffffff,
      compressed: (place & 0x40000000) !== 0,
    };
    return pieces[index];
  }

  /** The text from the first piece on, at least up to an end. */
  function textUpTo(last: number): string {
    let text = '';
    for (let index = 0; index < count && text.length < last; index++) {
      const piece = pieceAt(index);
      const [from, to] = [filePosition(piece, piece.cp0), filePosition(piece, Math.min(piece.cp1, last))];
      if (to > main.length) throw damagedFile();
      text += (piece.compressed ? narrowText : wideText)(main.subarray(from, to));
    }
    return text.slice(0, last);
  }

  function readRest(): WordText['rest'] {
    const places: NonNullable<WordText['rest']>['places'] = new Map();
    let from = 0;
    STORIES.forEach((story, index) => {
      const to = from + Math.max(0, fib.getInt32(FIB.ccpText + 4 * index, true));
      places.set(story, [from, to]);
      from = to;
    });
    if (from <= length || from > main.length) return null;
    try {
      return { text: textUpTo(from), places };
    } catch {
      // The main text is there all the same.
      return null;
    }
  }

  const text = textUpTo(length);
  const rest = readRest();
  return {
    text,
    rest,
    positionOf(cp) {
      const piece = lastFrom(pieces, cp, ({ cp0 }) => cp0);
      return piece && cp < piece.cp1 ? filePosition(piece, cp) : -1;
    },
  };
}

const SPRM = {
  inTable: 0x2416,
  rowEnd: 0x2417,
  tableDepth: 0x6649,
  list: 0x460b,
  listLevel: 0x260a,
  tabs: 0xc615,
  tableDefinition: 0xd608,
  inDataStream: 0x6646,
  deleted: 0x0800,
  hidden: 0x083c,
};
const OPERAND_SIZES = [1, 1, 2, 4, 2, 2, undefined, 3];

function operandSize(view: DataView, opcode: number, at: number): number {
  if (opcode === SPRM.tableDefinition) return view.getUint16(at, true) + 1;
  return OPERAND_SIZES[opcode >> 13] ?? Math.max(opcode === SPRM.tabs ? 1 : 0, view.getUint8(at)) + 1;
}

function applyModifiers(run: ParagraphRun, modifiers: Uint8Array, data?: Uint8Array): void {
  const view = viewOf(modifiers);
  for (let next = 0; next + 2 < modifiers.length; ) {
    const opcode = view.getUint16(next, true);
    const at = next + 2;
    next = at + operandSize(view, opcode, at);
    if (next > modifiers.length) return;
    if (opcode === SPRM.inTable) run.inTable = modifiers[at] !== 0;
    else if (opcode === SPRM.rowEnd) run.rowEnd = modifiers[at] !== 0;
    else if (opcode === SPRM.tableDepth) run.inTable ||= view.getInt32(at, true) > 0;
    else if (opcode === SPRM.list) run.list = view.getInt16(at, true) > 0;
    else if (opcode === SPRM.listLevel) run.lvl = modifiers[at]!;
    else if (opcode === SPRM.tableDefinition)
      run.edges = Array.from({ length: modifiers[at + 2]! + 1 }, (_, edge) => view.getInt16(at + 3 + 2 * edge, true));
    else if (opcode === SPRM.inDataStream && data) {
      // The end of a wide table's row has more properties than a page holds.
      const start = view.getUint32(at, true) + 2;
      applyModifiers(run, data.subarray(start, start + viewOf(data).getUint16(start - 2, true)));
    }
  }
}

function readPage(page: Uint8Array, data?: Uint8Array): ParagraphRun[] {
  const view = viewOf(page);
  const count = page[PAGE - 1]!;
  return Array.from({ length: count }, (_, index) => {
    const [fc0, fc1] = [view.getUint32(4 * index, true), view.getUint32(4 * index + 4, true)];
    const run: ParagraphRun = { fc0, fc1, inTable: false, rowEnd: false, istd: 0, list: false, lvl: 0 };
    const block = 2 * view.getUint8(4 * (count + 1) + 13 * index);
    if (block === 0) return run;
    const [start, size] = page[block] ? [block + 1, 2 * page[block] - 1] : [block + 2, 2 * page[block + 1]!];
    run.istd = view.getUint16(start, true);
    applyModifiers(run, page.subarray(start + 2, start + size), data);
    return run;
  });
}

/** The pages of properties that a table lists; its place and size stand at `field` of the header. */
function pagesAt(main: Uint8Array, table: Uint8Array, field: number): Uint8Array[] {
  const start = viewOf(main).getUint32(field, true);
  const count = Math.floor((viewOf(main).getUint32(field + 4, true) - 4) / 8);
  const pages = new Set<number>();
  for (let index = 0; index < count; index++)
    pages.add(PAGE * (viewOf(table).getUint32(start + 4 * (count + 1 + index), true) & 0x3fffff));
  return [...pages].filter((page) => page + PAGE <= main.length).map((page) => main.subarray(page, page + PAGE));
}

/** The properties of the paragraphs, sorted by their place in the stream. `data` is the stream of that name. */
export const readWordParagraphs = (main: Uint8Array, table: Uint8Array, data?: Uint8Array): ParagraphRun[] =>
  pagesAt(main, table, FIB.fcPlcfBtePapx)
    .flatMap((page) => readPage(page, data))
    .sort((one, other) => one.fc0 - other.fc0);

/** Whether Word doesn't show some letters: they are hidden, or their deletion is recorded. */
function hides(modifiers: Uint8Array): boolean {
  const view = viewOf(modifiers);
  for (let at = 0; at + 2 < modifiers.length; ) {
    const opcode = view.getUint16(at, true);
    // 0x81 is the opposite of what the style says.
    if ((opcode === SPRM.hidden || opcode === SPRM.deleted) && [1, 0x81].includes(modifiers[at + 2]!)) return true;
    at += 2 + operandSize(view, opcode, at + 2);
  }
  return false;
}

/** Where the words lie in the stream that Word doesn't show, in their order. */
function readHidden(main: Uint8Array, table: Uint8Array): { fc0: number; fc1: number }[] {
  const found = pagesAt(main, table, FIB.fcPlcfBteChpx).flatMap((page) => {
    const view = viewOf(page);
    const count = page[PAGE - 1]!;
    return Array.from({ length: count }, (_, index) => {
      const block = 2 * page[4 * (count + 1) + index]!;
      const isHidden = block > 0 && hides(page.subarray(block + 1, block + 1 + page[block]!));
      return isHidden ? [{ fc0: view.getUint32(4 * index, true), fc1: view.getUint32(4 * index + 4, true) }] : [];
    }).flat();
  });
  return found.sort((one, other) => one.fc0 - other.fc0);
}

/** The headers and footers that a header text consists of; before them stand the lines that part footnotes off. */
function headerPlaces(main: Uint8Array, table: Uint8Array, start: number): [from: number, to: number][] {
  const [fib, plc] = [viewOf(main), viewOf(table)];
  const [at, size] = [fib.getUint32(FIB.fcPlcfHdd, true), fib.getUint32(FIB.lcbPlcfHdd, true)];
  if (at + size > table.length) return [];
  const edges = Array.from({ length: size >> 2 }, (_, index) => start + plc.getUint32(at + 4 * index, true));
  return edges.slice(6, -2).map((edge, index) => [edge, edges[index + 7]!]);
}

/** A .doc file as HTML: its text with headings, lists and tables, and behind it what belongs to it. Empty when it has no text. */
export function readLegacyWord(bytes: Uint8Array): string {
  const streams = openCompoundFile(bytes);
  const main = streams('WordDocument');
  if (!main || main.length < FIB.flags + 2) throw new Error(tx('不是 Word 文档'));
  const flags = viewOf(main).getUint16(FIB.flags, true);
  if (flags & ENCRYPTED) throw new Error(tx('这份 Word 文档有密码保护'));
  const table = streams(flags & SECOND_TABLE ? '1Table' : '0Table');
  if (!table) throw new Error(tx('读不到文档的文字'));
  const { text, positionOf, rest } = readWordText(main, table);
  let runs: ParagraphRun[] = [];
  let hidden: { fc0: number; fc1: number }[] = [];
  try {
    runs = readWordParagraphs(main, table, streams('Data'));
    hidden = readHidden(main, table);
  } catch {
    // The text is worth reading without its structure.
  }
  const partAt = <Part extends { fc0: number; fc1: number }>(parts: Part[], cp: number): Part | undefined => {
    const position = positionOf(cp);
    const part = lastFrom(parts, position, ({ fc0 }) => fc0);
    return part && position < part.fc1 ? part : undefined;
  };
  const toHtml = (words: string, start: number) =>
    wordTextToHtml(
      words,
      (cp) => partAt(runs, start + cp),
      hidden.length > 0 ? (cp) => partAt(hidden, start + cp) !== undefined : undefined,
    );
  const blocks = [toHtml(text, 0)];
  /** Each text once: every section of a document has headers of its own, which mostly say the same. */
  const add = (name: string, places: ([from: number, to: number] | undefined)[]) => {
    const texts = places.map((place) => (rest && place ? toHtml(rest.text.slice(...place), place[0]) : ''));
    const telling = new Set(texts.filter((html) => /\p{L}/u.test(html.replace(/<[^>]*>/g, ''))));
    if (telling.size > 0) blocks.push(`<div class="word-aside word-${name}">${[...telling].join('\n')}</div>`);
  };
  const placeOf = (story: (typeof STORIES)[number]) => rest?.places.get(story);
  const headers = placeOf('headers');
  add('notes', [placeOf('footnotes'), placeOf('endnotes')]);
  add('boxes', [placeOf('boxes')]);
  add('headers', [...(headers ? headerPlaces(main, table, headers[0]) : []), placeOf('headerBoxes')]);
  return blocks.filter(Boolean).join('\n');
}
