export { connectQueryVectors } from './page-index.ts';
export { RelatedCards } from './RelatedCards.tsx';
export { startPdfService } from './service/start.ts';
export { searchNotesText } from './tool-answer.ts';
