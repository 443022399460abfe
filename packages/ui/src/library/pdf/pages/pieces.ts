import type { Annotations, Band, Fold } from '@lumivane/core/ink';
import { FOLD_LINE } from '../../reading/index.ts';

/** A translation shown inside a page. Positions are shares of the page's height, as everywhere in pieces. */
export interface TranslationInsert {
  id: string;
  /** Where it is shown. */
  at: number;
  h: number;
  /** Where the paragraph starts that it translates. */
  y0?: number;
}

export type PagePiece =
  | { kind: 'content'; y0: number; y1: number }
  | { kind: 'fold'; ids: string[]; y0: number; y1: number }
  | ({ kind: 'band'; bandKind: Band['kind'] } & Pick<Band, 'id' | 'h' | 'text' | 'ink' | 'bg' | 'paper' | 'gap' | 'fs'>)
  | { kind: 'tr'; id: string; h: number; hy0?: number; hy1?: number };

type FoldPiece = Extract<PagePiece, { kind: 'fold' }>;
type Insert = { at: number } & ({ fold: FoldPiece } | { band: Band } | { translation: TranslationInsert });

/** Folds that lie closer than this show as one line. */
const FOLD_JOIN = 0.002;
/** Positions closer than this are the same. */
const SLACK = 0.0001;

function mergeFolds(folds: Fold[]): FoldPiece[] {
  const merged: FoldPiece[] = [];
  for (const { id, y0, y1 } of folds.toSorted((one, other) => one.y0 - other.y0)) {
    const last = merged.at(-1);
    if (last && y0 <= last.y1 + FOLD_JOIN) {
      last.y1 = Math.max(last.y1, y1);
      last.ids.push(id);
    } else merged.push({ kind: 'fold', ids: [id], y0, y1 });
  }
  return merged;
}

/** How a page is cut for display: its pieces from top to bottom. Pages are counted from 1. */
export function pagePieces(
  page: number,
  { folds: allFolds, bands: allBands }: Pick<Annotations, 'folds' | 'bands'>,
  translations: TranslationInsert[] = [],
  mayReplace = false,
): PagePiece[] {
  const folds = mergeFolds(allFolds.filter((fold) => fold.page === page && fold.y0 < fold.y1));
  const bands = allBands.filter((band) => band.page === page);
  const shown = (at: number) => folds.find(({ y0, y1 }) => at > y0 && at < y1)?.y1 ?? at;
  const inserts: Insert[] = [
    ...folds.map((fold) => ({ at: fold.y0, fold })),
    ...bands.map((band) => ({ at: shown(band.at), band })),
    ...translations.map((translation) => ({ at: shown(translation.at), translation })),
  ].sort((one, other) => one.at - other.at);

  const pieces: PagePiece[] = [];
  let cursor = 0;
  const contentTo = (y1: number) => {
    if (y1 > cursor + SLACK) pieces.push({ kind: 'content', y0: cursor, y1 });
    cursor = Math.max(cursor, y1);
  };
  /** Whether the translated paragraph is whole page content, so that nothing is lost with it. */
  const replaces = (from: number | undefined, to: number): from is number =>
    mayReplace &&
    from !== undefined &&
    from >= cursor - SLACK &&
    from < to &&
    !folds.some(({ y0, y1 }) => y0 < to && y1 > from) &&
    !bands.some(({ at }) => at > from && at < to);

  for (const insert of inserts) {
    if ('translation' in insert) {
      const { id, h, y0 } = insert.translation;
      const replaced = replaces(y0, insert.at);
      contentTo(replaced ? y0 : insert.at);
      pieces.push({ kind: 'tr', id, h, ...(replaced && { hy0: y0, hy1: insert.at }) });
      cursor = Math.max(cursor, insert.at);
      continue;
    }
    contentTo(insert.at);
    if ('fold' in insert) {
      pieces.push(insert.fold);
      cursor = Math.max(cursor, insert.fold.y1);
    } else {
      const { id, h, kind, text, ink, bg, paper, gap, fs } = insert.band;
      pieces.push({ kind: 'band', id, h, text, ink, bandKind: kind ?? 'ink', bg, paper, gap, fs });
    }
  }
  if (cursor < 1 - SLACK) pieces.push({ kind: 'content', y0: cursor, y1: 1 });
  return pieces;
}

/** The height of a piece in pixels, on a page of this height. */
export function pieceHeight(piece: PagePiece, pageHeight: number): number {
  if (piece.kind === 'content') return (piece.y1 - piece.y0) * pageHeight;
  return piece.kind === 'fold' ? FOLD_LINE : piece.h * pageHeight;
}

export const piecesHeight = (pieces: PagePiece[], pageHeight: number): number =>
  pieces.reduce((sum, piece) => sum + pieceHeight(piece, pageHeight), 0);

/** The stretch of the page that a piece shows or stands for. */
function stretchOf(piece: PagePiece): [y0: number, y1: number] | null {
  if (piece.kind === 'content') return [piece.y0, piece.y1];
  return piece.kind === 'tr' && piece.hy0 !== undefined && piece.hy1 !== undefined ? [piece.hy0, piece.hy1] : null;
}

/** A place on a page, and the pixels beyond it inside an inserted piece. */
export interface PagePlace {
  y: number;
  rest: number;
}

/** The place on the page that lies `offset` pixels below the top of its pieces. */
export function pieceAt(pieces: PagePiece[], pageHeight: number, offset: number): PagePlace {
  let top = 0;
  let passed = 0;
  /** Inserts that follow one another count as one. */
  let passedAt = 0;
  for (const piece of pieces) {
    const height = pieceHeight(piece, pageHeight);
    const stretch = stretchOf(piece);
    if (offset < top + height) {
      if (!stretch) return { y: passed, rest: offset - passedAt };
      const [y0, y1] = stretch;
      return { y: y0 + ((y1 - y0) * (offset - top)) / (height || 1), rest: 0 };
    }
    top += height;
    if (stretch) [passed, passedAt] = [stretch[1], top];
  }
  return { y: passed, rest: Math.max(0, offset - passedAt) };
}

/** Where a place of the page lies, in pixels below the top of its pieces; a folded place lies at its line. */
export function offsetOf(pieces: PagePiece[], pageHeight: number, { y, rest }: PagePlace): number {
  let top = 0;
  let passed = 0;
  for (const piece of pieces) {
    const height = pieceHeight(piece, pageHeight);
    const stretch = stretchOf(piece) ?? (piece.kind === 'fold' && rest === 0 ? [piece.y0, piece.y1] : null);
    if (stretch) {
      const [y0, y1] = stretch;
      if (y < y0 || (rest > 0 && y < y1)) break;
      if (y < y1) return piece.kind === 'fold' ? top : top + (height * (y - y0)) / (y1 - y0);
      passed = top + height;
    }
    top += height;
  }
  return passed + rest;
}
