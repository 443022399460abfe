/** The set file; keys of other versions are kept beside these. */
export interface SetMeta {
  /** As the user typed it; the folder's name is a cleaned form of it. */
  name: string;
  created: string;
  opened?: string;
  /** Paths below `sources`. */
  sourceFolders?: string[];
  /** Source file names in the user's order. */
  sourceOrder?: string[];
  sourceAdded?: Record<string, string>;
  /** File name inside the set folder. */
  cover?: string;
  [key: string]: unknown;
}

export const SET_FILE = '.set.json';
