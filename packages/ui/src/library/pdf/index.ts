export { closePdf, openPdf, type PdfDocument } from './document/open.ts';
export { type PageText, pageText, shownText, textInRect, wordsOf } from './document/page-text.ts';
export { pageJpegBlob, renderPageRegion, stitchCrops } from './document/pictures.ts';
export { rangesAt, sourceBytes } from './document/source-bytes.ts';
export { type CardHighlight, highlightsOf } from './pages/highlights.ts';
export { type PagePiece, pagePieces, pieceHeight } from './pages/pieces.ts';
export { currentAnchor } from './quotes/current-place.ts';
export { findQuoteInPdf } from './quotes/in-pdf.ts';
export { useRecognition } from './recognition.ts';
