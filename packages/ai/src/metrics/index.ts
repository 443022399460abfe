export { addTiming } from './phone-timing.ts';
export { isModelCall, keepsCache, runMessages, runMetrics, withSubs } from './run-metrics.ts';
export { median, percentile } from './statistics.ts';
export { addUsage, usageOf } from './usage.ts';
