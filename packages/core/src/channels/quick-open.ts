import type { SourceKind } from '../library/index.ts';
import type { Rights } from './rights.ts';

/** A file that a window shows on its own. */
export interface QuickFile {
  name: string;
  kind: Exclude<SourceKind, 'web'>;
  editable: boolean;
  /** In bytes. */
  size: number;
  /** Where the page finds its bytes. */
  url: string;
  /** An agent may have written it. */
  fromAgent: boolean;
}

/** The id stands for the file that the user opened; only the window that shows it may use it. */
export interface QuickOpenRequests {
  'qmd:info': (id: string) => QuickFile;
  'qmd:read': (id: string) => { name: string; text: string };
  /** `former` is the text that it was made from: what others have changed since is kept. */
  'qmd:write': (id: string, text: string, former?: string) => void;
  /** With `former` only while the file still holds that text; false when it doesn't. */
  'qmd:writeBin': (id: string, bytes: Uint8Array, former?: string) => boolean;
}

export const rights: Rights<QuickOpenRequests> = {
  'qmd:info': 'never',
  'qmd:read': 'never',
  'qmd:write': 'never',
  'qmd:writeBin': 'never',
};

export interface QuickOpenEvents {
  /** The file was changed elsewhere; the text is null for files that are none. */
  'qmd:changed': [id: string, text: string | null];
}
