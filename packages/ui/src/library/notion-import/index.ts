import './notion-import.css';

export { type NotionImportResult, NotionImportSummary } from './NotionImportSummary.tsx';
