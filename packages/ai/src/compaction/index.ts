export { COMPACT_TOOL, compactDetail, compactionOn, compactRequests, effectiveWindow } from './due.ts';
export { estimateContext } from './estimate.ts';
export { type CompactionCard, type CompactionPorts, compactionHook, type SummaryRequest } from './hook.ts';
