import type { Download, StagedFile, Upload } from './remote.ts';
import type { SyncState } from './state.ts';

export interface LocalStat {
  size: number;
  /** Whole milliseconds. */
  mtime: number;
}

/** Of a file that is there and can't be reached by its name. */
export const UNREACHABLE: LocalStat = { size: -1, mtime: 0 };

/** The last agreed versions of files that can be merged. One that is lost only costs a conflict copy. */
export interface Bases {
  get(hash: string): Promise<Uint8Array | null>;
  add(hash: string, bytes: Uint8Array): void;
  /** Stores what was added. With `needed`, the others may go. */
  flush(needed?: ReadonlySet<string>): Promise<void>;
}

/** What the last run leaves in the library folder itself, so that it goes wherever that goes. */
export interface Memory {
  /**
   * Null when it is that of the known time, and where none is known or there; fails when it can't be read. One that is
   * gone is given as empty: a backup from before the first run may have been put back. `isCopy`: it was written in
   * another folder. `isOthers`: another computer has written it.
   */
  read(known?: number): Promise<{ state: SyncState; isCopy: boolean; isOthers?: boolean } | null>;
  /** False when it could not. */
  write(state: SyncState): Promise<boolean>;
  /**
   * Gives what was last written a later time in place of the known one. False when it could not. Until the next time, a
   * state that knows that one still counts: it tells more than what was written.
   */
  date(time: number, known?: number): Promise<boolean>;
  /** Removes what was written, for which also a full disk has room. False when it could not. */
  forget(): Promise<boolean>;
}

/**
 * The library folder as the engine sees it. `expected` is the file as the walk had it, null when there was none: a
 * file that is no longer so is left alone.
 */
export interface Local {
  /**
   * Every regular file that is not ignored, also one that is `UNREACHABLE`; of some folders only, where they are given.
   * Fails rather than leave one out.
   */
  walk(folders?: readonly string[]): Promise<Map<string, LocalStat>>;
  /** Null for any failure. */
  read(path: string): Promise<Uint8Array | null>;
  /** The SHA-256 of a file of any size; null for any failure. */
  hash(path: string): Promise<string | null>;
  digest(bytes: Uint8Array): string;
  /** True only where there surely is no such file; fails when the library itself is away. */
  isGone(path: string): Promise<boolean>;
  /**
   * Null when it was left alone. With `keepFormer` what it replaces goes to the sync trash. Until the next `flush` a power
   * cut may take a new file away, but never a part of it.
   */
  write(
    path: string,
    content: Uint8Array | StagedFile,
    expected: LocalStat | null,
    keepFormer?: boolean,
  ): Promise<LocalStat | null>;
  /** Resolves when all files written so far are there for good. */
  flush(): Promise<void>;
  /** Both give false when it was left alone. */
  trash(path: string, expected: LocalStat): Promise<boolean>;
  remove(path: string, expected: LocalStat): Promise<boolean>;
  /**
   * The files of a set that the user has deleted here, by their paths within it and composed, as they lie in the trash;
   * once for each time that a set of this name was deleted.
   */
  trashed(set: string): Promise<ReadonlyMap<string, LocalStat>[]>;
  /** Gives a file another name, if that is free. False when it was left alone. */
  move(from: string, to: string, expected: LocalStat): Promise<boolean>;
  download: Download;
  /** Removes a download, unless it has been written. */
  discard(file: StagedFile): Promise<void>;
  /** The upload fails with status 412, unfinished, when the file is not or does not stay as expected. */
  uploader(path: string, expected: LocalStat): Upload;
  bases: Bases;
  memory: Memory;
}
