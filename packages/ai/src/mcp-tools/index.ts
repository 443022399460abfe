export { mcpSummaryLines } from './summary-lines.ts';
