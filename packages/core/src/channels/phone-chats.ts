// How a paired phone reads the computer's Zarize chats, and has the computer run those on outside shells.
import type { PermMode } from './approvals.ts';
import type { HarnessOpts, ShellId } from './corvash.ts';
import type { Rights } from './rights.ts';

/** What a phone may choose of a shell. The session, the program and its settings stay with the computer. */
export interface RemoteKvrChoice extends HarnessOpts {
  shell: ShellId;
  model?: string;
  effort?: string;
}

/** No phone asks for full access. */
export type RemoteKvrPerm = Exclude<PermMode, 'bypass'>;

/** The last three name a queued message by its id, which is sent in place of a text. */
export type RemoteKvrMode = 'steer' | 'followUp' | RemoteQueueChange;
/** `resume` lets the paused queue go on that begins with the message. */
export type RemoteQueueChange = 'promote' | 'withdraw' | 'resume';

export interface RemoteKvrSettings {
  /** The shell's session that the phone believes the chat has. */
  expectedSession: string;
  harness?: RemoteKvrChoice;
  perm?: RemoteKvrPerm;
}

export interface RemoteKvrUpdate extends RemoteKvrSettings {
  mode?: RemoteKvrMode;
}

/** The computer has stored the message, or applied the change. The turn itself may take much longer. */
export interface RemoteKvrAccepted {
  accepted: true;
}

export interface RemoteKvrMoved extends RemoteKvrAccepted {
  /** The chat that goes on; its shell is `zazeduz` where a built-in engine runs it. */
  chat: string;
  shell: string;
  name?: string;
  /** The undo has deleted the chat that the transfer had made. */
  removed?: true;
}

/** A chat in the phone's list. `text` holds the passages that were found. */
export interface RemoteChatRow {
  id: string;
  text: string;
  title?: string;
  updated?: string;
  project?: string;
  music?: string;
  pinned?: boolean;
  archived?: boolean;
  engine?: string;
  mode?: string;
  shell?: string;
  side?: boolean;
  parent?: string;
}

/** A `command` is an id that the phone makes for each message and repeats when it sends it again. */
export interface PhoneChatRequests {
  /** A chat's file without its transcript, which the next turn of the chat will know; null without such a file. */
  'remote:openChat': (chat: string) => Record<string, unknown> | null;
  'remote:chatList': (query?: string) => RemoteChatRow[];
  'remote:startKvrChat': (
    chat: string,
    project: string,
    text: string,
    command: string,
    harness: RemoteKvrChoice,
    perm: RemoteKvrPerm,
  ) => RemoteKvrAccepted;
  'remote:replyKvrChat': (chat: string, text: string, command: string, update?: RemoteKvrUpdate) => RemoteKvrAccepted;
  'remote:updateKvrChat': (chat: string, update: RemoteKvrSettings) => RemoteKvrAccepted;
  'remote:transferKvrChat': (
    chat: string,
    to: string,
    command: string,
    change: { expectedSession?: string },
  ) => RemoteKvrMoved;
  'remote:undoKvrTransfer': (
    chat: string,
    command: string,
    change: { transferId: string; force?: boolean },
  ) => RemoteKvrMoved;
}

export const rights: Rights<PhoneChatRequests> = {
  'remote:openChat': 'view',
  'remote:chatList': 'view',
  'remote:startKvrChat': 'operate',
  'remote:replyKvrChat': 'operate',
  'remote:updateKvrChat': 'operate',
  'remote:transferKvrChat': 'operate',
  'remote:undoKvrTransfer': 'operate',
};
