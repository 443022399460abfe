import type { QueueChange, Waiting } from '../conversations/index.ts';
import type { TranscriptEntry } from './agent.ts';
import type { Rights } from './rights.ts';

/** The state of one conversation as a window publishes it. Its other fields are the session's, null where cleared. */
export interface Wire {
  /** The publishing page. */
  sender: string;
  /** The sender's count of its wires for this conversation, and the one that a delta builds on. */
  ver: number;
  base: number;
  /** `full` replaces all messages, `delta` those from index `from` on. */
  mode: 'full' | 'delta';
  from: number;
  msgs: unknown[];
  /** The fields that the sender itself changed, `messages` among them. Without it the wire is the whole state. */
  touched?: string[];
  /** The fields that the receivers keep as they have them, since the sender may not set them. */
  keeps?: string[];
  [field: string]: unknown;
}

/** What a window has missed. `rev` is the conversation's current number in the journal. */
export type Since =
  | { rev: number; same: true }
  | { rev: number; wires: { rev: number; wire: Wire }[] }
  | { rev: number; snapshot: Wire }
  | { rev: 0; none: true };

/** What the user did to a conversation that another window holds. */
export type ChatOp = { type: 'stopped' } | { type: 'deleted' } | ReviewAction;

/** What the user does with the reading assistant's proposals. */
export type ReviewAction =
  { type: 'toggle'; id: string } | { type: 'all'; selected: boolean } | { type: 'apply' } | { type: 'discard' };

/** The short fields of a chat file as it holds them, unchecked, and how its first message begins. */
export type ChatHead = Partial<
  Record<
    | ('id' | 'title' | 'updated' | 'project' | 'pinned' | 'archived' | 'side' | 'parent' | 'music' | 'opening')
    /** `mode` is that of Zarize, `shell` the one of the hub. */
    | ('engine' | 'mode' | 'shell'),
    unknown
  >
>;

export interface ChatPart {
  /** The file as JSON with an empty list of messages. */
  fields: string;
  /** What stands in that list, in pieces: the parts of a text are read several times faster than the whole. */
  messages: Uint8Array[];
}

export interface ChatFront extends ChatPart {
  version: string;
}

/** A conversation for its file, without the model's history, which the main process has. */
export interface ChatToSave {
  /** All short fields, as a JSON record. */
  fields: string;
  /** The first messages stay as they are in the file of that version. */
  kept?: { count: number; version: string };
  /** All others, as a JSON list. */
  messages: Uint8Array;
  /**
   * What the page knows of the file, where it sends all messages: when that was saved, and the questions in it. What other
   * pages have saved since then is joined with its own. Two may save in the same millisecond: the version, where the page
   * knows it, tells them apart.
   */
  base?: { updated?: string | undefined; version?: string | undefined; known: string[]; running: boolean };
  /** Added to the history where that lacks its turn. */
  question?: TranscriptEntry;
  /** Leaves the history as it is in the file. */
  keepHistory?: boolean;
}

/** What the file says now, since another page had saved it too. */
export interface JoinedChat {
  version: string;
  messages: unknown[];
}

/** Each of the first three reaches every other window. */
export interface ChatRequests {
  'chat:publish': (key: string, state: Wire) => void;
  /** Asks the window that holds the conversation for its whole state. */
  'chat:request': (key: string) => void;
  'chat:op': (key: string, action: ChatOp) => void;
  /**
   * What waits for the conversation's turn. Null while nobody has said anything of it. Where it is `atRest`, the file knows
   * better once another computer has written that.
   */
  'chat:queue': (key: string, atRest?: boolean) => Waiting[] | null;
  /** Gives the ids of those that this takes off and no other page has before, also of what never stood there. */
  'chat:changeQueue': (key: string, change: QueueChange) => string[];
  'chat:since': (key: string, rev: number) => Since;
  /** What `chat:windows` last told. */
  'chat:windowCount': () => number;
  /** Takes ids of unsent messages for the caller's message box, and gives those that no other device has in its own. */
  'chat:claimUnsent': (ids: string[]) => string[];
  /** Takes library paths of chat files. Null for one that can't be read. */
  'chat:heads': (paths: string[]) => (ChatHead | 'damaged' | null)[];
  /** A large chat file without its transcript, which `agent:loadFile` then takes; else null. */
  'chat:front': (path: string) => ChatFront | null;
  /** The last messages of a very large chat file, to show while all of it is read; else null. */
  'chat:end': (path: string) => ChatPart | null;
  /** Writes the chat file, the history included, and gives its version. Null when it holds no longer what it should. */
  'chat:save': (key: string, path: string, chat: ChatToSave) => string | JoinedChat | null;
}

export const rights: Rights<ChatRequests> = {
  'chat:publish': 'operate',
  'chat:request': 'operate',
  'chat:op': 'operate',
  'chat:queue': 'view',
  'chat:changeQueue': 'operate',
  'chat:since': 'view',
  'chat:windowCount': 'view',
  'chat:claimUnsent': 'operate',
  'chat:heads': 'view',
  'chat:front': 'view',
  'chat:end': 'view',
  'chat:save': 'operate',
};

export interface ChatEvents {
  'chat:state': [key: string, state: Wire, rev?: number];
  'chat:request': [key: string];
  'chat:op': [key: string, action: ChatOp];
  /** What waits now, also to the page that has changed it. */
  'chat:queue': [key: string, queue: Waiting[]];
}
