import type { Rights } from './rights.ts';

export interface BackupSettings {
  /** The folder that the user chose; the archives lie in a folder inside it. */
  dir?: string;
  enabled: boolean;
  everyHours: number;
  keep: number;
}

export interface BackupEntry {
  file: string;
  /** Milliseconds. */
  time: number;
  size: number;
}

export interface BackupStatus extends BackupSettings {
  folder: string | null;
  count: number;
  last: BackupEntry | null;
  running: boolean;
  /** From 0 to 1, while one is written. */
  progress: number;
  lastError: string | null;
  /** What the last backup lacks, since it could not be read. */
  lacking: string[];
}

export interface BackupRequests {
  'backup:status': () => BackupStatus;
  'backup:choose': () => BackupStatus;
  'backup:set': (change: Partial<Omit<BackupSettings, 'dir'>>) => BackupStatus;
  'backup:now': () => BackupStatus;
  'backup:cancel': () => void;
  'backup:reveal': () => void;
}

export const rights: Rights<BackupRequests> = {
  'backup:status': 'view',
  'backup:choose': 'operate',
  'backup:set': 'never',
  'backup:now': 'operate',
  'backup:cancel': 'operate',
  'backup:reveal': 'operate',
};

export interface BackupEvents {
  'backup:changed': [];
}
