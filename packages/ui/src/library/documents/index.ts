export { type DocConverter, registerConverter } from './converters/registry.ts';
export { loadSourceDoc } from './document/load-source.ts';
export type { DocSection, SourceDoc, TocItem } from './document/source-doc.ts';
export { docFromHtml, linkInside } from './sections/from-html.ts';
export { type DocPart, docFromParts } from './sections/from-parts.ts';
export { makeDocSection, sanitizeSection } from './sections/sanitize-section.ts';
export { selectionToMarkdown } from './text/selection-markdown.ts';
