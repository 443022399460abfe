import type { BotChat, BotEvent, PendingCard } from './chats.ts';
import type { BotCard, BotConfig, BotId, BotMemory, HostId } from './files.ts';
import type { RulesView } from './rules.ts';
import type { BotRoutine } from './runs.ts';

export type HostStatus = 'ok' | 'stopped-all' | 'safe-mode';

export interface HostSettings {
  name: string;
  /** This computer is there to run bots. */
  dedicated: boolean;
  notify: { needsYou: boolean; result: boolean; problem: boolean };
  auditDays: number;
}

export interface BotLimits {
  /** How long a run that nobody watches waits for an answer. */
  approvalExpiryMin: number;
  routine: { maxRunsPerHour: number; failStreakPause: number; minEveryMin: number };
}

export interface HostSummary {
  running: number;
  pending: number;
  status: HostStatus;
  open: number;
  routines: number;
  dueSoon: boolean;
  dedicated: boolean;
  expiring: number;
}

export type BotPhrase =
  'on-screen' | 'needs-you' | 'screen-busy' | 'working' | 'queued' | 'waiting-computer' | 'paused';

/** A bot as clients list it. */
export interface BotListEntry {
  bot: BotCard;
  mine: boolean;
  config?: BotConfig;
  /**
   * Nobody runs the bot: `given` away by this computer and not taken yet, or `offered` in the library by another one to
   * whoever has the code.
   */
  handover?: 'given' | 'offered';
  state: { runs: number; phrase?: BotPhrase; detail?: string };
}

export type ScreenHolder = 'bot' | { device: string; client: string; name?: string };

export interface ScreenState {
  botId: BotId;
  status: 'asleep' | 'starting' | 'live' | 'error';
  holder: ScreenHolder;
  size: { w: number; h: number };
  tabs: { id: string; url: string; title: string }[];
  active?: string;
  lastAt?: number;
  /** The run that uses it. */
  busy?: string;
  error?: string;
}

export type HostEventBody =
  | { t: 'event'; botId: BotId; ev: BotEvent }
  /** `drop` counts the streamed characters before it that are void, since their reply broke off and comes anew. */
  | { t: 'delta'; chatId: string; text: string; drop?: number; at: number }
  | ({ t: 'bot'; fresh?: true } & BotListEntry)
  | { t: 'bot.removed'; id: BotId }
  | { t: 'chat'; chat: BotChat }
  | { t: 'chat.removed'; botId: BotId; chatId: string }
  | { t: 'routine'; routine: BotRoutine }
  | { t: 'routine.removed'; id: string }
  | { t: 'memory'; memory: BotMemory }
  | { t: 'screen'; state: ScreenState }
  | { t: 'rules'; view: RulesView }
  | { t: 'host'; state: HostStatus };

/** Numbered through the whole host; 0 for streamed text, which is never sent again. */
export type HostEvent = HostEventBody & { seq: number };

export interface HostSnapshot {
  bots: BotListEntry[];
  chats: BotChat[];
  routines: BotRoutine[];
  pending: PendingCard[];
  seq: number;
  host: HostStatus;
  rulesBroken?: { at: number; why: 'missing' | 'key' | 'mac' };
  screens?: ScreenState[];
}

export type RpcErrorCode =
  | 'invalid'
  | 'unknown-method'
  | 'internal'
  | 'not-found'
  | 'conflict'
  | 'rules-full'
  | 'not-mine'
  | 'offline'
  | 'revoked'
  | 'unsure';

export interface RpcRequest {
  method: string;
  params?: unknown;
}

export type RpcResponse =
  { ok: true; result?: unknown } | { ok: false; error: { code: RpcErrorCode; message: string } };

export interface ClientInfo {
  name: string;
  kind: 'window' | 'remote' | 'client';
  caps: string[];
}

export interface HostRef {
  id: HostId;
  name: string;
}
