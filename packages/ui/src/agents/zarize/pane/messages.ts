export { ChatThread, transcriptMarkdown } from '../../thread/index.ts';
export { ChatEndPane } from './ChatEndPane.tsx';
export { PhoneCopy } from './PhoneCopy.tsx';
