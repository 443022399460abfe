import type { Rights } from './rights.ts';

export interface FileInfo {
  /** In bytes. */
  size: number;
  /** In milliseconds since the epoch. */
  mtime: number;
}

/** Of a larger folder only the first entries are listed: a project can be a whole home folder. */
export const MOST_LISTED = 2000;

/** A folder has size and time 0. */
export interface ProjectEntry extends FileInfo {
  name: string;
  dir: boolean;
}

/** Paths are absolute. Only files of project folders are admitted; null answers every refusal and failure. */
export interface ProjectFileRequests {
  /** A `kq-pv` address for a web page. Unless `strict` is false, the page gets nothing from the network. */
  'agent:previewUrl': (path: string, strict?: boolean) => string | null;
  /**
   * The first `MOST_LISTED` entries of one level, folders first, without hidden and generated ones. Listing makes `root` a
   * project folder.
   */
  'agent:listDir': (root: string, relativePath?: string) => ProjectEntry[] | null;
  /** How many entries that leaves out. */
  'agent:countUnlisted': (root: string, relativePath?: string) => number;
  'agent:fileInfo': (path: string) => FileInfo | null;
  /** In the system's default application. */
  'agent:openFile': (path: string) => void;
  /** In the system's file manager. */
  'agent:showFile': (path: string) => void;
  /** The git branch of each folder; `fresh` looks for its repository anew. */
  'agent:branches': (folders: string[], fresh?: boolean) => Record<string, string | null>;
}

export const rights: Rights<ProjectFileRequests> = {
  'agent:previewUrl': 'never',
  'agent:listDir': 'view',
  'agent:countUnlisted': 'view',
  'agent:fileInfo': 'view',
  'agent:openFile': 'never',
  'agent:showFile': 'operate',
  'agent:branches': 'view',
};

export interface ProjectFileEvents {
  /** Files that were written or deleted during a turn, to that turn's window. */
  'agent:files': [sid: string, paths: string[]];
}
