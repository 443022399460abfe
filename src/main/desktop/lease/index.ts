export { openLeaseBanner } from './banner.ts';
export {
  createLease,
  type Lease,
  type LeaseApp,
  type LeaseBanner,
  type LeaseBefore,
  type LeaseOptions,
  type LeasePorts,
  leaseStoppedText,
  type Point,
  type RestoreWhen,
} from './lease.ts';
