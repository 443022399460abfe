import type {
  BotCard,
  BotChatCard,
  BotConfig,
  BotId,
  BotLimits,
  BotRun,
  ChatGrants,
  ChatRef,
  HandoffChain,
  HandoffKind,
  NewBotLine,
  OutboundDraft,
  RulesView,
  RunId,
  RunStatus,
  TaintEntry,
} from '@lumivane/core/bots';
import type { ModelRef } from '@lumivane/core/channels';
import type { PermAction } from '../../guard/index.ts';
import type { ImageBlock } from '../../messages/index.ts';
import type { LoopOptions } from '../../turn/index.ts';
import type {
  BotPorts,
  Gateway,
  RunFile,
  RunFilter,
  RunHead,
  ToolsetPort,
  UsageRow,
  VaultStore,
} from '../ports/index.ts';

export interface RunRequest {
  bot: BotCard;
  config: BotConfig;
  chatId: string;
  /** What starts this run: `owner`, `routine`, `resume`, `handoff`, … */
  trigger: string;
  /** The run that this one continues. */
  resumeOf?: RunId;
  text: string;
  /** For the model. */
  images?: ImageBlock[];
  /** Messages of their own, ahead of `text`. */
  before?: string[];
  /** A device or a bot. */
  from?: string;
  /** What the owner's line holds. */
  shown?: { id?: string; images?: string[]; files?: string[] };
  /** Marks a line that the host wrote in the owner's place. */
  auto?: string;
  /** The chat in which another bot wrote `text`. */
  open?: ChatRef;
  /** What the line says of tasks that come back. */
  unfinished?: string[];
  /** Without a line of the owner's. */
  quiet?: boolean;
  /** The owner's own words that belong to this run. */
  ownerSaid?: string[];
  /** Names what began the run when it was not the owner, such as a routine's id. */
  source?: string;
  routine?: { allow: { hosts: string[]; sets: string[] }; model?: ModelRef };
  /** Where the message came from, when others than its sender had a hand in it. */
  taint?: TaintEntry[];
  /** Routines whose results stand in `before`. */
  routineResults?: string[];
  chain?: HandoffChain;
  handoff?: HandoffKind;
  /** Items of the chat's inbox that this run takes. The stored run names them, so that none is taken twice. */
  inbox?: string[];
}

/** How a run settled. It may go on after `paused` and `interrupted`; every other status is final. */
export interface RunEnd {
  runId: RunId;
  botId: BotId;
  chatId: string;
  status: RunStatus;
  reason?: string;
  /** The bot's last words. */
  text?: string;
}

export interface StartedRun {
  runId: RunId;
  /** Never rejects. */
  done: Promise<RunEnd>;
}

export interface Interjection {
  text: string;
  /** The owner's own words, where the text tells more. */
  said?: string;
  images?: ImageBlock[];
  from?: string;
  shown?: { id?: string; images?: string[]; files?: string[] };
}

export interface OwnerAnswer {
  runId: RunId;
  cardId: string;
  choice: string;
  /** The answering device. */
  by: string;
  /** Lists of texts, one for each question. */
  answers?: unknown;
  /** For whom an "always" counts; absent: this bot. */
  ruleBots?: 'all' | BotId[];
  /** Puts the secret into its field. Without it a secret card is skipped. */
  fill?(): Promise<{ status: 'filled' | 'failed'; result: string }>;
  [extra: string]: unknown;
}

export type AnswerResult =
  | { ok: true; runId?: RunId; done?: Promise<RunEnd> }
  | { ok: false; why: 'not-found' | 'answered' | 'expired' | (string & {}) };

/** The runs of one library. The host keeps the chats, their lines and cards. */
export interface BotRuns {
  /** Resolves once neither the run nor the owner's words can be lost; rejects when they could not be stored. */
  start(request: RunRequest): Promise<StartedRun>;
  /** Says something to a run at work. False when it no longer takes anything in. */
  steer(run: RunId, words: Interjection): Promise<boolean>;
  /** Resolves when the run has ended for good, with the reason where one is given. */
  cancel(run: RunId, reason?: string): Promise<void>;
  /**
   * Ends live runs as `interrupted`. The reason is stored, so that `resumable` finds them after a restart. With `gently`
   * the step at work is finished first.
   */
  halt(runs: readonly RunId[], reason: string, gently?: boolean): void;
  /**
   * Halts the runs of a bot that `botOf` no longer names, and resolves once all they have said and done is stored. Rejects
   * when that could not be.
   */
  leave(bot: BotId, reason: string): Promise<void>;
  /** Those that hold their chat. */
  running(): RunId[];
  /** Stored runs as they stand, even while the disk refuses to take them. */
  get(run: RunId): Promise<RunFile | null>;
  list(filter: RunFilter): Promise<RunFile[]>;
  /** Those that aren't over, or have not left all to their chat yet. */
  open(filter?: RunFilter): Promise<RunHead[]>;
  /** Halts everything, and from now on every run as it starts. */
  stopAll(): void;
  go(): void;
  /**
   * Ends all work in this library, for another one or with the application, and lets nothing begin any more. Resolves once
   * another engine may take over: the runs are stored, or have lost the right to store anything.
   */
  close(): Promise<void>;
  grants(chatId: string, update: (old: ChatGrants | null) => ChatGrants): Promise<ChatGrants>;
  answer(answer: OwnerAnswer): Promise<AnswerResult>;
  /** Nothing when the wait has not expired. Who has waited long enough by a timer need not ask the clock, which may be set back. */
  expire(run: RunId, hasWaited?: boolean): Promise<StartedRun | undefined>;
  /** Holds a card's expiry back while a person has the bot's screen. */
  keep(run: RunId, cardId: string): Promise<boolean>;
  rearm(run: RunId, cardId: string): Promise<boolean>;
  /** Goes on with an interrupted run. */
  resume(run: RunId): Promise<StartedRun | undefined>;
  /** Once at mount, before anything starts: settles what the last process left, and repairs the chats' lines. */
  recover(): Promise<{ run: BotRun; card?: BotChatCard }[]>;
  /** Runs that were halted, or whose answer still has to be carried out: `resume` them when the host works. */
  resumable(bot?: BotId): Promise<BotRun[]>;
}

/** What an owner's answer to a proposal leads to. `text` is for the model. */
export interface ProposalOutcome {
  text: string;
  isError?: boolean;
}

export interface BotRunsOptions {
  ports: Pick<BotPorts, 'host' | 'models' | 'mcp' | 'clock' | 'newId' | 'log'>;
  /** The library's, with its rule book behind the seal. */
  store: VaultStore;
  limits(): BotLimits;
  /** Whether a message comes from a device that may not approve. */
  isRestricted?(from: string): boolean;
  /** As they stand now. A stored run of a bot that isn't here can't go on. */
  botOf(bot: BotId): { bot: BotCard; config: BotConfig } | undefined;
  /**
   * What follows from a run's end, before its `done` resolves. Should the application die meanwhile, `recover` calls it
   * again.
   */
  ended?(end: RunEnd): Promise<void>;
  /** For model requests; `off` sends each once and unwatched. */
  guard?: LoopOptions['guard'];
  /** Whether a person would see at once that a run has failed. */
  isAnybodyThere?(): boolean;
  toolset: ToolsetPort;
  decide: Gateway;
  /** The owner's rules, for the judge. */
  rules(): Promise<RulesView>;
  /**
   * Lines of one chat are written in the order of these calls. False when the line counts, but could not be stored; with
   * `strict` that rejects, and the line doesn't count.
   */
  emit(bot: BotId, chatId: string, line: NewBotLine, strict?: boolean): Promise<boolean>;
  /** Streamed text; `drop` characters before it are void. */
  delta(bot: BotId, chatId: string, text: string, drop?: number): void;
  /** One for each reply of a model. */
  usage?(row: UsageRow): void;
  /** Nothing when the bot may not write drafts. A repeated call for the same `callId` of a run gives no second one. */
  draft(draft: OutboundDraft): Promise<string | undefined>;
  /**
   * Carries out the owner's answer to a question or proposal, and says what the model is to read. After a crash it may be
   * called again for the same card. What it throws refuses the answer, and the card waits on.
   */
  propose(card: BotChatCard, answer: OwnerAnswer, run: BotRun): Promise<ProposalOutcome>;
  /** Adds the narrowest rule that covers the action. Anything but "ok" is only logged. */
  addRule?(action: PermAction, bots: BotId[] | undefined, run: BotRun): Promise<string>;
}
