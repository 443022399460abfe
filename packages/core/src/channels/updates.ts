import type { Rights } from './rights.ts';

export interface UpdateInfo {
  /** The running version. */
  current: string;
  latest: string;
  /** The latest version's name, beside its number. */
  name?: string;
  /** The latest version is greater than the running one, and there is a file of it for this computer. */
  newer: boolean;
  notes?: string;
  /** In bytes. */
  size?: number;
  date?: string;
  /** Whether the application can replace itself; otherwise the user fetches it from the download page. */
  canInstall: boolean;
  /** It lies in this one's place already, by the system's package manager, and runs after a restart. */
  installed?: boolean;
  /** The very version that the notes tell of, where the application runs from a Git clone. */
  commit?: string;
  /** A web page with all changes up to that commit. */
  comparison?: string;
}

export interface UpdateRequests {
  'update:version': () => string;
  /** Gives the notes in the asked language, where they have it. */
  'update:check': (language?: string) => UpdateInfo;
  /** Resolves when the installer runs and the application is about to quit. Takes the commit that the user was shown. */
  'update:install': (commit?: string) => void;
  'update:page': () => void;
  /** Whether the application fetches news without being asked to. `on` changes it. */
  'update:looks': (on?: boolean) => boolean;
  /** Fetches now what it else fetches by itself, beside new versions. */
  'update:look': () => void;
}

export const rights: Rights<UpdateRequests> = {
  'update:version': 'view',
  'update:check': 'operate',
  'update:install': 'never',
  'update:page': 'operate',
  'update:looks': 'operate',
  'update:look': 'operate',
};

export interface UpdateEvents {
  /** In bytes. */
  'update:progress': [received: number, total: number];
}
