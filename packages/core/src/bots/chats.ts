import type { ScheduleSpec, Usage } from '../channels/index.ts';
import type { BotId, RunId } from './files.ts';
import type { RuleMatch } from './rules.ts';

export interface ChatRef {
  botId: BotId;
  chatId: string;
}

/** What the owner has written while the bot was at work. */
export interface QueuedWords {
  /** That of the message, given by the page that sent it. */
  id: string;
  text: string;
  images?: string[];
  files?: string[];
}

export interface BotChat {
  id: string;
  botId: BotId;
  kind: 'chat' | 'group' | 'routine-run';
  title: string;
  preview?: string;
  /** ISO dates. */
  created: string;
  updated: string;
  lastSeq: number;
  attention?: 'unread' | 'needs-you';
  /** The bots of a group. */
  members?: BotId[];
  /** The chat whose tasks another bot hands over here. */
  asker?: ChatRef;
  /** The chats in which other bots still work for this one. */
  helpers?: ChatRef[];
  routineId?: string;
  /** A routine's run that had nothing new. */
  quiet?: true;
  archived?: true;
  pinned?: true;
  /** By its owner, who hasn't written since. */
  stopped?: true;
  /** Told to clients, and stored with the host's inbox alone. The oldest stands first. */
  queued?: QueuedWords[];
  /** Up to here the owner's runs have been told of routine results. */
  routineSeq?: number;
  importSeq?: number;
}

export type BotUsage = Usage;

export type RunStatus =
  'queued' | 'running' | 'waiting-computer' | 'paused' | 'interrupted' | 'done' | 'failed' | 'cancelled' | 'expired';

export type ToolStatus = 'run' | 'ok' | 'err' | 'blocked';

export interface BotTodo {
  content: string;
  status: string;
}

export interface BotWidget {
  id: string;
  title: string;
  fallback: string;
  [field: string]: unknown;
}

export interface ToolLine {
  t: 'tool';
  id: string;
  name: string;
  status: ToolStatus;
  detail?: string;
  /** Not carried out, but left as a draft. */
  draft?: true;
}

export type SubEvent =
  | { t: 'text'; text: string }
  | ToolLine
  | { t: 'state'; running: boolean; kind?: string; bg?: true }
  | { t: 'usage'; usage: BotUsage }
  | { t: 'error'; message: string };

export type BotLineBody =
  | {
      t: 'user';
      text: string;
      /** The message's id, if the page that sent it gave one. */
      id?: string;
      images?: string[];
      files?: string[];
      auto?: string;
      from?: string;
      /** Where another bot wrote it. */
      open?: ChatRef;
      /** For each task that other bots give back in it: why it was not finished, or nothing. */
      unfinished?: string[];
    }
  | { t: 'text'; text: string }
  | ToolLine
  | { t: 'usage'; usage: BotUsage }
  | { t: 'card'; card: BotChatCard }
  | { t: 'card_update'; cardId: string; patch: Record<string, unknown> }
  | { t: 'run'; status: RunStatus; reason?: string }
  | {
      t: 'line';
      text: string;
      icon?: string;
      open?: ChatRef;
      /** The delegated conversation that the line tells of. */
      zarize?: string;
      /** That conversation is at work on it. */
      working?: true;
      receipt?: string;
    }
  | { t: 'error'; message: string }
  | { t: 'sub'; parent: string; ev: SubEvent }
  | { t: 'todos'; todos: BotTodo[] }
  | { t: 'widget'; call: string; widget: BotWidget }
  | { t: 'widget_state'; id: string; state?: Record<string, unknown>; h?: number };

/** A line as whoever writes it gives it: the host numbers it and adds the time. */
export type NewBotLine = BotLineBody & { runId?: RunId; bot?: BotId };

/** One stored line of a chat. */
export type BotEvent = NewBotLine & { seq: number; at: number; chatId: string };

interface CardBase {
  id: string;
  runId?: RunId;
  callId?: string;
  status: string;
  tags?: string[];
  expiresAt?: number;
}

export interface QuestionStep {
  text: string;
  options: string[];
  multi?: true;
  /** The owner may write an answer of their own. */
  own?: true;
  /** It may stay without an answer. */
  optional?: true;
}

export interface RoutineDraft {
  botId: BotId;
  name: string;
  prompt: string;
  spec: ScheduleSpec;
  enabled: boolean;
  allow: { hosts: string[]; sets: string[] };
}

/** A message that waits for the owner to send it. */
export interface OutboundDraft {
  botId: BotId;
  chatId: string;
  runId: RunId;
  callId: string;
  channel: string;
  server: string;
  tool: string;
  args: Record<string, unknown>;
  /** Dotted paths into the arguments; only what has one may be edited. */
  fields: { to?: string; subject?: string; body?: string };
  to: string[];
  subject?: string;
  body: string;
  /** What the card warns of. */
  tags?: string[];
}

export interface ApprovalCard extends CardBase {
  kind: 'approval';
  title: string;
  detail: string;
  /** The call's arguments as the tool gets them, where `detail` puts them into words. */
  raw?: string;
  choices: ('once' | 'chat' | 'always' | 'deny')[];
  ruleId?: string;
  /** What "always" would add. */
  rule?: { text: string; match: RuleMatch };
}

/** What a bot hands to its owner: a file, or a page to be looked at. */
export type FileCard = CardBase &
  (
    | { kind: 'file'; path: string; size: number }
    | { kind: 'page'; path: string; title?: string; supersededBy?: string }
  );

export type BotChatCard =
  | ApprovalCard
  | (CardBase & {
      kind: 'question';
      steps: QuestionStep[];
      /** The connector that asks, in whose words all of this is. */
      from?: string;
      detail?: string;
      /** What is wrong with the last answer. */
      error?: string;
    })
  | (CardBase & { kind: 'routine-proposal'; draft: RoutineDraft })
  | (CardBase & { kind: 'bot-update'; field: string; before: string; after: string })
  | (CardBase & { kind: 'skill-proposal'; name: string; description: string; body: string; before?: string })
  /** Asks whether to go on beyond a limit. This version's bots have none; cards of others' come by sync. */
  | (CardBase & { kind: 'budget'; scope?: string; unit?: string; used?: number })
  | (CardBase & {
      kind: 'uncertain';
      tool: string;
      target?: string;
      /** The call's arguments, so that nobody has to look up what was sent or paid. */
      detail?: string;
    })
  | (CardBase & { kind: 'computer'; why: string; task: string; screenId: string; url?: string; host?: string })
  | (CardBase & {
      kind: 'secret';
      screenId: string;
      gen: number;
      ref: number;
      tab?: string;
      el?: unknown;
      url?: string;
      site: string;
      field?: string;
    })
  | (CardBase &
      Omit<OutboundDraft, 'botId' | 'chatId'> & {
        kind: 'draft';
        /** The chat of the run that wrote it. */
        runChat: string;
        at: number;
        error?: string;
        sentBy?: string;
      })
  | (CardBase & {
      kind: 'routine';
      routineId: string;
      summary: string;
      /** The chat of the run. Cards of earlier versions lack this and what follows. */
      runChat?: string;
      /** When it began, and what it has cost. */
      began?: number;
      usd?: number;
      /** Why it failed. */
      error?: string;
      /** What it has done, in the host's words, where the summary is the bot's own. */
      acted?: string[];
      /** When its routine was switched off because of it. */
      stopped?: number;
    })
  | FileCard;

/** A card that waits for the owner, with its place. */
export interface PendingCard {
  botId: BotId;
  chatId: string;
  card: BotChatCard;
}

/** Tells a bot's tool entry from another's; `wait` while a card about it is open. */
export interface BotToolEntry {
  id: string;
  name: string;
  status: ToolStatus;
  detail?: string;
  draft?: true;
  wait?: true;
  widget?: BotWidget & { state?: Record<string, unknown>; h?: number };
  sub?: BotSubAgent;
}

export interface BotSubAgent {
  text: string;
  tools: BotToolEntry[];
  running?: boolean;
  kind?: string;
  bg?: true;
  usage?: BotUsage;
  error?: string;
}

/** A message as the views show it, folded from stored lines. */
export type BotMessage =
  | {
      role: 'user';
      text: string;
      tools: [];
      at: number;
      from?: string;
      images?: string[];
      files?: string[];
      auto?: string;
      open?: ChatRef;
      unfinished?: string[];
    }
  | { role: 'line'; text: string; at: number; icon?: string; zarize?: string; working?: true; open?: ChatRef }
  | BotAnswer;

export interface BotAnswer {
  role: 'assistant';
  text: string;
  tools: BotToolEntry[];
  at: number;
  bot?: BotId;
  runId?: RunId;
  run?: { status: RunStatus; reason?: string };
  /** Length of the stored part of `text`; the rest is a streamed tail. */
  live?: number;
  /** Where in `text` a new block begins. */
  segs?: number[];
  usage?: BotUsage;
  error?: string;
  todos?: BotTodo[];
  cards?: BotChatCard[];
}
