import type { StreamFn } from '@earendil-works/pi-agent-core';
import type { Api, Model } from '@earendil-works/pi-ai';
import type { BotId, BotUsage, ComputerRef, HostRef, RunId } from '@lumivane/core/bots';
import type { ModelRef, ThinkingLevel } from '@lumivane/core/channels';
import type { Computer } from './computer.ts';
import type { BotNotice, VaultRef } from './records.ts';
import type { BotStore, DefinitionStore } from './stores.ts';

export interface Completion {
  text: string;
  stopReason: 'error' | 'aborted' | 'length' | 'stop';
  error?: string;
  /** Absent when the provider told none. */
  usage?: BotUsage;
}

export interface ModelPort {
  pick(kind: 'fast' | 'agent'): ModelRef | null | Promise<ModelRef | null>;
  resolve(ref: ModelRef): Promise<Model<Api> | null>;
  effort(model: Model<Api>, wished?: string): ThinkingLevel;
  streamFn: StreamFn;
  complete(
    model: Model<Api>,
  ): (system: string, prompt: string, maxTokens: number, signal?: AbortSignal) => Promise<Completion>;
  /** Whether calls to it are paid for by a subscription. */
  isSubscription(provider: string): boolean;
}

export type Provenance = 'clean' | 'external' | 'unknown';

export interface LibraryResult {
  text: string;
  /** Library paths that the call wrote. */
  touched: string[];
  provenance: Provenance;
  image?: { data: string; mimeType: string };
}

export interface LibraryPort {
  call(
    tool: string,
    args: Record<string, unknown>,
    options: { runId: RunId; session: string; hasReadCards?: boolean; signal?: AbortSignal },
  ): Promise<LibraryResult>;
  /**
   * Takes back what the run wrote, but nothing that somebody has changed since. What it skipped can be tried again; of that,
   * `used` is unchanged, but still needed.
   */
  rewind(run: RunId): Promise<{ restored: string[]; skipped: string[]; used?: string[]; failed?: string[] }>;
  /** The text that a file held before the run, while that can still be taken back; null when there was none. */
  former(run: RunId, path: string): Promise<string | null>;
}

/** A question that a server asks during a call. */
export interface McpElicitation {
  server: string;
  message: string;
  meta: Record<string, unknown>;
  /** Of the form. */
  schema: Record<string, unknown>;
}

export interface McpElicitResult {
  action: 'accept' | 'decline' | 'cancel';
  content?: Record<string, string | number | boolean | string[]>;
}

/** Answers what a server asks in the middle of a call, until the signal says that it no longer asks. */
export type McpElicit = (request: McpElicitation, withdrawn?: AbortSignal) => Promise<McpElicitResult>;

export interface BotMcpTool {
  name: string;
  server: string;
  tool: string;
  description: string;
  inputSchema: Record<string, unknown>;
  readOnly: boolean;
}

export interface McpResult {
  content: ({ type: 'text'; text: string } | { type: 'image'; data: string; mimeType: string })[];
  isError: boolean;
  structured?: unknown;
}

export interface McpPort {
  /** Of these servers, or of all that the owner has switched on. */
  tools(servers?: string[]): Promise<BotMcpTool[]>;
  /** Which of them could not be reached for it. */
  unreached?(servers?: string[]): Promise<string[]>;
  /** Rejects with an error whose `unsure` is true where the call may have taken effect all the same. */
  call(
    session: string,
    callId: string,
    server: string,
    tool: string,
    args: Record<string, unknown>,
    options: { signal?: AbortSignal; elicit: McpElicit },
  ): Promise<McpResult>;
  endTurn(session: string): Promise<void>;
}

export interface WebPort {
  search(
    query: string,
    options: { subscription: boolean; signal?: AbortSignal },
  ): Promise<{ text: string; urls: string[] }>;
  fetch(
    url: string,
    options: { signal?: AbortSignal },
  ): Promise<
    { ok: true; text: string; finalUrl: string } | { ok: false; blocked: 'private' | 'redirects'; url: string }
  >;
  fakeIp(): Promise<boolean>;
}

export interface Notifier {
  show(notice: BotNotice): void;
}

export interface Presence {
  online(): boolean;
  idleMs(): number;
  onChange(changed: (online: boolean) => void): () => void;
}

export interface Clock {
  now(): number;
  /** Both answer what cancels them. */
  after(ms: number, action: () => void): () => void;
  every(ms: number, action: () => void): () => void;
}

export interface SealPort {
  key(): Promise<Uint8Array>;
  state(): Promise<'ok' | 'new' | 'replaced'>;
  sealed(library: string): Promise<boolean>;
  legacy?(library: string): Promise<boolean>;
  markSealed(library: string): Promise<void>;
}

export interface PushPort {
  send(devices: string[], message: { count: number; botId: BotId; chatId: string }): Promise<void>;
  localIdleSec(): Promise<number>;
  /** What a phone's ntfy app subscribes with; null for devices that get no pushes. */
  link(device: string): Promise<string | null>;
}

/** Everything outside the engine, ids and chance included, so that it can be replayed. */
export interface BotPorts {
  host: HostRef;
  store: BotStore;
  defs(library: VaultRef): DefinitionStore;
  models: ModelPort;
  computer(ref: ComputerRef): Computer;
  library?: LibraryPort;
  mcp: McpPort;
  web: WebPort;
  notify: Notifier;
  presence: Presence;
  clock: Clock;
  /** A new unique suffix for ids. */
  newId(): string;
  seal?: SealPort;
  push?: PushPort;
  log(tag: string, ...values: unknown[]): void;
}
