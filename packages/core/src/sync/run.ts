import type { SyncGuard, SyncProgress, SyncResolve } from '../channels/index.ts';
import type { createCheckpoints } from './checkpoints.ts';
import type { setDeletions } from './deleted-sets.ts';
import type { Failures } from './failures.ts';
import type { fileSteps } from './files.ts';
import type { cardHomes } from './homes.ts';
import type { KeptState } from './kept-state.ts';
import type { sourceOrigins } from './namesakes.ts';
import type { Entry } from './plan.ts';
import type { sourceRenames } from './renames.ts';
import type { followedRules } from './rules.ts';
import type { SourceDates } from './source-dates.ts';
import type { FileRecord, SyncResult, SyncState } from './state.ts';
import type { FilePorts } from './versions.ts';

type OfRun = 'known' | 'now' | 'makeRoom' | 'isOwnCard' | 'withOwnNames' | 'dates';

export interface SyncOptions extends Omit<FilePorts, OfRun> {
  states: KeptState;
  remoteName: string;
  /**
   * Folders at the library's top in which something was edited. The run looks only at them, unless what it finds there
   * needs the others too.
   */
  only?: readonly string[];
  /** The user's answer to the guard. */
  resolve?: SyncResolve;
  /** What the user was asked. Consent to these deletions is none to more, or to those of the other side. */
  asked?: Pick<SyncGuard, 'where' | 'n' | 'replaced'>;
  onProgress?(progress: SyncProgress): void;
  /**
   * What the run has written or removed since the last call, with the folders of sets that came or went. Comes every
   * second and when the run ends, however it does: what a window shows must not grow old.
   */
  onWritten?(paths: string[]): void;
  /** At once, before the other source comes. */
  onSourceMoved?(set: string, from: string, to: string): void;
  /** Asked between files; a reason ends the run. */
  stopReason?(): string | undefined;
  now?(): number;
}

export interface RunOptions extends SyncOptions {
  /** With which it begins; that of some folders alone where it looks only at them. */
  state: SyncState;
  /** It is another than what earlier runs have kept. */
  isAdopted?: boolean;
  /** All records with which it begins, unless the state has them. */
  known?: FilePorts['known'];
}

/** What all that a run does works on. */
export interface Run {
  options: RunOptions;
  now(): number;
  records: Map<string, FileRecord>;
  result: SyncResult;
  /** What else is known of the two sides. */
  known: Pick<SyncState, 'server' | 'isCopy' | 'copied' | 'hasDiverged' | 'isAhead' | 'memory'>;
  failures: Failures;
  checkpoints: ReturnType<typeof createCheckpoints>;
  origins: ReturnType<typeof sourceOrigins>;
  sets: ReturnType<typeof setDeletions>;
  homes: ReturnType<typeof cardHomes>;
  steps: ReturnType<typeof fileSteps>;
  rules: ReturnType<typeof followedRules>;
  renames: ReturnType<typeof sourceRenames>;
  dates: SourceDates;
  /** Tells of what was written: now, or once that is due. */
  tellWritten(isDue?: boolean): void;
  report(line: string): void;
  /** Without its record a file is deleted on neither side, and replaced on neither without a conflict copy. */
  forget(entry: Entry): void;
}

export function requireWanted({ options }: Run): void {
  const reason = options.stopReason?.();
  if (reason) throw new Error(reason);
}
