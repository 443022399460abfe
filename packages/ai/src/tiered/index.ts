export { isWorthFolding, type PrepareOptions, tieredPrepare } from './auto-fold.ts';
export { TIERED_TOOL, TIERED_TOOL_NAMES } from './folds.ts';
export { attachRecords, type FoldRecord, recordsIn, TIERED_ENTRY, TIERED_NOTICE } from './records.ts';
export { tieredAgentTools } from './tools.ts';
export { tieredView } from './view.ts';
