export { type SyncGuard, SyncGuardNotice } from './SyncGuardNotice.tsx';
export { formatSyncTime } from './sync-time.ts';
