import type { ModelRef, ScheduleSpec } from '../channels/index.ts';
import type { BotChatCard, BotUsage, QueuedWords, RunStatus } from './chats.ts';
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
  /** Where the owner didn't let the bot go. */
  refusedHosts?: string[];
  /** Acts of which nobody knows whether they took place, as `deedsOf` marks them. Doing one again is always asked about. */
  doubtful?: string[];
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

/** Something for a chat's bot to go on with: the end of a background command, or another agent's report. */
export interface BotWake {
  id: string;
  kind: 'wake';
  botId: BotId;
  chatId: string;
  /** The run that it continues. */
  resumeOf: RunId;
  text: string;
  taint?: TaintEntry;
  /** Told by a line of its own, so that the run needs none. */
  zarizeReport?: true;
  at: number;
}

/** A member's turn to speak in a group. */
export interface GroupTurn {
  id: string;
  kind: 'turn';
  botId: BotId;
  chatId: string;
  /** What the owner has said to the member; nothing when another member has called on it. */
  said: string[];
  /** The id of that message, where its sender gave one. */
  message?: string;
  /** The owner's device. */
  from?: string;
  /** The member that called on this one. */
  by?: BotId;
  /** How many turns members had asked for since the owner last spoke, this one included. */
  count: number;
  at: number;
}

/** Waits until the bot has time for it. */
export interface OwnerMessage extends QueuedWords {
  kind: 'message';
  botId: BotId;
  chatId: string;
  /** The owner's device. */
  from: string;
  at: number;
}

/** What waits for a chat until a run has taken it. */
export type InboxItem = HandoffItem | BotWake | GroupTurn | OwnerMessage;

export type HandoffKind = 'request' | 'reply' | 'note';

export interface HandoffItem {
  id: string;
  to: BotId;
  chatId: string;
  text: string;
  from: { botId: BotId; name: string; chatId: string; runId: RunId };
  chain: HandoffChain;
  kind: HandoffKind;
  /** The run that a reply goes on with. */
  resumeOf?: RunId;
  /** Why the task comes back undone, for the owner. */
  unfinished?: string;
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
  card: BotChatCard;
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
  /** It has words of a device that may not approve, so whatever else the owner allows, it asks. */
  restricted?: true;
  /** The ledger holds acts of this run. Where it tells of none, it was lost. */
  recorded?: true;
  /** In words, the latest that it has done beyond this computer for good, and where it has changed the library. */
  acted?: string[];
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
  /** What it has taken out of its chat's inbox. */
  inbox?: string[];
  pause?: RunPause;
  crashes?: number;
  quarantined?: number;
}

export interface BotRoutineRun {
  at: number;
  hostId: HostId;
  chatId: string;
  status: 'running' | 'ok' | 'quiet' | 'error' | 'expired' | 'interrupted' | 'skipped';
  /** Of a run that was skipped. */
  why?: 'late' | 'hourly' | 'busy';
  usd: number;
  tokens: number;
  scheduledAt?: number;
  /** The last run of the chat that the cost counts. */
  runId?: RunId;
  test?: true;
  error?: string;
  /** When it is tried again, as its model couldn't be reached and it had done nothing. */
  again?: number;
  /** It has failed for good, and only since its model couldn't be reached. */
  unreached?: true;
  /** What the chat says of connectors that could not be reached for it. */
  missing?: string;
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
  /** An ISO date. */
  created: string;
  /** A bot proposed it after reading outside content, so its prompt is not the owner's words. */
  afterWeb?: true;
  /** 0 when it will not run again. */
  next: number;
  runs: BotRoutineRun[];
  failStreak?: number;
}
