export { inParallel } from '../library/index.ts';
export { liesOn } from './adopt.ts';
export { Dav } from './dav.ts';
export type { DavSettings } from './dav-client.ts';
export { syncOnce } from './engine.ts';
export {
  type DividedState,
  isDivided,
  type KeptState,
  keptState,
  type PartFiles,
  type Reached,
} from './kept-state.ts';
export { type Bases, type Local, type LocalStat, type Memory, UNREACHABLE } from './local.ts';
export { mergeSyncedFile, needsBase } from './merge.ts';
export {
  CONFLICTS,
  conflictPath,
  ignored,
  inText,
  isConfined,
  namedInText,
  SYNC_TRASH,
  syncTrashAge,
  syncTrashPath,
} from './paths.ts';
export * from './remote.ts';
export { tellsRules } from './rules.ts';
export type { SyncOptions } from './run.ts';
export { MassDeleteError, SyncAbort, type SyncResult, type SyncState } from './state.ts';
export { TIME_GRAIN } from './versions.ts';
