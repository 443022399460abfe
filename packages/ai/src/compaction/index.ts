export { COMPACT_TOOL, compactDetail, compactionOn, compactRequests, effectiveWindow, withTieredTools } from './due.ts';
export { estimateContext } from './estimate.ts';
export { type CompactionCard, type CompactionPorts, compactionHook, type SummaryRequest } from './hook.ts';
export { isOverflow } from './overflow.ts';
export { foldScreenResults } from './screen-results.ts';
