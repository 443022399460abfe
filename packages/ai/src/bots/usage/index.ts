export {
  createUsageLedger,
  dayKey,
  estimateUsage,
  type UsageLedger,
  type UsageReport,
  type UsageTotals,
  usageReport,
} from './usage.ts';
