// Keeping the outside shells up to date, their diagnostics and their icons.
import type { ShellId } from './corvash.ts';
import type { Rights } from './rights.ts';

export type InstallMethod = 'npm' | 'brew' | 'native' | 'winget' | 'bun' | 'unknown';

export interface ShellUpdateInfo {
  id: ShellId;
  method: InstallMethod;
  /** For the user to run in a terminal. The application never does. */
  command: string;
}

export type UpdateRow = ShellUpdateInfo & { oneClick: boolean };

export interface UpdateOverview {
  /** How many hub chats are running. */
  busy: number;
  shells: UpdateRow[];
}

/** Without `upToDate` there may be a newer version. */
export interface LatestInfo {
  current?: string;
  latest?: string;
  upToDate?: boolean;
}

export interface KvrUpdateJob {
  id: ShellId;
  state: 'waiting' | 'running' | 'done' | 'failed' | 'canceled';
  command: string;
  /** The end of the output, without terminal codes. */
  out: string;
  from?: string;
  to?: string;
  /** Another shell's brew update, or this shell's running chats, of which there are `busy`. */
  wait?: 'brew' | 'chat';
  busy?: number;
  reason?: 'spawn' | 'perm' | 'lock' | 'exit' | 'timeout';
  /** Null when a signal ended the process. */
  code?: number | null;
}

export interface KvrUpdateFallback {
  state: 'fallback';
  /** The way it was installed has no such update, or the program for it was not found. */
  reason: 'method' | 'tool';
}

/** `external`: the shell's own desktop application was opened, which updates it. */
export type UpdateStart = KvrUpdateJob | KvrUpdateFallback | { state: 'external' };

export interface ShellIcon {
  /** A PNG data address. */
  url: string;
  /** Its edge is light. */
  light: boolean;
  /** Changes with the application. */
  v: string;
}

export interface CorvashUpdateRequests {
  'corvash:updateInfo': () => UpdateOverview;
  'corvash:updateLatest': (id: ShellId) => LatestInfo;
  /** With `now` it does not wait for running chats. */
  'corvash:updateRun': (id: ShellId, options?: { now?: boolean }) => UpdateStart;
  'corvash:updateJob': (id: ShellId) => KvrUpdateJob | null;
  'corvash:updateNow': (id: ShellId) => KvrUpdateJob | null;
  'corvash:updateCancel': (id: ShellId) => boolean;
  /** Forgets a finished job. */
  'corvash:updateClear': (id: ShellId) => void;
  'corvash:diagnostics': () => string;
  'corvash:diagGet': () => { enabled: boolean };
  'corvash:diagSet': (enabled: boolean) => { enabled: boolean };
  /** The icon of the vendor's desktop application, where that is installed. */
  'agent:shellIcon': (id: ShellId) => ShellIcon | null;
}

export const rights: Rights<CorvashUpdateRequests> = {
  'corvash:updateInfo': 'view',
  'corvash:updateLatest': 'view',
  'corvash:updateRun': 'approve',
  'corvash:updateJob': 'view',
  'corvash:updateNow': 'approve',
  'corvash:updateCancel': 'operate',
  'corvash:updateClear': 'operate',
  'corvash:diagnostics': 'never',
  'corvash:diagGet': 'never',
  'corvash:diagSet': 'never',
  'agent:shellIcon': 'view',
};
