import type { BotChatCard, BotId, BotRun, BotUsage, HostId, NewBotLine, RunId } from '@lumivane/core/bots';
import type { ModelRef, ThinkingLevel } from '@lumivane/core/channels';
import type { Message, UserMessage } from '../../messages/index.ts';
import type { Memories } from '../files/index.ts';

/** The open library: its key in the host's own folders, and its root. */
export interface VaultRef {
  key: string;
  root: string;
}

export interface BatchEntry {
  callId: string;
  state: 'done' | 'skipped' | 'pending';
}

/** All that a run needs to go on after any number of restarts. */
export interface RunCheckpoint {
  v: 1;
  runId: RunId;
  fence: number;
  systemPrompt: string;
  model: ModelRef;
  thinkingLevel: ThinkingLevel;
  messages: Message[];
  pendingCallId?: string;
  batch: BatchEntry[];
  at: number;
  /** Key of the action that the owner was asked about: another one is not what they allowed. */
  pendingKey?: string;
  /** Facts that the action was judged by, for tools that act on what was shown. */
  pendingFacts?: unknown;
  mcpUsed: string[];
  /** What the bot knew of earlier chats when it stopped. */
  memories?: Memories;
}

/** What becomes of a call that waited. */
export type PauseResolution =
  | { kind: 'allow'; grant?: 'chat' | 'always'; ruleBots?: 'all' | BotId[] }
  | { kind: 'deny' | 'expired' | 'cancelled' }
  | { kind: 'result'; text: string; isError?: boolean }
  /** The owner's decision on a proposal, still to be carried out. */
  | { kind: 'proposal'; answer: Record<string, unknown> & { choice: string } }
  /** No new answer: the result comes from the ledger. */
  | { kind: 'continue' };

/** The owner's answer, stored before anything follows from it. */
export interface StoredAnswer {
  cardId: string;
  callId: string;
  resolution: PauseResolution;
  card: BotChatCard;
  /** How the card changes with the answer; the chat's line follows. */
  patch: Record<string, unknown>;
  by: string;
  at: number;
}

export interface RunFile {
  run: BotRun;
  checkpoint?: RunCheckpoint;
  /** The run has its chat: its conversation is the newest, and the chat's transcript is still to follow. */
  joined?: true;
  /** What the run was told and has not taken into its conversation yet. */
  told?: UserMessage[];
  /** The line that shows what the run was told, should the chat not have it yet. */
  line?: NewBotLine;
  answer?: StoredAnswer;
  /** Why the run ended, or was interrupted: what was stopped from outside goes on by itself later. */
  reason?: string;
}

/** A stored run without its conversation, which may be long. */
export type RunHead = Omit<RunFile, 'checkpoint'> & { hasCheckpoint: boolean };

/** An intent without an outcome: the call may or may not have had its effect. */
export type EffectRecord =
  | {
      k: 'intent';
      runId: RunId;
      callId: string;
      key: string;
      tool: string;
      target: string;
      at: number;
      /** Nothing is sent: the message is left for the owner. */
      draft?: true;
    }
  | { k: 'outcome'; runId: RunId; callId: string; ok: boolean; at: number };

export interface UsageRow {
  at: number;
  botId: BotId;
  chatId?: string;
  runId?: RunId;
  model?: ModelRef;
  usage: BotUsage;
}

export interface AuditEvent {
  at: number;
  hostId: HostId;
  by: string;
  k: string;
  botId?: BotId;
  runId?: RunId;
  effect?: string;
  verdict?: string;
  args?: unknown;
  prev?: string;
  [field: string]: unknown;
}

export interface AuditQuery {
  before?: number;
  botId?: BotId;
  runId?: RunId;
  effects?: string[];
  verdicts?: string[];
  limit?: number;
}

export type AuditCheck = { ok: true } | { ok: false; file: string; line: number };

/** Which versions of the bots' files the host knows, and which changes from elsewhere wait for the owner. */
export interface EditLedger {
  /** By bot id, a slash and the file's name. */
  hashes: Record<string, string>;
  unconfirmed: { botId: BotId; file: string; at: number }[];
}

export interface ReleasedBot {
  epoch: number;
  to: { id: HostId; name: string };
  at: number;
  nonce: string;
  token: string;
  packed: { chats: number; routines: number; rules: number };
}

export interface PresenceLog {
  lastSeen: number;
  online: boolean;
  [field: string]: unknown;
}

export interface LockResult {
  crashed: boolean;
  crashes: number[];
}

export interface BotNotice {
  kind: 'needs-you' | 'result' | 'problem';
  botId?: BotId;
  chatId?: string;
  title: string;
  body?: string;
}
