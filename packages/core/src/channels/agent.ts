import type { Waiting } from '../conversations/index.ts';
import type { PermMode } from './approvals.ts';
import type { Harness } from './corvash-turns.ts';
import type { ExtensionEvent } from './dudor.ts';
import type { ModelFailure, ModelRef, ThinkingLevel } from './models.ts';
import type { AutoRun } from './music.ts';
import type { Rights } from './rights.ts';
import type { DelegationEvent } from './subagents.ts';

/** `flash` is the built-in loop, `pro` is Dudor, `harness` the Corvash hub. */
export type Engine = 'flash' | 'pro' | 'harness';
/** `bare` and `piBare` are Reruvovid, on the built-in loop and on Dudor. */
export type SessionMode = 'full' | 'bare' | 'piBare';
/** `steer` enters the running turn before its next request; `followUp` waits until the turn has nothing more to do. */
export type SteerMode = 'steer' | 'followUp';

/** What a conversation that a bot delegated may use. */
export interface BotToolScope {
  web?: boolean;
  screen?: boolean;
  desktop?: boolean;
  phone?: boolean;
  widget?: boolean;
  mcp?: 'none' | string[];
  app?: 'none' | 'read' | 'write';
}

/** A conversation's settings, sent whole before every turn. */
export interface SessionConfig {
  /** The project folder. A reading conversation sends an empty one and works in the AI workspace. */
  root: string;
  perm?: PermMode;
  mode?: SessionMode;
  engine?: Engine;
  harness?: Harness;
  model?: ModelRef;
  effort?: ThinkingLevel;
  /** The context size, in tokens, to stay under when the model's own window is larger. */
  ctxCap?: number;
  tiered?: boolean;
  ultra?: boolean;
  /** Music full auto. */
  auto?: boolean;
  audio?: boolean;
  music?: { path: string };
  connectors?: boolean;
  botReadOnly?: boolean;
  botEditOnly?: boolean;
  botTools?: BotToolScope;
}

export interface PromptImage {
  /** Base64. */
  data: string;
  mimeType: string;
}

export interface PromptOptions {
  /** The message as the page shows it, with what is attached. */
  question?: Record<string, unknown>;
  /** Id of the user message; the files that the turn changes are kept under it. */
  turn?: string;
  /** Started by a timer or a finished background job, not typed by the user. */
  auto?: boolean;
  /** What the user has asked for, where an automatic turn carries that out: a scheduled task, a loop. */
  wish?: string;
  /** The user's own words, where the message also tells what the page shows. */
  typed?: string;
  /** The user's messages as the window shows them, by their ids. Wanted only after an `unseen` failure. */
  shown?: Record<string, string>;
  /** By this id the hub knows a command that is sent again after a reconnect. */
  cid?: string;
  /** Continues a music full-auto run. */
  resume?: boolean;
  /** The hub session that the conversation must still be bound to. */
  requireSession?: string;
  requireKvrChoice?: boolean;
}

/** Tokens and cost of one or more model calls. */
export interface Usage {
  input: number;
  output: number;
  cacheRead: number;
  cacheWrite: number;
  cost: number;
  calls: number;
  audioSecs?: number;
  /** The calls went through a subscription, so no price applies. */
  subscription?: boolean;
}

export type NetPath = 'web' | 'native' | 'mixed' | 'node';

export interface PhoneReplay {
  mode: string;
  steps: number;
  ms: number;
}

/** The totals of a turn's subagents. */
export interface SubMetrics {
  n: number;
  modelCalls: number;
  modelMs: number;
  toolMs: number;
  phoneSteps: number;
  input: number;
  cacheRead: number;
  cacheWrite: number;
  output: number;
}

/** Where the time and the tokens of one turn went. */
export interface RunMetrics extends Omit<SubMetrics, 'n'> {
  v: 1;
  at: number;
  model?: string;
  thinking?: string;
  /** `done`, `error`, `aborted`, `length`, `empty` or `unfinished`, unless the caller names another. */
  outcome: string;
  totalMs: number;
  firstFeedbackMs: number | null;
  callsNoTiming: number;
  ttftMed: number | null;
  ttftP90: number | null;
  retries: number;
  retryWaitMs: number;
  redirects: number;
  toolCalls: number;
  toolErrors: number;
  byTool: Record<string, [calls: number, ms: number, errors: number]>;
  otherToolMs: number;
  phoneObserveMs: number;
  phoneActMs: number;
  uiWaitMs: number;
  fixedWaitMs: number;
  userMs: number;
  lookMs: number;
  bridgeMs: number;
  effects: [big: number, small: number, none: number];
  shots: number;
  byNative: Record<string, [calls: number, ms: number]>;
  replay?: PhoneReplay;
  otherMs: number;
  hitRate: number | null;
  cacheBreaks: number;
  breakMissTok: number;
  breakLossTok: number;
  breakExtraMs: number | null;
  net: Record<NetPath | 'failMs', number>;
  subs?: SubMetrics;
}

export interface AgentErrorEvent extends ModelFailure {
  type: 'error';
}

/** What a finished call shows when it is opened. A tool gives all but `output` in the `details` of its result. */
export interface ToolOutput {
  /** The result's text, shortened in the middle when it is long. */
  output?: string;
  exitCode?: number;
  /** A unified diff of what the call changed. */
  diff?: string;
  /** The file that it changed. */
  path?: string;
}

/** The progress of a turn. A turn that has started ends with exactly one `done`. */
export type AgentEvent =
  | { type: 'delta'; text: string }
  | { type: 'thinking' }
  | { type: 'thinking_delta'; text: string }
  /** A broken reply is asked for again: so many UTF-16 units at the end of its text and its thinking are void. */
  | { type: 'retract'; text: number; thinking: number }
  /** A failed request waits to be sent again. The next event of any other kind ends the wait. */
  | { type: 'reconnecting'; attempt: number; max: number }
  /**
   * The turn waits for these MCP servers to start, or for a phone that another agent operates. The next event of any
   * other kind ends the wait, as does one that names neither.
   */
  | { type: 'connecting'; servers: string[]; phone?: true }
  | { type: 'assistant_end'; stopReason: string; usage?: Usage; t?: { ms: number; ttft: number } }
  /** What was paid beside the replies: for a summary of the history, or for an attempt that broke off. */
  | { type: 'usage'; usage: Usage }
  | AgentErrorEvent
  /** The arguments of a `show_widget` call as far as they are written. `tool_start` still brings the whole. */
  | { type: 'widget_delta'; id: string; args: Record<string, unknown>; done?: true }
  | { type: 'tool_start'; id: string; name: string; args: Record<string, unknown> }
  | ({
      type: 'tool_end';
      id: string;
      name: string;
      isError: boolean;
      ms?: number;
      /** Of a phone tool: how long it waited for the phone's screen, and for the user. */
      ui?: number;
      user?: number;
      detail?: string;
    } & ToolOutput)
  /** The steered message of this id has entered the conversation; `item` is for a page that does not know it. */
  | { type: 'injected'; id: string; item?: Waiting }
  /** The turn ends without its message having entered the model's history. */
  | { type: 'unsent' }
  | { type: 'perm'; perm: PermMode }
  /** The user has given the conversation another folder. */
  | { type: 'project'; project: string }
  | DelegationEvent
  | ExtensionEvent
  | { type: 'run_metrics'; m: RunMetrics }
  /** The progress of a music full-auto run. */
  | { type: 'auto'; run: AutoRun }
  /** `withheld` is a question that never left the computer, and may be on its way to a local model. */
  | { type: 'done'; withheld?: object; routed?: boolean | undefined };

/** A message as the engine keeps it (`Message` of `@lumivane/ai/messages`). The page stores it and hands it back. */
export interface TranscriptEntry {
  role: string;
}

export interface ContextPart {
  kind: 'text' | 'result' | 'thinking' | 'call' | 'image';
  text: string;
  /** The tool of a call or a result. */
  name?: string;
  error?: boolean;
}

export interface ContextItem {
  role: 'system' | 'user' | 'assistant' | 'tool';
  parts: ContextPart[];
  tokens: number;
}

/** What the next request of a conversation would send. */
export interface ContextBreakdown {
  live: boolean;
  model?: { provider: string; id: string; name: string; contextWindow: number };
  thinking?: string;
  system: { text: string; tokens: number };
  tools: { name: string; description: string; tokens: number; label?: string }[];
  items: ContextItem[];
  estimate: { system: number; tools: number; messages: number; total: number };
  usage?: Pick<Usage, 'input' | 'output' | 'cacheRead' | 'cacheWrite'>;
}

/** A window's answer to `agent:tool`. */
export interface ToolReply {
  ok: boolean;
  text?: string;
  image?: PromptImage;
  error?: string;
}

export interface AgentRequests {
  /** Resolves when the turn is over. A turn that cannot start fails the request and sends no event. */
  'agent:prompt': (sid: string, text: string, images?: PromptImage[], options?: PromptOptions) => void;
  'agent:abort': (sid: string) => void;
  /** False when no turn takes the message; it is then the page's to send. */
  'agent:steer': (
    sid: string,
    id: string,
    text: string,
    images: PromptImage[] | undefined,
    mode: SteerMode,
    options?: Pick<PromptOptions, 'auto' | 'typed'>,
  ) => boolean;
  'agent:unqueue': (sid: string, id: string) => boolean;
  'agent:configure': (sid: string, config: SessionConfig) => void;
  'agent:switchEngine': (sid: string, engine: 'flash' | 'pro') => void;
  /** Hands a saved history back, also as JSON. Only with `replace` does it take the place of a live one, which is then rewound. */
  'agent:load': (sid: string, messages: TranscriptEntry[] | Uint8Array, replace?: boolean) => void;
  /** The history without its images. */
  'agent:transcript': (sid: string) => TranscriptEntry[] | null;
  'agent:context': (sid: string) => ContextBreakdown;
  'agent:reset': (sid: string) => void;
  /** Whether a turn is at work, for a page that was loaded after it began. */
  'agent:running': (sid: string) => boolean;

  'agent:phoneProjects': () => { name: string; path: string }[];
  'agent:quickRoot': () => string;
  /** Makes the folder of a chat without a project, named after the chat's first words. */
  'agent:quickProject': (hint?: string) => string;
  'agent:trashQuick': (folder: string) => void;
  'agent:openFolder': (folder: string) => void;
  'agent:chooseFolder': () => string | null;
  /** Gives the copy's path inside the project. */
  'agent:saveUpload': (root: string, name: string, bytes: Uint8Array) => string;
  /** A JPEG data URL of that part of the caller's window. */
  'agent:captureRect': (rect: { x: number; y: number; width: number; height: number }) => string | null;
}

export const rights: Rights<AgentRequests> = {
  'agent:prompt': 'operate',
  'agent:abort': 'operate',
  'agent:steer': 'operate',
  'agent:unqueue': 'operate',
  'agent:configure': 'operate',
  'agent:switchEngine': 'operate',
  'agent:load': { ignoredBelow: 'operate' },
  'agent:transcript': 'view',
  'agent:context': 'view',
  'agent:reset': 'operate',
  'agent:running': 'view',
  'agent:phoneProjects': 'view',
  'agent:quickRoot': 'view',
  'agent:quickProject': 'operate',
  'agent:trashQuick': 'operate',
  'agent:openFolder': 'never',
  'agent:chooseFolder': 'never',
  'agent:saveUpload': 'operate',
  'agent:captureRect': 'never',
};

export interface AgentEvents {
  /** With `work`, what follows it is for the page to do that takes it (`agent:takeWork`). */
  'agent:event': [sid: string, event: AgentEvent, work?: string];
}
