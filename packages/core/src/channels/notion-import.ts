import type { Rights } from './rights.ts';

/** A page or database at the top of a workspace. */
export interface NotionPick {
  /** 32 hexadecimal digits. */
  id: string;
  url: string;
  title: string;
  kind: 'page' | 'database';
  icon?: string;
}

export interface NotionImportResult {
  sets: { id: string; name: string }[];
  pages: number;
  databases: number;
  files: number;
  /** Picks that were imported before. */
  skipped: number;
  /** All that is known to be missing, also for having been cancelled. */
  failed: { title: string; url: string; reason: string }[];
  warnings: string[];
  cancelled: boolean;
  /** The library paths that were written. */
  changed: string[];
}

export interface NotionProgress {
  /** The page that is being read. */
  title: string;
  done: number;
  /** Grows as pages turn out to have children. */
  total: number;
  files: number;
}

export interface NotionRequests {
  'notion:list': () => NotionPick[];
  'notion:import': (picks: NotionPick[]) => NotionImportResult;
  'notion:cancel': () => void;
}

export const rights: Rights<NotionRequests> = {
  'notion:list': 'never',
  'notion:import': 'never',
  'notion:cancel': 'never',
};

export interface NotionEvents {
  'notion:progress': [progress: NotionProgress];
}
