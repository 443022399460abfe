export { openLeaseBanner } from './banner.ts';
export {
  createLease,
  type Lease,
  type LeaseApp,
  type LeaseBanner,
  type LeaseBefore,
  type LeaseOptions,
  type LeasePorts,
  type Leases,
  leaseStoppedText,
  type RestoreWhen,
} from './lease.ts';
