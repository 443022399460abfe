/*
 * Checks that a page is cut into the expected pieces, and that pixel offsets into those pieces
 * turn into places on the page and back again without loss.
 */
import type { Band, Fold } from '@lumivane/core/ink';
import { expect, it } from 'vitest';
import { FOLD_LINE } from '../../reading/index.ts';
import { offsetOf, type PagePiece, pagePieces, pieceAt, piecesHeight, type TranslationInsert } from './pieces.ts';

const fold = (id: string, y0: number, y1: number): Fold => ({ id, page: 1, y0, y1 });
const band = (id: string, at: number, h = 0.1): Band => ({ id, page: 1, at, h, kind: 'ink' });
/**
 * Heights are left out, so a wrong `h` would not show here; a translation names a stretch only
 * when it replaces its paragraph.
 */
const brief = (pieces: PagePiece[]) =>
  pieces.map((piece) => {
    if (piece.kind === 'content') return `${piece.y0}-${piece.y1}`;
    if (piece.kind === 'fold') return `fold ${piece.ids.join('+')}`;
    return piece.kind === 'tr' && piece.hy0 !== undefined ? `${piece.id} for ${piece.hy0}-${piece.hy1}` : piece.id;
  });

// Folds join up to 0.002 apart: 0.301 is within 0.3 + 0.002, 0.303 is not. The joined pair is
// given in reverse, so `a+b` also proves the sorting.
it.each<[string, Fold[], Band[], TranslationInsert[], string[]]>([
  ['an untouched page is one piece', [], [], [], ['0-1']],
  [
    'folds that touch are one line',
    [fold('b', 0.301, 0.4), fold('a', 0.2, 0.3)],
    [],
    [],
    ['0-0.2', 'fold a+b', '0.4-1'],
  ],
  [
    'folds apart keep what lies between them',
    [fold('a', 0.2, 0.3), fold('b', 0.303, 0.4)],
    [],
    [],
    ['0-0.2', 'fold a', '0.3-0.303', 'fold b', '0.4-1'],
  ],
  ['a band in a fold follows its line', [fold('a', 0.2, 0.4)], [band('x', 0.3)], [], ['0-0.2', 'fold a', 'x', '0.4-1']],
  [
    'a translation takes the place of its paragraph',
    [],
    [],
    [{ id: 't', at: 0.5, h: 0.1, y0: 0.3 }],
    ['0-0.3', 't for 0.3-0.5', '0.5-1'],
  ],
  [
    'but not of a paragraph with a band in it',
    [],
    [band('x', 0.4)],
    [{ id: 't', at: 0.5, h: 0.1, y0: 0.3 }],
    ['0-0.4', 'x', '0.4-0.5', 't', '0.5-1'],
  ],
  ['nothing is left below a fold to the end', [fold('a', 0.5, 1)], [], [], ['0-0.5', 'fold a']],
])('cuts a page: %s', (_, folds, bands, translations, expected) => {
  expect(brief(pagePieces(1, { folds, bands }, translations, true))).toEqual(expected);
});

it('finds its way between pixels and places, through everything that was inserted', () => {
  // At height 1000 the pieces take 200, the fold line, 200, 100 and 100 for the bands, 200, 300
  // for the translation, and 100 pixels.
  const pieces = pagePieces(
    1,
    { folds: [fold('a', 0.2, 0.4)], bands: [band('x', 0.6), band('y', 0.6)] },
    [{ id: 't', at: 0.9, h: 0.3, y0: 0.8 }],
    true,
  );
  const height = 1000;
  expect(pieceAt(pieces, height, 200 + FOLD_LINE + 100)).toEqual({ y: 0.5, rest: 0 });
  // The content above the bands ends after 200 of the 230 pixels, so 30 reach into `x`.
  expect(pieceAt(pieces, height, 200 + FOLD_LINE + 230)).toEqual({ y: 0.6, rest: expect.closeTo(30) });
  const total = piecesHeight(pieces, height);
  expect(pieceAt(pieces, height, total + 7)).toEqual({ y: 1, rest: 7 });
  // Offsets inside `y` count their rest from the top of `x`, since both bands hang on 0.6.
  for (let offset = 0; offset <= total + 20; offset += 3.7)
    expect(offsetOf(pieces, height, pieceAt(pieces, height, offset))).toBeCloseTo(offset, 6);
  // A folded place has no height of its own, so it lands on the top of its line.
  expect(offsetOf(pieces, height, { y: 0.3, rest: 0 })).toBe(200);
});
