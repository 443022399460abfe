import type { Rights } from './rights.ts';

export const CLOUD_IDS = ['dropbox', 'gdrive', 'onedrive'] as const;
export type CloudId = (typeof CLOUD_IDS)[number];
export type SyncProvider = 'webdav' | CloudId;

export const CLOUD_PORT = 53682;

/** Where the browser returns after a sign-in; the user registers it with the cloud. */
export const cloudRedirect = (id: CloudId): string => `http://localhost:${CLOUD_PORT}/${id}`;

export interface CloudAccount {
  id: string;
  name?: string;
  email?: string;
}

export interface SyncSettings {
  provider: SyncProvider;
  url: string;
  user: string;
  /** The folder on the remote that holds the library. */
  folder: string;
  auto: boolean;
  everyMin: number;
  device?: string;
}

export type SyncSettingsChange = Partial<SyncSettings> & { password?: string };

export interface SyncProgress {
  /** `scan` has no total: it counts what has been listed. */
  phase: 'scan' | 'compare' | 'transfer' | 'delete';
  done: number;
  total: number;
}

/** The files of a copied library or restored backup that the remote has in another version. */
export interface OtherVersions {
  /** Up to when a backup knows what was written. Absent for a copy that has gone its own way: either version may be later. */
  since?: number;
  cards: number;
  /** Some of them, the latest on the remote first, with the times of both versions; 0 where that is unknown. */
  files: { path: string; here: number; there: number }[];
}

/** Why a run stopped: many files that are gone on one side would have been deleted on the other. */
export interface SyncGuard {
  /** The side on which they would have been deleted. */
  where: 'local' | 'remote';
  n: number;
  /** All files on that side. */
  total: number;
  /** The sets concerned, the largest first. */
  groups: { name: string; n: number }[];
  /** Of a copied library or restored backup: how many of them the remote has in another version. */
  replaced?: number;
  versions?: OtherVersions;
}

/** The user's answer to the guard. */
export type SyncResolve = 'restore' | 'delete';

export interface SyncRun {
  /** When it ended. */
  time: number;
  ok: boolean;
  error?: string;
  uploaded: number;
  downloaded: number;
  deleted: number;
  /** Lines to show: each a library path, ` — ` and what became of it. */
  conflicts: string[];
  ms: number;
  guard?: SyncGuard;
}

export interface CloudStatus {
  connected: boolean;
  expired: boolean;
  expiresAt?: number;
  account: CloudAccount | null;
  /** The id of the user's own application, or empty. */
  clientId: string;
  hasSecret: boolean;
  /** There is a client id without the user giving one. */
  builtin: boolean;
  /** A sign-in is waiting in the browser. */
  connecting: boolean;
}

export interface SyncStatus extends Required<SyncSettings> {
  clouds: Record<CloudId, CloudStatus>;
  hasPassword: boolean;
  /** Where the key to the stored sign-in lies: in the system's keychain, or for want of one in a private file. */
  keyStorage?: 'keychain' | 'file';
  /** The WebDAV server refused the account or password. */
  authFailed: boolean;
  running: boolean;
  progress: SyncProgress | null;
  last: SyncRun | null;
  /** Files in the library's `.conflicts` folder. */
  conflictCount: number;
}

/** A file that a run has deleted or replaced here. */
export interface RemovedFile {
  /** Where it lay. */
  path: string;
  /** Where it is kept for some weeks. */
  kept: string;
  time: number;
  /** Nothing lies in its place now. */
  isGone: boolean;
}

export interface SyncRequests {
  'sync:status': () => SyncStatus;
  'sync:configure': (change: SyncSettingsChange) => SyncStatus;
  /** Null when the connection works, else the reason. */
  'sync:test': (change?: SyncSettingsChange) => string | null;
  /** Answers when the run has ended; at once when one is under way, after which one more follows. */
  'sync:now': (options?: { resolve?: SyncResolve }) => SyncStatus;
  /** Stops the run under way; the next one goes on from there. */
  'sync:cancel': () => void;
  /** Forgets the remote's secret and state; no file on either side is touched. */
  'sync:disconnect': () => SyncStatus;
  'sync:revealConflicts': () => void;
  /** The latest first. */
  'sync:removed': () => RemovedFile[];
  'sync:cloudConnect': (cloud: CloudId, client?: { clientId?: string; clientSecret?: string }) => SyncStatus;
  'sync:cloudCancel': () => void;
}

export const rights: Rights<SyncRequests> = {
  'sync:status': 'view',
  'sync:configure': 'never',
  'sync:test': 'operate',
  'sync:now': 'operate',
  'sync:cancel': 'operate',
  'sync:disconnect': 'operate',
  'sync:revealConflicts': 'operate',
  'sync:removed': 'view',
  'sync:cloudConnect': 'operate',
  'sync:cloudCancel': 'operate',
};

export interface SyncEvents {
  /** Ask for the status again. */
  'sync:changed': [];
}
