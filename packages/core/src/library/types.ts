import type { Card, CardHead, MindMap, SetMeta } from '../formats/index.ts';
import type { FileCopy } from './copies.ts';
import type { SourceKind } from './source-kinds.ts';

/** One entry of a library folder; `mtime` (milliseconds) only when times were asked for. */
export interface ListEntry {
  name: string;
  dir: boolean;
  mtime?: number;
}

/** The library's files. Every path is relative to the library root, with `/` between segments; the root is ''. */
export interface VaultFS {
  /** Null when the file is missing or can't be read. */
  readText(path: string): Promise<string | null>;
  /** Several texts in one request of at most 32 paths, where single requests are slow. */
  readTexts?(paths: string[]): Promise<(string | null)[]>;
  /** How many paths `readTexts` takes; 32 when left out. */
  readonly textsPerRequest?: number;
  /**
   * What cards say but for their texts, for at most 32 paths, where those come over a slow line. Null for one that has to
   * be read whole.
   */
  readHeads?(paths: string[]): Promise<(CardHead | null)[]>;
  /**
   * Writes the whole file and creates missing parents. With `expected`, a store that can compare writes only while
   * the file still holds that text, or with null while there is no file, and resolves to false when it doesn't.
   */
  writeText(path: string, text: string, expected?: string | null): Promise<unknown>;
  /** Whether `writeText` and `remove` heed `expected`. Where it is left out, the platform tells. */
  readonly compares?: boolean;
  /**
   * Gives a text file another text in its own encoding and with its own line ends, while it still reads as `former`,
   * null for no file; false when it doesn't.
   */
  replaceText?(path: string, text: string, former: string | null): Promise<boolean>;
  /** Its sources can't be changed. */
  readonly isReadOnly?: boolean;
  /** Null when the file is missing or can't be read. */
  readBinary(path: string): Promise<Uint8Array | null>;
  /** With `anew` only where nothing stands; false when something does. */
  writeBinary(path: string, bytes: Uint8Array, anew?: boolean): Promise<unknown>;
  /** An empty list for a folder that is missing or can't be read. */
  list(path: string, options?: { times?: boolean }): Promise<ListEntry[]>;
  /** With `expected`, a store that can compare removes a file only while it holds that text; false when it doesn't. */
  remove(path: string, expected?: string): Promise<unknown>;
  mkdir(path: string): Promise<unknown>;
  /**
   * Replaces what stands at `to`, and creates its missing parents. With `anew` it replaces nothing: false when something
   * stands there.
   */
  rename(from: string, to: string, anew?: boolean): Promise<unknown>;
}

/** A document that the user reads and excerpts. */
export interface SourceEntry {
  set: string;
  /** Relative to the set folder: `sources/…`. */
  path: string;
  name: string;
  kind: SourceKind;
  /** The folder below `sources`; absent for a file directly in it. */
  folder?: string;
}

export interface SetEntry {
  id: string;
  meta: SetMeta;
  /** Sorted by name. */
  sources: SourceEntry[];
  /** Every source folder's path below `sources`. */
  folders: string[];
  /** Further versions of sources, or of what is written over them. */
  copies?: FileCopy[];
}

interface Change<Kind extends string, Item> {
  kind: Kind;
  /** A card key, a map key, or the library path of a source file. */
  key: string;
  before: Item | null;
  after: Item | null;
}

/** One item's change: created when `before` is null, deleted when `after` is. A source moves to another set. */
export type VaultPatch =
  | Change<'card', Card>
  | Change<'map', MindMap>
  | Change<'move', string>
  | (Change<'source', never> & { merge: SourceMerge });

export type Origin = 'user' | 'ai';

export interface UndoStep {
  /** Already in the interface's language. */
  label: string;
  origin: Origin;
  patches: VaultPatch[];
  /** In place of patches: a source got another name. */
  renamed?: Renaming;
}

/** All that names the source follows it, there and back. */
export interface Renaming {
  /** The library path that the source has now. */
  file: string;
  /** The name that this step gave it. Any other one comes from elsewhere. */
  name: string;
  /** The name that it had, or gets again. */
  other: string;
  /** Whether other sources had its first name all along, in folders of their own. */
  isShared: boolean;
  /** Cards that were cut from another source of its new name, which is gone. */
  namesakes: ReadonlySet<string>;
}

/**
 * For a file that several windows write at once: makes an edit, and takes it back, in whatever text the file at the
 * library path holds by then. Null stands for no file.
 */
export interface SourceMerge {
  apply(text: string | null, path: string): Promise<string>;
  revert(text: string | null, path: string): Promise<string>;
}

/** Edits of one file that are written at once, and undone one by one. */
export interface SourceEdits {
  /** The text that the file is thought to hold, and the one to write if it does. */
  before: string | null;
  after: string;
  /** Makes all of them in another text. */
  apply: SourceMerge['apply'];
  steps: { label: string; merge: SourceMerge }[];
}
