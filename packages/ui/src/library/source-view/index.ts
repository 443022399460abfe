export { SourceView } from './SourceView.tsx';
export { WithWebLink } from './WebLinkReader.tsx';
