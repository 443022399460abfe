export { SourceView } from './SourceView.tsx';
export { WithWebLink } from './WebLinkReader.tsx';
export { parseWebLink } from './web-link.ts';
