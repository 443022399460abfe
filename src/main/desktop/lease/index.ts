export { openLeaseBanner } from './banner.ts';
export {
  createLease,
  type Lease,
  type LeaseApp,
  type LeaseBefore,
  type LeasePorts,
  type Leases,
  leaseStoppedText,
  type RestoreWhen,
} from './lease.ts';
