import type {
  MessagePlace,
  QueueChange,
  Refusal,
  SaidChange,
  TakenChange,
  ToldChange,
  Waiting,
  WholeTalk,
} from '../conversations/index.ts';
import type { Rights } from './rights.ts';

/**
 * The state of one conversation as pages of earlier versions publish it. Its other fields are the session's, null where
 * cleared.
 */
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

/** What such a page has missed. `rev` is the number of the conversation's last change. */
export type Since =
  | { rev: number; same: true }
  | { rev: number; wires: { rev: number; wire: Wire }[] }
  | { rev: number; snapshot: Wire }
  | { rev: 0; none: true };

/** What the user did to a conversation that another window holds. */
export type ChatOp = { type: 'stopped' } | { type: 'deleted' } | { type: 'taken' } | ReviewAction;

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

/** All that a page needs to go on with a conversation. */
export interface TalkNow extends Pick<WholeTalk, 'number' | 'shown'> {
  content: ChatPart;
}

/**
 * What became of a chat file that something else had written: it lies beside, or is a conversation of its own. Or that of the
 * conversation `unsaved` could not be written.
 */
export type SetAside = { kept: string } | { title: string; key: string } | { unsaved: string };

export interface ChatRequests {
  /** Takes what the page has changed in a conversation, and tells the others. */
  'chat:change': (key: string, change: SaidChange) => TakenChange | Refusal;
  /** Null where the page knows the last change, `gone` where the conversation has no file any more. */
  'chat:look': (key: string, known?: number) => TalkNow | 'gone' | null;
  /** Has the conversation's file say all that it is now. False where it was deleted. */
  'chat:save': (key: string, known: number) => boolean | Refusal;
  /** Reaches every other window. */
  'chat:op': (key: string, action: ChatOp) => void;
  /**
   * What waits for the conversation's turn, and what the asking device has to take back since no turn will say it. With
   * `isInFile` the page has seen some in the conversation's file.
   */
  'chat:queue': (key: string, isInFile?: boolean) => Waiting[];
  /** Gives the ids of those that this takes off and no other page has before, also of what never stood there. */
  'chat:changeQueue': (key: string, change: QueueChange) => string[];
  /** Takes messages for the caller's message box, and gives those that nobody has said or taken back before. */
  'chat:takeBack': (key: string, ids: string[]) => string[];
  /** Where messages are that a page has sent. */
  'chat:whereIs': (key: string, ids: string[]) => MessagePlace[];
  /** These three are how pages of earlier versions tell each other of a conversation. */
  'chat:publish': (key: string, state: Wire) => void;
  'chat:request': (key: string) => void;
  'chat:since': (key: string, rev: number) => Since;
  /** Follows a conversation's key in what the device keeps of it: a copy of a library has conversations of the same keys. */
  'chat:libraryMark': () => string;
  /** What `chat:windows` last told. */
  'chat:windowCount': () => number;
  /** Takes library paths of chat files. Null for one that can't be read. */
  'chat:heads': (paths: string[]) => (ChatHead | 'damaged' | null)[];
  /** The last messages of a very large chat file, to show while all of it is read; else null. */
  'chat:end': (path: string) => ChatPart | null;
}

export const rights: Rights<ChatRequests> = {
  'chat:change': 'operate',
  'chat:look': 'view',
  'chat:save': 'operate',
  'chat:op': 'operate',
  'chat:queue': 'view',
  'chat:changeQueue': 'operate',
  'chat:takeBack': 'operate',
  'chat:whereIs': 'operate',
  'chat:publish': 'operate',
  'chat:request': 'operate',
  'chat:since': 'view',
  'chat:libraryMark': 'view',
  'chat:windowCount': 'view',
  'chat:heads': 'view',
  'chat:end': 'view',
};

export interface ChatEvents {
  /** What another page, an agent or the saving has changed. */
  'chat:changed': [key: string, change: ToldChange];
  'chat:aside': [aside: SetAside];
  /** For pages of earlier versions. */
  'chat:state': [key: string, state: Wire, rev?: number];
  'chat:request': [key: string];
  'chat:op': [key: string, action: ChatOp];
  /** What `chat:queue` would give now, also to the page that has changed it. */
  'chat:queue': [key: string, queue: Waiting[]];
}
