import type { Rights } from './rights.ts';

export interface MusicStatus {
  /** Whether this computer has a music engine at all. */
  available: boolean;
  state: 'stopped' | 'starting' | 'running' | 'restarting' | 'stopping' | 'failed';
  /** One more for every engine process. */
  gen: number;
  /** Why it failed. */
  message?: string;
  /** The engine runs without any sound device. */
  nullAudio?: true;
  /** A recorded session plays the engine. */
  readOnly?: true;
}

/** What a client needs to open a project on the engine. */
export interface MusicOpen {
  path: string;
  cacheDir: string;
  assetRoots: string[];
  title?: string;
}

export interface MusicProjectEntry {
  path: string;
  title: string;
  /** Milliseconds since 1970. */
  opened: number;
  /** It lies outside the library's music folder. */
  external: boolean;
  missing: boolean;
}

export interface MicStatus {
  /** "unknown" where the system tells only at the first recording. */
  status: 'granted' | 'denied' | 'restricted' | 'not-determined' | 'unknown';
  /** The engine opens no device at all. */
  simulated?: boolean;
}

/** A folder for instruments, or why it can't be one. */
export type LocationPick = { path: string } | { refused: 'root' | 'home' | 'icloud' | 'vault' };

/** The analysis of a song that shall serve as the model. It never says where its folder lies. */
export type ReferencePick =
  | { name: string; analysis: unknown; measure?: unknown; styleBrief?: unknown }
  | { error: 'no_analysis' | 'too_large' | 'bad_json' };

/** How a full-auto run stands: at work, or why it has ended. */
export type AutoState =
  | 'running'
  | 'done'
  /** It waits for the user: for a consent, or for a rule that forbids it. */
  | 'blocked'
  /** It has made as many requests as it may. */
  | 'halted'
  | 'error'
  | 'stopped'
  /** The user goes on by talking. */
  | 'taken';

/** The progress of one full-auto run, which leads a song through all stages. */
export interface AutoRun {
  /** Counts the conversation's runs from 1. */
  id: number;
  state: AutoState;
  stage?: string;
  /** From 1; 0 before any stage is known. */
  stageNo: number;
  stages: number;
  startedAt: number;
  elapsedMs: number;
  /** To the model. */
  requests: number;
  round?: string;
  /** It goes on with stages that an earlier run or the user has begun. */
  resumed?: boolean;
  inTok: number;
  outTok: number;
  audioSecs: number;
  reason?: string;
  /** The song has gone through every stage. */
  complete?: boolean;
}

export interface MusicRequests {
  'music:status': () => MusicStatus;
  'music:retry': () => MusicStatus;
  'music:list': () => MusicProjectEntry[];
  /** Makes room for a new project. */
  'music:reserve': (title: string) => MusicOpen;
  'music:pick': () => MusicOpen | null;
  'music:resolve': (path: string) => MusicOpen;
  'music:touch': (path: string, title?: string) => void;
  'music:forget': (path: string) => void;
  'music:trash': (path: string) => void;
  'music:reveal': (path: string) => void;
  'music:lib-open-url': (address: string) => void;
  'music:lib-pick-folder': () => LocationPick | null;
  'music:pick-dir': (kind: string) => string | null;
  'music:lib-downloads': () => string;
  'music:lib-reveal': (path: string) => void;
  'music:lib-preview': (path: string) => Uint8Array;
  'music:mic-status': () => MicStatus;
  'music:mic-ask': () => MicStatus;
  'music:mic-settings': () => void;
  'music:loop-preview': (path: string) => Uint8Array;
  'music:pick-files': (kind: string) => string[];
  'music:pick-save': (kind: string, name?: string) => string | null;
  'music:pick-reference': () => ReferencePick | null;
  'music:export-reveal': (path: string) => void;
}

export interface MusicEvents {
  'music:state': [status: MusicStatus];
  /** Comes with the engine's port. */
  'tessik:port': [message: { gen?: number }];
  'tessik:state': [status: { state: string; lastExit?: { message?: string } }];
}

/** Music belongs to the computer's own windows. */
export const rights: Rights<MusicRequests> = {
  'music:status': 'never',
  'music:retry': 'never',
  'music:list': 'never',
  'music:reserve': 'never',
  'music:pick': 'never',
  'music:resolve': 'never',
  'music:touch': 'never',
  'music:forget': 'never',
  'music:trash': 'never',
  'music:reveal': 'never',
  'music:lib-open-url': 'never',
  'music:lib-pick-folder': 'never',
  'music:pick-dir': 'never',
  'music:lib-downloads': 'never',
  'music:lib-reveal': 'never',
  'music:lib-preview': 'never',
  'music:mic-status': 'never',
  'music:mic-ask': 'never',
  'music:mic-settings': 'never',
  'music:loop-preview': 'never',
  'music:pick-files': 'never',
  'music:pick-save': 'never',
  'music:pick-reference': 'never',
  'music:export-reveal': 'never',
};
