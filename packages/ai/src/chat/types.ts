import type {
  Approval,
  AskAnswers,
  AskReq,
  AutoRun,
  ChatTimer,
  CheckpointSummary,
  EgressSource,
  Engine,
  Harness,
  KvGoal,
  KvLimit,
  ModelRef,
  PermMode,
  PrivacyKind,
  PromptImage,
  RunMetrics,
  SessionConfig,
  SessionMode,
  SteerMode,
  ThinkingLevel,
  TransferCard,
  Usage,
  WorkflowEntry,
  WorkflowState,
  WorkingCopy,
} from '@lumivane/core/channels';
import type { Proposal } from '../reading-tools/index.ts';
import type { WidgetRecord } from '../widgets/index.ts';

/** Where the time of one tool call went, in ms. */
export interface ToolTiming {
  /** The model request that asked for the call, and its time to the first token. */
  model?: number;
  ttft?: number;
  tool?: number;
  /** Waiting for the user. */
  user?: number;
  /** Waiting for a phone's screen. */
  ui?: number;
}

/** What a call produced. */
export interface ToolOutput {
  out?: string;
  exit?: number;
  /** Unified diff of the files that the call changed. */
  diff?: string;
  /** Absolute paths of pictures and pages. */
  media?: string[];
  mediaRev?: number;
  /** The end of the output while the command runs. */
  live?: string;
}

/** A report from the background that has not entered the conversation, as earlier versions have kept it. */
export interface Outbox {
  /** Of the message that says it, which is the same whichever page sends it. */
  id?: string;
  text: string;
  display: string;
}

export interface SubagentProgress {
  tools: ToolCall[];
  text?: string;
  kind?: string;
  running?: boolean;
  /** Runs in the background, possibly beyond the turn. */
  bg?: boolean;
  usage?: Usage;
  error?: string;
  stopped?: boolean;
  /** Until it has been wrapped up. */
  copy?: WorkingCopy;
  outbox?: Outbox;
}

/** A Ruzov Azir run, kept on the call that started it. */
export interface WorkflowCard {
  run?: string;
  title: string;
  script?: string;
  startedAt?: number;
  endedAt?: number;
  /** The one that the script entered last. */
  phase?: string;
  state: WorkflowState;
  entries: WorkflowEntry[];
  tokens: number;
  logs: string[];
  scriptErrors: string[];
  attempts?: number;
  outbox?: Outbox;
}

export interface ToolCall {
  id: string;
  name: string;
  status: 'run' | 'ok' | 'err';
  /** It has not begun: a card asks the user first. */
  waits?: true;
  /** It was not carried out, and that is no error. */
  withheld?: 'draft' | 'refused';
  /** The main argument in one line: command, path, query or address. */
  detail?: string;
  /** Length of the message's raw text when the call began. */
  at?: number;
  args?: Record<string, unknown>;
  /** The file that the call touched. */
  path?: string;
  ms?: number;
  t?: ToolTiming;
  kvr?: ToolOutput;
  /** On a workflow's call it holds only the workers' usage. */
  sub?: SubagentProgress;
  wf?: WorkflowCard;
  widget?: WidgetRecord;
}

export interface ApprovalCard extends Approval {
  /** Unique within one run of the main process only: a decided card may share it with a later one. */
  id: number;
  status: 'wait' | 'allow' | 'deny';
  /** What the user wrote with a denial. */
  reason?: string;
  /** Denied because the turn was stopped. */
  stopped?: boolean;
  /** The option or text with which a question was answered in this window. */
  answer?: string;
}

export interface PlanEntry {
  id: string;
  text: string;
  /** `ready` waits for the block's own buttons, `asking` for a card. */
  state: 'writing' | 'asking' | 'ready' | 'approved' | 'keep' | 'rejected';
}

/** An outside shell's question card. */
export interface AskEntry extends AskReq {
  id: string;
  status: 'wait' | 'answered' | 'cancelled';
  /** Nobody waits for it: its answer is the next message. */
  async?: boolean;
  /** Known only where it was answered. */
  answers?: AskAnswers;
}

/** Sensitive content on its way to an outside shell. */
export interface PrivacyPill {
  /** The content is held under this id until the user decides. Without it the pill is a notice. */
  gate?: string;
  source: EgressSource;
  kinds: PrivacyKind[];
  /** It may not be sent anyway. */
  block?: boolean;
  msg?: string;
  key: number;
}

export interface Transfer {
  card?: TransferCard;
  /** The text that goes ahead of the next message. */
  handoff?: string;
  /** Of a conversation that changed its shell in place: the settings that it had. */
  prev?: Harness;
  forkBase?: number;
  /** Of a conversation that the transfer created: the session key of the one that it continues. */
  source?: string;
  /** Files were restored to before it, or the working copy that it began in was left, so it can't be undone. */
  locked?: boolean;
}

/** Why the application sent a message by itself. */
export type AutoSource = true | 'wake' | 'loop' | 'schedule' | 'bot';

/** What a user message shows besides its text. */
export interface Attachments {
  /** Where the pictures lie, relative to the collection's folder in the library. */
  images?: string[];
  /** Paths of uploaded files. */
  files?: string[];
  /** Label of the attached cards. */
  card?: string;
  notes?: AttachedNote[];
  /** What the composer held besides, in its own form, to have it again when the message comes back. */
  chips?: object[];
  /** The id of the widget whose button sent the message. */
  via?: { widget: string };
}

/** A quick note that goes with a message. */
export interface AttachedNote {
  ref: string;
  title: string;
}

/** Messages are replaced, never altered: views and the mirror compare them by identity. */
export interface ChatMessage extends Attachments {
  role: 'user' | 'assistant';
  text: string;
  /** In the order in which they began; empty for the user's messages. */
  tools: ToolCall[];

  /** The turn's id, under which the main process keeps the files as they were before it. */
  cp?: string;
  auto?: AutoSource;
  /** Name of the skill that was sent in place of the text. */
  skill?: string;
  /** What the model got, where that differs from `text`. */
  sent?: string;
  /** The turn never began, so the model's history lacks this message. */
  unsent?: boolean;
  /** It entered a shell's running turn, and has none of its own. */
  steered?: boolean;
  /** Where its turn ended in the shell's session. */
  kvrHead?: string;
  /** The hub's checkpoint of the files before its turn. */
  kvrCp?: string;
  /** Here the conversation moved to another engine or shell. Such a message holds nothing else. */
  transfer?: Transfer;

  approvals?: ApprovalCard[];
  asks?: AskEntry[];
  plans?: PlanEntry[];
  think?: boolean;
  thinkText?: string;
  thinkMs?: number;
  error?: string;
  errInfo?: {
    kind?: string;
    source?: string;
    action?: { type: string; command?: string };
    resetsAt?: number;
    at?: number;
  };
  errorRaw?: string;
  /** A short remark under the answer, such as that it was stopped. */
  note?: string;
  /** The same in Chinese, from which each device tells it in its own language. */
  noteSource?: string;
  /** Opened for a queued message; removed when it stays empty. */
  follow?: boolean;
  /** Ids of the stream items whose text went into this message. */
  textItems?: string[];
  usage?: Usage;
  /** Tokens in the context after the last request. */
  ctx?: number;
  metrics?: RunMetrics;
  /** When the answer began, and how long it took. */
  started?: number;
  ms?: number;
  /** Its turn had not ended when the message was saved. */
  unfinished?: boolean;
}

export type ImageData = PromptImage;

/** A message typed while a turn runs, until the engine takes it. */
export interface QueueItem extends Attachments {
  id: string;
  text: string;
  /** `steer` reaches the model within the running turn, `followUp` after it. */
  mode: SteerMode;
  auto?: AutoSource;
  skill?: string;
  promoting?: boolean;
  /** What the model gets, where that differs from `text`. */
  send?: string;
}

/** What comes back into the composer beside the text in `restore`. */
export interface RestoredAttachments extends Attachments {
  /** In the order of `images`; absent when only their paths are known. */
  imageData?: ImageData[];
}

export type VibeMode = SessionMode;

/** What the user chooses for one conversation. */
export interface ChatOptions {
  title?: string;
  pinned?: boolean;
  archived?: boolean;
  /** Absolute path of the project folder. */
  project?: string;
  engine?: Engine;
  vibeMode?: VibeMode;
  model?: ModelRef;
  effort?: ThinkingLevel;
  perm?: PermMode;
  ultra?: boolean;
  tiered?: boolean;
  ctxCap?: number;
  /** Music full auto. It asks nobody, so no chat file can switch it on. */
  auto?: boolean;
  /** Off, a model that hears gets no clips of the song. */
  audio?: boolean;
  side?: boolean;
  /** Session key of a side chat's main chat. */
  parent?: string;
}

/** What the hub, bots and music projects keep with a conversation. */
interface FeatureFields
  extends Pick<SessionConfig, 'harness' | 'connectors' | 'botTools' | 'botEditOnly' | 'botReadOnly'> {
  /** Path of the music project. */
  music?: string;
  /** The latest full-auto run on it. */
  autoRun?: AutoRun;
  botOwner?: unknown;
  botPrevPerm?: PermMode;
}

/** Of a conversation on an outside shell. */
interface HubFields {
  /** How many of its messages the shell's session does not know yet. */
  forkBase?: number;
  goal?: KvGoal;
  /** While a turn or its subagents run: the number of the last event that the messages hold. */
  turnOpen?: number;
  /** The `cp` of the message whose turn runs. */
  turnMarker?: string;
  /** `project` is a separate working copy of the folder `of`, made for this conversation or for `owner`. */
  workingCopy?: { branch: string; of: string; owner?: string };
  /** One is made with the first message. */
  wantsCopy?: boolean;
  /** The queue has outlived its turn, and waits for the user. */
  queuePaused?: boolean;
  /** The last turn broke off while the page was away. */
  interrupted?: boolean;
  harnessCtx?: { used: number; window?: number };
  /** The model that the shell really uses. */
  actualModel?: string;
  limits?: KvLimit[];
  bg?: { id: string; text: string }[];
  privacy?: PrivacyPill;
  /** How many other hub conversations run in its folder. */
  sharedRoot?: number;
  /** Why the last turn has no checkpoint. */
  noCheckpoint?: CheckpointSummary['reason'];
}

export interface ChatSession extends ChatOptions, FeatureFields, HubFields, ChatTimer {
  chatId: string;
  messages: ChatMessage[];
  queued: QueueItem[];
  /** The user has stopped the last turn: until another message or task begins one, reports from the background don't. */
  stopped?: true;
  /** Where earlier versions have kept reports that are on no card. */
  held?: Outbox[];
  /** Paths that agents changed, newest first. */
  changed?: string[];
  /** Changes to the library that the reading assistant has proposed. */
  ops?: Proposal[];
  /** What became of earlier proposals, until the model has been told. */
  reviewReport?: string;
  /** How many messages a side chat took from its parent. */
  sideBase?: number;
  /** Times of the first and the last save; absent while there is no file. */
  created?: string;
  updated?: string;
  /** The file's fields that this version does not know, written back as they were. */
  otherFields?: Record<string, unknown>;

  /** The content is in memory. Only such a session is saved or mirrored. */
  loaded: boolean;
  running: boolean;
  /** A failed request waits to be sent again, or the turn for servers to start. */
  reconnecting?: { attempt?: number; max?: number; servers?: string[]; phone?: true };
  /** The lines that Dudor's extensions show, by their keys. */
  extensions?: Record<string, string[]>;
  /** A title is generated after the next finished turn. */
  autoTitle?: boolean;
  /** Waits to go back into the composer, which takes it with `takeRestored`. */
  restore?: string;
  restoreAttachments?: RestoredAttachments;
  /** The mind map that was open when the last turn was sent. */
  mapKey?: string;
}

/** What the events of a running turn tell beside its messages. */
export interface TurnNotes {
  /** The model request that ended last, until a tool call takes its timing. */
  request?: { ms: number; ttft: number };
  thinkingSince?: number;
  /** The last reply ended at the model's length limit. */
  cut?: boolean;
  /** Whether a message that is not at hand has a widget of that id. */
  isWidgetUsed?(id: string): boolean;
  /** The user kept its message from going to an outside shell. */
  withheld?: boolean;
  /** That message is to go to a local model instead. */
  routed?: boolean;
}
