import type { Rights } from './rights.ts';

export interface CodingStatus {
  /** The editor's command line; null when it is not installed. */
  cli: string | null;
  accepted: boolean;
  running: boolean;
  folder: string | null;
  recent: { path: string; name: string }[];
  licenseUrl: string;
  log: string[];
}

/** The shortcuts that embedded pages hand back: all of them, the browser's, and those that yield to typing. */
export interface GuestKeyLists {
  all: string[];
  web: string[];
  soft?: string[];
}

export interface ForwardedKey {
  code: string;
  key: string;
  keyCode?: number;
  alt: boolean;
  shift: boolean;
  meta: boolean;
  control: boolean;
  repeat: boolean;
}

export interface CodingRequests {
  'coding:status': () => CodingStatus;
  /** Gives the address for the editor's frame. Without `folder` the last one opens, with null none. */
  'coding:start': (options?: { accept?: boolean; folder?: string | null }) => string;
  'coding:chooseFolder': () => string | null;
  'coding:forget': (folder: string) => void;
  'coding:openDesktop': (folder?: string) => void;
  /** Only stops the server: the page starts it again. */
  'coding:restart': () => void;
  'coding:openLicense': () => void;
  'shortcuts:guest': (lists: GuestKeyLists) => void;
}

export const rights: Rights<CodingRequests> = {
  'coding:status': 'never',
  'coding:start': 'never',
  'coding:chooseFolder': 'never',
  'coding:forget': 'never',
  'coding:openDesktop': 'never',
  'coding:restart': 'never',
  'coding:openLicense': 'never',
  'shortcuts:guest': 'operate',
};

export interface CodingEvents {
  'coding:log': [line: string];
  'coding:exit': [];
  'shortcut:forward': [key: ForwardedKey];
}
