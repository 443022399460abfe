import type { Rights } from './rights.ts';

export interface WorkspaceInfo {
  /** Where the reading assistant works: the chosen folder, else the open library. */
  path: string | null;
  /** Whether the user has chosen a folder, also one that is gone by now. */
  custom: boolean;
}

/** A file that an agent changed with one of its file tools. */
export interface ChangedFile {
  /** Absolute. */
  path: string;
  /** False for a file that the turn created. */
  existed: boolean;
  /** Changed while a command ran: it can be compared, not restored. */
  byCommand?: boolean;
  /** The same, but no such command names it. It may be the user's own change. */
  meanwhile?: boolean;
}

/** `edited` when `after` also holds what others have changed since the turn. */
export type TurnDiff = { before: string; after: string; edited?: true } | { binary: true };

/** One entry of the list that `todo_write` takes as `todos`. */
export interface Todo {
  content: string;
  status: 'pending' | 'in_progress' | 'completed';
}

/** A command that a conversation runs in the background. */
export interface BgJob {
  sid: string;
  /** Unique within its conversation. */
  id: string;
  command: string;
  running: boolean;
  startedAt: number;
  endedAt?: number;
  /** Null when a signal ended it. */
  exitCode?: number | null;
}

export interface SandboxSettings {
  on: boolean;
  /** Commands inside the sandbox may use the network. */
  net: boolean;
}

export interface SandboxStatus extends SandboxSettings {
  supported: boolean;
}

/** A Reruvovid profile: all that the model gets besides the conversation. */
export interface BareConfig {
  /** The user's own system prompt, with placeholders for the project folder and the date. */
  system: string;
  /** Names of the ticked main tools. */
  tools: string[];
  app: boolean;
  mcp: boolean;
  browser: boolean;
  desktop: boolean;
  phone?: boolean;
  /** On unless false. */
  widget?: boolean;
  runtime: 'flash';
  /** Ids of official Pi extensions. */
  extensions: string[];
  /** The user's own Pi extension files. */
  paths: string[];
}

export interface BareInfo {
  /** The active profile. */
  config: BareConfig;
  defaults: BareConfig;
  /** What can be ticked; `pi` when Reruvovid on Pi has the tool too. */
  tools: { name: string; label: string; description: string; pi: boolean }[];
  /** The tool groups that this application has. A tick for any other changes nothing. */
  groups: string[];
  /** What every request of a new conversation carries up front, in Reruvovid and in Revazez. */
  tokens: { bare: number; full: number; mcpKnown: boolean };
  profiles: { id: string; name: string }[];
  active: string;
  /** Present when the tick for phone control may be shown. */
  phone?: { self: boolean };
}

/** Applied in this order. `add` and `rename` take a name, `use` and `remove` an id. */
export interface BareProfileChange {
  add?: string;
  use?: string;
  rename?: string;
  remove?: string;
}

export interface WorkspaceRequests {
  'workspace:get': () => WorkspaceInfo;
  /** Null when the user cancels. */
  'workspace:choose': () => string | null;
  'workspace:reset': () => string | null;
  /** Paths relative to the workspace, for references in the composer. */
  'workspace:files': () => string[];
  /** Null for anything but a picture inside the workspace. */
  'workspace:readImage': (path: string) => Uint8Array | null;

  'agent:turnFiles': (sid: string, turn: string) => ChangedFile[];
  /** Null when the turn did not change the file. Without later turns, oldest first, up to the file as it is now. */
  'agent:turnDiff': (sid: string, turn: string, path: string, laterTurns?: string[]) => TurnDiff | null;
  /** The turns of the conversation besides these whose files can be restored: on other branches, or taken back. */
  'agent:otherTurns': (sid: string, turns: string[]) => string[];
  /** Of the files that these turns changed, those that somebody else has changed since. */
  'agent:editedFiles': (sid: string, turns: string[]) => string[];
  /** Lets a copy of a conversation restore what the turns that it has taken over have changed. */
  'agent:copyTurnFiles': (from: string, to: string) => void;
  /**
   * Restores what the file tools changed in these turns. Changes made by commands stay, and so do files that somebody else
   * has changed since, but for those in `also`.
   */
  'agent:rewindFiles': (sid: string, turns: string[], also?: string[]) => ChangedFile[];
  /** Takes back the latest restore. */
  'agent:undoRewind': (sid: string) => ChangedFile[];
  /** What that would change. Empty once the conversation has gone on. */
  'agent:undoableFiles': (sid: string) => ChangedFile[];
  /** The files that are not as these turns, oldest first, have left them. */
  'agent:differingFiles': (sid: string, turns: string[]) => string[];

  /** What ran in the background for the conversation until the application ended, and its model has not heard of. */
  'agent:endedWork': (sid: string) => string[];
  'agent:forgetEndedWork': (sid: string) => void;
  'agent:bgJobs': (sid?: string) => BgJob[];
  'agent:bgKill': (sid: string, id: string) => void;
  /** The last lines, 200 unless told otherwise. */
  'agent:bgOutput': (sid: string, id: string, lines?: number) => string;

  /** Stores the change, if one is given. */
  'agent:sandbox': (change?: Partial<SandboxSettings>) => SandboxStatus;
  'agent:dirsExist': (folders: string[]) => Record<string, boolean>;

  'agent:bareConfig': () => BareInfo;
  'agent:setBareConfig': (change: Partial<BareConfig>) => BareInfo;
  'agent:bareProfile': (change: BareProfileChange) => BareInfo;
  'agent:addBarePlugin': () => BareInfo;
}

export const rights: Rights<WorkspaceRequests> = {
  'workspace:get': 'view',
  'workspace:choose': 'operate',
  'workspace:reset': 'operate',
  'workspace:files': 'view',
  'workspace:readImage': 'view',
  'agent:turnFiles': 'view',
  'agent:turnDiff': 'view',
  'agent:otherTurns': 'view',
  'agent:editedFiles': 'view',
  'agent:copyTurnFiles': 'operate',
  'agent:rewindFiles': 'operate',
  'agent:endedWork': 'view',
  'agent:forgetEndedWork': 'operate',
  'agent:undoRewind': 'operate',
  'agent:undoableFiles': 'view',
  'agent:differingFiles': 'view',
  'agent:bgJobs': 'view',
  'agent:bgKill': 'operate',
  'agent:bgOutput': 'view',
  'agent:sandbox': (change) => (change ? 'approve' : 'view'),
  'agent:dirsExist': 'view',
  'agent:bareConfig': 'view',
  'agent:setBareConfig': 'approve',
  'agent:bareProfile': 'operate',
  'agent:addBarePlugin': 'approve',
};

export interface WorkspaceEvents {
  'agent:bgChanged': [];
}
