export { loadSourceDoc } from './converters/load-source.ts';
export { converterFor } from './converters/registry.ts';
export { requireText, textOfFile } from './converters/text-of-file.ts';
export { default as DocReader } from './reader/DocReader.tsx';
export { findAnchor } from './reader/highlights.ts';
export { divideTables } from './reader/tables.ts';
export { registerConverter } from './register-converter.ts';
export { colourCodeBlocks } from './sections/code-blocks.ts';
export { contentsOf, nestContents } from './sections/contents.ts';
export { cleanedText, docFromHtml, docFromHtmlParts, linkInside } from './sections/from-html.ts';
export { type DocPart, docFromParts, hiddenMark } from './sections/from-parts.ts';
export { idPrefix, makeDocSection, sanitizeSection } from './sections/sanitize-section.ts';
export type { DocSection, SourceDoc, TocItem } from './sections/source-doc.ts';
export { holdWebPictures } from './sections/web-pictures.ts';
export { isBlock } from './text/blocks.ts';
export { plainTextOf } from './text/plain-text.ts';
export { SectionText } from './text/section-text.ts';
export { selectionToMarkdown } from './text/selection-markdown.ts';
export { typography } from './typography/typography.ts';

/** Brings the look of documents into the page, for showing one without its reader. */
export const loadDocumentStyles = (): Promise<unknown> => import('./documents.css');
