/*
 * Draws markdown on PDF pages, one for a chapter, and records where the marked words land. The
 * marks are taken off and the fonts chosen first; then a chapter's blocks are written from the top
 * down. A block's runs are measured into lines of placed parts, the parts are drawn, and the same
 * lines and baselines give the rectangles of the quotes found in it. The height `y` is shared by
 * the functions that write a page, so blocks have to be written in order. Tables, overfull pages
 * and marks found in no block end in an error.
 */
import * as lib from '@cantoo/pdf-lib';
import type { PageRect } from '@lumivane/core/formats';
import { drawing, sizeOf } from '../drawings.ts';
import { type Quotes, type Source, takeMarks } from '../quotes.ts';
import { type Block, blocksOf, chaptersOf, type Run, wordsOf } from './blocks.ts';
import { type Piece, piecesFor } from './pdf-fonts.ts';

/** In points. */
const WIDTH = 460;
const HEIGHT = 600;
const MARGIN = 52;
const INSIDE = WIDTH - 2 * MARGIN;

const INK = [0.15, 0.21, 0.29] as const;

/**
 * Where a line may end: behind blanks, unless they are no-break ones, and hyphens, and between Chinese and Japanese
 * signs, but not before their punctuation or small kana. Korean has blanks between its words.
 */
const UNITS =
  /[（《「『“‘]*[\u3000-\u9fff\uff00-\uffef—…][。，、；：？！）》」』”’…—ー々・ぁぃぅぇぉっゃゅょァィゥェォッャュョ]*|(?:[^\s\u3000-\u9fff\uff00-\uffef—…（《「『“‘]|\u00a0)+\s*|\s+|./gu;

interface Part extends Run {
  x: number;
  width: number;
  /** The place of its first sign in the paragraph. */
  at: number;
}

function breakLines(runs: readonly Run[], piecesOf: (text: string) => Piece[], size: number, room: number): Part[][] {
  const widthOf = (text: string) => size * piecesOf(text).reduce((sum, piece) => sum + piece.face.width(piece.text), 0);
  const lines: Part[][] = [[]];
  let [x, at] = [0, 0];
  for (const run of runs)
    for (const text of run.text.match(UNITS) ?? []) {
      const width = widthOf(text);
      // Blanks at a unit's end may hang over the edge: with 356 points of room and `x` at 340, a
      // unit of 20 whose letters take 16 still fits. `x > 0` keeps a unit wider than the line from
      // leaving an empty line before it.
      if (x > 0 && x + widthOf(text.trimEnd()) > room) {
        lines.push([]);
        x = 0;
      }
      lines.at(-1)!.push({ ...run, text, x, width, at });
      x += width;
      // Counts UTF-16 units over all the runs, as `indexOf` does on their joined words, so the two
      // kinds of position can be compared.
      at += text.length;
    }
  return lines;
}

/** The rectangles of some of a paragraph's signs, a line each, in shares of the page. */
function rectsOf(
  lines: readonly (readonly Part[])[],
  start: number,
  end: number,
  tops: readonly number[],
  size: number,
  left: number,
) {
  return lines.flatMap((line, row): PageRect[] => {
    // A mark may begin or end within a unit only at punctuation, whose width is then a share of the unit's.
    const edges = line.flatMap(({ at, text, x, width }) => {
      // Cuts the mark to this unit without its trailing blanks. For `word,` at place 10, with `x`
      // 50 and width 30, a mark from 10 to 14 gives the edges 50 and 74.
      const [from, to] = [Math.max(start, at), Math.min(end, at + text.trimEnd().length)];
      if (from >= to) return [];
      return [x + (width * (from - at)) / text.length, x + (width * (to - at)) / text.length];
    });
    if (edges.length === 0) return [];
    const [from, to] = [Math.min(...edges), Math.max(...edges)];
    const round = (value: number) => Math.round(value * 1e4) / 1e4;
    // `tops` holds baselines counted from the bottom of the page, while the rectangles count from
    // its top. A baseline at 500 with size 13 gives 87.65 points, or 0.1461 of the height.
    const top = HEIGHT - tops[row]! - 0.95 * size;
    return [
      [round((left + from) / WIDTH), round(top / HEIGHT), round((to - from) / WIDTH), round((1.25 * size) / HEIGHT)],
    ];
  });
}

/** A PDF with a page for each main heading. */
export async function pdf(markdown: string, { title, lang }: { title: string; lang: string }): Promise<Source> {
  const { text, marked } = takeMarks(markdown);
  const document = await lib.PDFDocument.create();
  const piecesOf = await piecesFor(document, lang);
  document.setTitle(title);
  document.setLanguage(lang);
  // Fixed dates stand in for the current time, so they don't differ from run to run.
  for (const set of ['setCreationDate', 'setModificationDate'] as const)
    document[set](new Date('2026-01-01T00:00:00Z'));
  const quotes: Quotes = new Map();

  for (const [at, chapter] of chaptersOf(text).entries()) {
    const page = document.addPage([WIDTH, HEIGHT]);
    // Font names belong to the resources of one page, so the map starts anew with each page and
    // keeps a font from being added twice to it.
    const keys = new Map<lib.PDFRef, lib.PDFName>();
    let y = HEIGHT - MARGIN;

    // Draws at the `y` of the moment, so the caller moves `y` to the baseline first.
    const write = (part: Part, left: number, size: number) => {
      let x = left + part.x;
      for (const { text: piece, face } of piecesOf(part.text)) {
        const key = keys.get(face.ref) ?? page.node.newFontDictionary('F', face.ref);
        keys.set(face.ref, key);
        // Bold is the same font with an outline of a fortieth of its size, 0.575 points at size
        // 23, so the measured widths still hold.
        page.pushOperators(
          lib.pushGraphicsState(),
          lib.setFillingRgbColor(...INK),
          lib.setStrokingRgbColor(...INK),
          lib.setLineWidth(size / 40),
          lib.beginText(),
          lib.setTextRenderingMode(part.bold ? lib.TextRenderingMode.FillAndOutline : lib.TextRenderingMode.Fill),
          lib.setFontAndSize(key, size),
          lib.moveText(x, y),
          lib.showText(face.encode(piece)),
          lib.endText(),
          lib.popGraphicsState(),
        );
        x += size * face.width(piece);
      }
    };

    const writeBlock = (block: Block) => {
      if (block.kind === 'drawing') {
        const svg = drawing(block.name);
        const [width, height] = sizeOf(svg);
        // Keeps the drawing's proportions: 800 by 400 comes out as 356 by 178 points.
        const shown = (INSIDE * height) / width;
        page.drawSvg(svg, { x: MARGIN, y, width: INSIDE, height: shown });
        y -= shown + 14;
        return;
      }
      if (block.kind === 'table') throw new Error('A PDF takes no tables here');
      const isHeading = block.kind === 'heading';
      const size = isHeading ? (block.depth === 1 ? 23 : 15) : 13;
      const indent = block.kind === 'item' || block.kind === 'quote' ? 16 : 0;
      const runs = isHeading ? block.runs.map((run) => ({ ...run, bold: true as const })) : block.runs;
      const lines = breakLines(runs, piecesOf, size, INSIDE - indent);
      const left = MARGIN + indent;
      if (isHeading && block.depth > 1) y -= 6;
      const tops = lines.map((line, row) => {
        // The first baseline lies one size below the block's top, later ones 1.6 sizes apart,
        // which is 20.8 points at size 13.
        y -= row === 0 ? size : size * 1.6;
        // The number or dot goes into the indent, 14 points left of the words, so it takes no room
        // from the line. Numbers start at 1, so a falsy one means an unordered list.
        if (row === 0 && block.kind === 'item')
          write({ text: block.number ? `${block.number}.` : '·', x: -14, width: 0, at: 0 }, left, size);
        for (const part of line) write(part, left, size);
        return y;
      });
      y -= isHeading ? 16 : 13;
      // `y` already includes the gap below the block and may go down to 26 points, half the
      // margin.
      if (y < MARGIN / 2) throw new Error(`Page ${at + 1} of “${title}” is too full`);
      // A mark has to lie within one block, and the first block with its words gets it; later
      // matches are passed over.
      for (const [name, words] of marked) {
        const start = wordsOf(runs).indexOf(words);
        if (start < 0 || quotes.has(name)) continue;
        const rects = rectsOf(lines, start, start + words.length, tops, size, left);
        quotes.set(name, { text: words, anchor: { type: 'pdf', page: at + 1, rects, quote: words } });
      }
    };
    blocksOf(chapter).forEach(writeBlock);
  }
  for (const name of marked.keys()) if (!quotes.has(name)) throw new Error(`The PDF lacks the words of ${name}`);
  return { bytes: await document.save(), quotes };
}
