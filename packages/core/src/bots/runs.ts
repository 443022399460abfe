import type { ModelRef, ScheduleSpec } from '../channels/index.ts';
import type { BotChatCard, BotUsage, RunStatus } from './chats.ts';
import type { BotId, HostId, RunId } from './files.ts';

/** Something from outside that a run or chat has read. */
export interface TaintEntry {
  kind: string;
  ref?: string;
  at: number;
}

/** What the owner has allowed in one chat, and what that chat has read. */
export interface ChatGrants {
  chatId: string;
  grants: string[];
  okHosts: string[];
  taint: TaintEntry[];
  at: number;
}

/** Where a task that one bot hands to another has been. */
export interface HandoffChain {
  id: string;
  hop: number;
  root: { botId: BotId; chatId: string };
  from?: { botId: BotId; chatId: string; runId: RunId };
  pairs: Record<string, number>;
}

export type HandoffKind = 'request' | 'reply' | 'note';

export interface HandoffItem {
  id: string;
  to: BotId;
  chatId: string;
  text: string;
  from: { botId: BotId; name: string; chatId: string; runId: RunId };
  chain: HandoffChain;
  kind: HandoffKind;
  at: number;
}

export type PauseKind = 'approval' | 'question' | 'takeover' | 'proposal' | 'secret' | 'uncertain';

export interface RunPause {
  kind: PauseKind;
  cardId: string;
  callId: string;
  since: number;
  expiresAt?: number;
  /** The expiry that is held back while a person has the bot's screen. */
  kept?: number;
  /** Whole, so that neither the list of cards nor an answer needs the chat's log. */
  card?: BotChatCard;
}

export interface BotRun {
  id: RunId;
  botId: BotId;
  chatId: string;
  hostId: HostId;
  trigger: string;
  resumeOf?: RunId;
  /** Who began the chain of runs. */
  origin: string;
  unattended: boolean;
  status: RunStatus;
  taint: TaintEntry[];
  ownerSaid: string[];
  routineAllow?: { hosts: string[]; sets: string[] };
  /** Families of actions that the owner refused in this run. */
  denied: string[];
  model: ModelRef;
  usage: BotUsage;
  turns: number;
  toolCalls: number;
  startedAt: number;
  /** Raised by whoever takes the stored run over, so that an older context stops acting. */
  fence: number;
  chain?: HandoffChain;
  handoff?: HandoffKind;
  pause?: RunPause;
  crashes?: number;
  quarantined?: number;
}

export interface BotRoutineRun {
  at: number;
  hostId: HostId;
  chatId: string;
  status: string;
  usd: number;
  tokens: number;
  scheduledAt?: number;
  test?: true;
  error?: string;
}

export interface BotRoutine {
  id: string;
  botId: BotId;
  name: string;
  prompt: string;
  spec: ScheduleSpec;
  enabled: boolean;
  paused?: { why: string; at: number };
  allow: { hosts: string[]; sets: string[] };
  model?: ModelRef;
  /** 0 when it will not run again. */
  next: number;
  runs: BotRoutineRun[];
  failStreak?: number;
}
