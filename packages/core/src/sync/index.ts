export { Dav } from './dav.ts';
export { type SyncOptions, syncOnce } from './engine.ts';
export { TIME_GRAIN } from './files.ts';
export type { Bases, Local, LocalStat, Memory } from './local.ts';
export { mergeSyncedFile, needsBase } from './merge.ts';
export { CONFLICTS, conflictPath, ignored, isConfined, SYNC_TRASH, syncTrashAge, syncTrashPath } from './paths.ts';
export { inParallel } from './pool.ts';
export * from './remote.ts';
export { MassDeleteError, SyncAbort, type SyncResult, type SyncState } from './state.ts';
