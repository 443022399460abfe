export {
  createUsageLedger,
  dayKey,
  estimateUsage,
  type UsageLedger,
  type UsageReport,
  type UsageTotals,
  usageBeside,
  usageReport,
} from './usage.ts';
