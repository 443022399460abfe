/*
 * Picks the component for a piece of a page that is not page content: a fold line, a translation
 * or a blank band. Bands and translations are looked up by the piece's id in the reader's state,
 * so a change to one shows here without the page being cut anew.
 */
import './inserts.css';
import type { PdfDocument } from '../document/open.ts';
import type { PagePiece } from '../pages/pieces.ts';
import { useReader, useReaderState } from '../state/reader.ts';
import { TranslationBand } from '../translation/TranslationBand.tsx';
import { BlankBand } from './BlankBand.tsx';
import { FoldLine } from './FoldLine.tsx';
import { unfold } from './placing.ts';

interface InsertProps {
  opened: PdfDocument;
  page: number;
  piece: Exclude<PagePiece, { kind: 'content' }>;
  /** Of the piece and of the whole page, in pixels. */
  height: number;
  pageSize: { width: number; height: number };
}

/** What stands between two slices of a page. */
export function Insert({ opened, page, piece, height, pageSize }: InsertProps) {
  const reader = useReader();
  // A fold carries several ids, so it looks up nothing; the hooks below must still run on every
  // render.
  const id = piece.kind === 'fold' ? null : piece.id;
  const band = useReaderState((state) => state.annotations?.bands.find((each) => each.id === id));
  const translated = useReaderState((state) => state.translations.find((each) => each.id === id));
  const sizes = { height, pageWidth: pageSize.width, pageHeight: pageSize.height };
  if (piece.kind === 'fold') {
    const { y0, y1, ids } = piece;
    return <FoldLine opened={opened} page={page} y0={y0} y1={y1} {...sizes} onClick={() => unfold(reader, ids)} />;
  }
  if (translated) return <TranslationBand band={translated} {...sizes} />;
  // An id found in neither list draws nothing.
  return band && <BlankBand band={band} {...sizes} />;
}
