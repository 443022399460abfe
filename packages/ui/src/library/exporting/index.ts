export { type AnchoredCard, anchoredCards, wrapHighlight } from './annotations.ts';
export { type ExportJob, runExport } from './job.ts';
export { joinPdfs } from './join-pdfs.ts';
export { exportMapPdf } from './map-pdf.ts';
export { captureCss, pageToPdf } from './page-to-pdf.ts';
export { inlineBlobImages, resolveImages } from './pictures.ts';
export { exportSourcePdf, printableDocument, READER_RULES } from './source-pdf.ts';
export { withStage } from './stage.ts';
