// Moving a conversation, with its history, between the engines and the hub's shells.
import type { ShellId } from './corvash.ts';
import type { PrivacyHit } from './corvash-events.ts';
import type { OpResult } from './corvash-turns.ts';
import type { Rights } from './rights.ts';

export interface HubSource {
  shell: ShellId;
  /** May be empty beside a `record`: the chat has moved to this shell and has not sent anything yet. */
  session: string;
  /** The chat's messages as the window shows them. They stand in for a shell's history that can't be read. */
  record?: unknown[];
}

export interface ZazeduzSource {
  /** With `engine` "pro" and no transcript, the main process reads it from Dudor's session. */
  zazeduz: { transcript?: unknown[]; project?: string; id?: string; engine?: string };
}

export type TransferSource = HubSource | ZazeduzSource;

export interface TransferReq {
  sid: string;
  /** The project folder. */
  root: string;
  from: TransferSource;
  /** A shell, or "zazeduz" for Revazez. */
  to: string;
  /** An existing session of the target to append to. Refused from a window. */
  into?: string;
  readOnly?: boolean;
  /** The new chat, which continues after a portable transfer, and after any transfer from Revazez or Dudor. */
  as?: string;
  /** The target's model, whose context window sizes a handoff. */
  model?: string;
}

export type Blocked = 'readOnly' | 'wsl' | 'noCwd' | 'noSession';

export interface TargetOption {
  shell: string;
  name: string;
  /** `session` can be resumed by the target; `portable` is text that goes with the first message. */
  mode: 'session' | 'portable';
  ok: boolean;
  reason?: 'same' | 'unavailable';
  /** Why a shell that could take a session file gets text. */
  fallback?: 'version' | 'versionUnknown';
  version?: string;
}

export interface CanTransfer {
  ok: boolean;
  reason?: Blocked;
  targets: TargetOption[];
}

export interface HandoffInfo {
  /** All of the source's text is inside. */
  complete: boolean;
  turns: number;
  /** The turns that only the directory names; the model can read them with a tool. */
  listed: number;
  tokens: number;
  budget: number;
  /** Appended to the session at once, instead of going with the next message. */
  injected?: true;
  /** The items that are new to a resumed session. */
  items?: number;
  clipped?: number;
  /** The chat's shell sessions that could not be read. */
  missing?: number;
}

/** What has not reached the target. */
export interface Lost {
  thinking: number;
  injected: number;
  sidechain: number;
  imagesDropped: number;
  compacted: number;
  encryptedSummaries: number;
  orphanResults: number;
  unknownRows: number;
  reminders: number;
  /** By tool, the calls that arrive as text. */
  degradedTools?: Record<string, number>;
  truncatedOutputs?: number;
  missingResults?: number;
  imagesOverLimit?: number;
  /** Texts in which a token or password was masked. */
  redacted?: number;
}

export type FallbackReason = 'version' | 'versionUnknown' | 'provider' | 'noWriter';

export type TransferNote =
  | ('nonPublicFormat' | 'crossVendor' | 'sourceRecent' | 'sourceUntested' | 'toolsAsText')
  | ('branched' | 'compacted' | 'fromRecord' | 'historyMissing' | 'noCheckpoints')
  | `portableFallback:${FallbackReason}`;

/** `resume` goes back into a session that the chat has used before, with only what that has not seen. */
export type TransferMode = 'session' | 'inject' | 'portable' | 'zazeduz' | 'resume';

export interface TransferCard {
  /** The handle for undo. Only `session` and `inject` have one. */
  id?: string;
  mode: TransferMode;
  from: {
    kind: 'shell' | 'zazeduz';
    shell?: ShellId;
    name?: string;
    session?: string;
    version?: string;
    versionTested?: boolean;
    branched?: true;
    compactedSession?: true;
    /** The source was the window's record. */
    record?: true;
  };
  to: {
    shell: string;
    name: string;
    session?: string;
    file?: string;
    version?: string;
    versionTested: boolean;
    provider?: string;
  };
  counts: { items: number; messages: number; shellCalls: number; userTurns: number; writtenLines?: number };
  lost: Lost;
  portable?: Omit<Portable, 'text'>;
  handoff?: HandoffInfo;
  notes: TransferNote[];
  /** When the source was read. */
  snapshotAt: number;
  sourceModifiedAt?: number;
  createdAt: number;
  /** A repeated request got the earlier result, and nothing was written. */
  reused?: true;
  privacy?: PrivacyHit[];
}

export interface Portable {
  text: string;
  tokens: number;
  /** The turns that were left to the directory. */
  omitted: number;
  total: number;
}

export interface ZazeduzUiMsg {
  role: 'user' | 'assistant';
  text: string;
  /** `at` is the place in the text where each was called. */
  tools: { id: string; name: string; status: 'ok' | 'err'; detail: string; at: number }[];
}

/** A new Revazez conversation, which the window writes into the library. */
export interface ZazeduzChatData {
  messages: ZazeduzUiMsg[];
  transcript: unknown[];
  turns: number;
}

export interface TransferDone {
  ok: true;
  mode: TransferMode;
  chat?: ZazeduzChatData;
  /** The target's session: new, appended to or resumed. */
  session?: string;
  portable?: Portable;
  /** What goes out ahead of the chat's next message. */
  handoffText?: string;
  card: TransferCard;
}

export type TransferFailure = {
  ok: false;
  error: string;
  code?: Blocked | 'same' | 'as' | 'empty' | 'privacy' | 'exists' | 'verify';
};

export type TransferResult = TransferDone | TransferFailure;

export interface UndoReq {
  id: string;
  /** Deletes a session that the target has continued. */
  force?: boolean;
  /** The chat that is shown now. */
  sid?: string;
}

export type UndoResult =
  | { ok: true; removed: boolean /** The session that the chat used before. */; restore?: Omit<HubSource, 'record'> }
  | { ok: false; error: string; code?: 'continued' | 'unknown' | 'unsafe' | 'notUndoable' };

export interface CorvashTransferRequests {
  /** `sid` is needed for a Dudor source. */
  'corvash:canTransfer': (
    request: Pick<TransferReq, 'root' | 'from' | 'readOnly'> & { sid?: string },
  ) => CanTransfer | Extract<OpResult, { ok: false }>;
  'corvash:transfer': (request: Omit<TransferReq, 'into'>) => TransferResult;
  'corvash:transferUndo': (request: UndoReq) => UndoResult;
  /** The chat's transfers that have not been undone. */
  'corvash:transferLedger': (request: { sid: string }) => TransferCard[];
}

export const rights: Rights<CorvashTransferRequests> = {
  'corvash:canTransfer': 'view',
  'corvash:transfer': 'never',
  'corvash:transferUndo': 'never',
  'corvash:transferLedger': 'view',
};
