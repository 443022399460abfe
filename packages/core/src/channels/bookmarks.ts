import type { Rights } from './rights.ts';

/** Another browser on this computer, or one of its profiles. */
export interface BookmarkSource {
  id: string;
  label: string;
  kind: 'chrome' | 'safari';
}

export interface BookmarkRequests {
  'bookmarks:sources': () => BookmarkSource[];
  /** Fails with the bare code `NO_ACCESS` where macOS keeps Safari's file closed. */
  'bookmarks:read': (source: string) => { kind: BookmarkSource['kind']; texts: string[] };
  /** Opens the system's settings at Full Disk Access. */
  'bookmarks:privacy': () => void;
}

export const rights: Rights<BookmarkRequests> = {
  'bookmarks:sources': 'approve',
  'bookmarks:read': 'approve',
  'bookmarks:privacy': 'operate',
};
