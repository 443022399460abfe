// The contract of one turn between the hub and an adapter.
import type { CardAnswer, Disk, PermCall, PermCard } from '@lumivane/ai/guard';
import type { Approval, HarnessOpts, KvEvent, PermMode, PromptImage, ShellInfo } from '@lumivane/core/channels';

export type Img = PromptImage;
export type GateCard = PermCard;
export type GateDecision = CardAnswer;
/** A card whose answer is the text of an option, or what the user typed. */
export type Ask = Pick<Approval, 'title' | 'detail' | 'options' | 'cancel' | 'widening' | 'plan' | 'input'>;
export type Send = (event: KvEvent) => void;

/** All that has an effect outside a module of the hub. */
export interface KvDeps {
  /** The permission engine's own. It tells where a command's wildcards and links lead. */
  disk?: Disk;
  /** Rejects with the reason for the model. `confirm` asks whatever the level. */
  check(
    sid: string,
    call: PermCall,
    card: GateCard,
    signal?: AbortSignal,
    options?: { confirm?: boolean; root?: string },
  ): Promise<void>;
  /** What the user's rules say of a call that the shell itself asks about. */
  ruled(sid: string, call: PermCall): 'deny' | 'ask' | undefined;
  /** Null when the card was cancelled or withdrawn. */
  ask(sid: string, q: Ask, signal?: AbortSignal): Promise<string | null>;
  /** The number after which the chat's events go on. */
  seqBase?(sid: string): number;
  delegatedReadOnly?(sid: string): boolean;
  getPerm(sid: string): PermMode | undefined;
  setPerm(sid: string, perm: PermMode): void;
  log(sid: string, ...parts: unknown[]): void;
  /** The hub's own folder. */
  tmp: string;
  isPackaged: boolean;
  env: NodeJS.ProcessEnv;
  loginPath?: string;
  /** The application's. */
  version: string;

  // Only a turn gets these.
  /** False when the chat can't take a continuation now; the caller keeps its messages. */
  follow?(sid: string, f: FollowSpec): boolean;
  /** Sends an event between turns. */
  notify?(sid: string, ev: KvEvent): void;
  privacyBlock?(): boolean;
}

/** Empty at first; the adapter fills in what its running turn can do. */
export interface TurnCtl {
  abort?(): void;
  /** A continuation gives way to the user's new turn, without stopping the shell. */
  yield?(): void;
  stopBg?(): boolean;
  /** `pending` is confirmed by `onInjected` or given back by `onLost`; after `restart` it is the next turn. */
  steer?(
    text: string,
    images?: Img[],
    onInjected?: () => void,
    onLost?: () => void,
  ): SteerResult | Promise<SteerResult>;
}

export type SteerResult = boolean | 'restart' | 'pending';

export interface TurnResult {
  aborted: boolean;
  /** Its `error` event has been sent. */
  failed: boolean;
  /** Interrupted to deliver an interjection. */
  steered?: boolean;
}

/** What a shell says by itself, outside any turn. */
export interface FollowSpec {
  run(ctl: TurnCtl, send: Send): Promise<TurnResult>;
  /** It was accepted, but never run. */
  dropped?(): void;
}

/** Our MCP endpoint, as it is offered to a shell for one turn. */
export interface McpServerSpec {
  name: string;
  command?: string;
  args?: string[];
  url?: string;
  headers?: Record<string, string>;
  instructions?: string;
  /** For shells that take only stdio servers. The token travels in `env`. */
  bridge?: { command: string; args: string[]; env: Record<string, string> };
}

/** The same in the form that one family of shells understands. */
export interface McpAttachment {
  args?: string[];
  config?: Record<string, unknown>;
  acp?: object[];
  acpHttp?: object[];
}

export interface TurnRequest {
  sid: string;
  root: string;
  text: string;
  images?: Img[];
  session?: string;
  /** Never fall back to a new session. */
  strictResume?: boolean;
  /** Fail, unless the shell confirms the chosen model and effort. */
  requireKvrChoice?: boolean;
  cfg: HarnessOpts & { model?: string; effort?: string };
  info: ShellInfo;
  /** `plain` leaves the project's own configuration unloaded. */
  trust: 'trusted' | 'plain';
  mcp?: McpAttachment;
  goal?: { op: 'set' | 'resume'; tokenBudget?: number };
  /** Settles when the project may be written to. Only a shell that starts early has to wait for it. */
  checkpoint?: () => Promise<unknown>;
}

/** Hands every event to `send` at once, and resolves when the shell's turn is over, also after `abort`. */
export type RunTurn = (deps: KvDeps, req: TurnRequest, ctl: TurnCtl, send: Send) => Promise<TurnResult>;
