export { formatSyncTime } from './sync-time.ts';
