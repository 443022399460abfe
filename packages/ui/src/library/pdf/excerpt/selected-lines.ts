import type { TextRun } from '../document/page-text.ts';
import { type LaidText, laidTexts } from '../pages/text-layer.ts';

export interface SelectedPiece {
  text: string;
  /** Where it begins, and how wide its characters are, in document units. */
  x: number;
  advance: number;
  /** It is set small, below or above the line's other text. */
  script?: 'sub' | 'sup';
  run: TextRun;
  range: Range;
}

export interface SelectedLine {
  pieces: SelectedPiece[];
  /** The selection begins after the line's first character. */
  isCut: boolean;
  /** All of it, also what is not selected, stands in a fixed-width font, on a page that has others too. */
  isCode: boolean;
}

const sizeOf = ({ transform }: TextRun): number => Math.hypot(transform[2], transform[3]);
const SMALL = 0.85;
const LOWEST = -0.08;
const HIGHEST = 0.15;

/** Where a run stands beside those that make up its line. */
function scriptOf(run: TextRun, line: readonly TextRun[]): SelectedPiece['script'] {
  const largest = Math.max(...line.map(sizeOf));
  const [main] = line
    .filter((other) => sizeOf(other) > SMALL * largest)
    .toSorted((one, other) => other.str.length - one.str.length);
  if (!main || sizeOf(run) > SMALL * largest) return undefined;
  const [, , c, d, x, y] = main.transform;
  const rise = ((run.transform[4] - x) * c + (run.transform[5] - y) * d) / largest ** 2;
  return rise < LOWEST ? 'sub' : rise > HIGHEST ? 'sup' : undefined;
}

/** What a selection takes of a piece of text. */
function pieceOf({ span, item, run }: LaidText, selected: Range): SelectedPiece | null {
  const node = span.firstChild;
  if (!(node instanceof Text) || span.style.display === 'none' || !selected.intersectsNode(node)) return null;
  const from = node === selected.startContainer ? selected.startOffset : 0;
  const to = node === selected.endContainer ? selected.endOffset : node.length;
  if (to <= from) return null;
  const range = document.createRange();
  range.setStart(node, from);
  range.setEnd(node, to);
  const advance = item.width / node.length;
  return { text: node.data.slice(from, to), x: item.transform[4] + from * advance, advance, run, range };
}

/** The lines of a page that a selection takes something of. */
export function selectedLines(page: Element, selected: Range): SelectedLine[] {
  const layer = page.querySelector('.pdf-text');
  if (!layer || !selected.intersectsNode(layer)) return [];
  const lines: LaidText[][] = [[]];
  for (const text of laidTexts(layer)) {
    lines.at(-1)!.push(text);
    if (text.item.hasEOL) lines.push([]);
  }
  const written = lines.map((line) => line.filter(({ item }) => item.str.trim()));
  const isFixed = (texts: LaidText[]) =>
    texts.some(({ isFixedWidth }) => isFixedWidth) && !texts.some(({ isFixedWidth }) => isFixedWidth === false);
  const isTyped = written.every((texts) => texts.length === 0 || isFixed(texts));
  return lines.flatMap((line, at) => {
    const [first] = written[at]!;
    const runs = written[at]!.map(({ run }) => run);
    const pieces = line
      .map((text) => pieceOf(text, selected))
      .filter((piece) => piece !== null)
      .map((piece) => ({ ...piece, script: scriptOf(piece.run, runs) }));
    if (!first || !pieces.some(({ text }) => text.trim())) return [];
    const isCut = selected.comparePoint(first.span.firstChild!, 0) < 0;
    return [{ pieces, isCut, isCode: !isTyped && isFixed(written[at]!) }];
  });
}
