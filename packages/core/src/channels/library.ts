import type { CardHead } from '../formats/index.ts';
import type { Splice } from '../ink/index.ts';
import type { ListEntry } from '../library/index.ts';
import type { Rights } from './rights.ts';

/** A file by its path from the folder of the one that needs it. */
export interface FileBeside {
  path: string;
  data: Uint8Array;
}

/**
 * A file picked for import: its bytes, or for large files and media its place on the computer. `fromAgent`: it lies
 * where agents work.
 */
export type PickedFile = { name: string; fromAgent?: boolean; pictures?: FileBeside[] } & (
  | { data: Uint8Array }
  | { path: string }
);

/** Size of the content in CSS pixels. With both, the PDF is one page of that size; otherwise it has A4 pages. */
export interface PdfOpts {
  width?: number;
  height?: number;
  /** Names the request, so that it can be cancelled. */
  id?: string;
}

/** The contents of several files, one after another; null is the size of one that could not be read. */
export interface PackedFiles {
  sizes: (number | null)[];
  bytes: Uint8Array;
}

/** What a window needs of the library to show its shelf. */
export interface LibraryOutline {
  root: string;
  lists: [folder: string, entries: ListEntry[]][];
  /** Of the files. */
  paths: string[];
  files: PackedFiles;
}

export interface LibraryRequests {
  'vault:current': () => string;
  /** Opens the library as well. */
  'vault:outline': () => LibraryOutline;
  'vault:choose': () => string | null;
  'vault:reveal': (path: string) => void;
  /** For each path that leaves the library by a link, where that leads; else null. */
  'fs:linkTargets': (paths: string[]) => (string | null)[];
  'fs:readText': (path: string) => string | null;
  'fs:readTexts': (paths: string[]) => (string | null)[];
  'fs:readPacked': (paths: string[]) => PackedFiles;
  /** What these cards say but for their texts; null for one that has to be read whole. */
  'fs:readHeads': (paths: string[]) => (CardHead | null)[];
  /** With `expected` it writes only while the file still holds that text, null for no file; false when it doesn't. */
  'fs:writeText': (path: string, text: string, expected?: string | null) => boolean;
  /** Keeps the file's encoding and line ends. Writes only while it still reads as `former`, null for no file. */
  'fs:replaceText': (path: string, text: string, former: string | null) => boolean;
  /** Changes a part of a large text; false when the file holds another one than the splice was made for. */
  'fs:spliceText': (path: string, splice: Splice) => boolean;
  'fs:readBinary': (path: string) => Uint8Array | null;
  'fs:writeBinary': (path: string, bytes: Uint8Array, anew?: boolean) => boolean;
  'fs:list': (path: string, options?: { times?: boolean }) => ListEntry[];
  'fs:listMany': (paths: string[]) => ListEntry[][];
  /** With `expected` only while the file holds that text; false when it doesn't. */
  'fs:remove': (path: string, expected?: string) => boolean;
  'fs:mkdir': (path: string) => void;
  'fs:rename': (from: string, to: string, anew?: boolean) => boolean;
  'fs:copyIn': (source: string, target: string) => boolean;
  'dialog:openFiles': () => PickedFile[];
  /** What a file of the computer shows that lies in its folder. */
  'fs:picturesBeside': (source: string) => FileBeside[];
  'export:save': (name: string, bytes: Uint8Array) => string | null;
  'export:pdf': (html: string, options?: PdfOpts) => Uint8Array;
  'export:cancel': (id: string) => void;
}

export const rights: Rights<LibraryRequests> = {
  'vault:current': 'view',
  'vault:outline': 'never',
  'vault:choose': 'never',
  'vault:reveal': 'operate',
  'fs:linkTargets': 'never',
  'fs:readText': 'view',
  'fs:readTexts': 'view',
  'fs:readPacked': 'view',
  'fs:readHeads': 'view',
  'fs:writeText': 'operate',
  'fs:replaceText': 'operate',
  'fs:spliceText': 'operate',
  'fs:readBinary': 'view',
  'fs:writeBinary': 'operate',
  'fs:list': 'view',
  'fs:listMany': 'view',
  'fs:remove': 'operate',
  'fs:mkdir': 'operate',
  'fs:rename': 'operate',
  // Its source may lie anywhere on the computer.
  'fs:copyIn': 'never',
  'dialog:openFiles': 'never',
  'fs:picturesBeside': 'never',
  'export:save': 'operate',
  'export:pdf': 'operate',
  'export:cancel': 'operate',
};

export interface LibraryEvents {
  'vault:changed': [paths: string[]];
  /** Another window, or the sync, has moved a source or a folder of sources, perhaps to another set. Comes before any news of it. */
  'vault:sourceMoved': [set: string, from: string, to: string, target?: string];
}
