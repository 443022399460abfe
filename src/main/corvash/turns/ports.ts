import type { Disk } from '@lumivane/ai/guard';
import type { ChatRef, KvShellSettings, RolledBack, ShellId, ShellInfo } from '@lumivane/core/channels';
import type { AdapterRegistry, FollowSpec, Img, KvDeps, McpServerSpec, Send, TurnRequest } from '../adapter/index.ts';
import type { Checkpoints } from '../checkpoint/index.ts';
import type { PrivacyGate, PrivacyPolicy } from '../privacy/index.ts';
import type { AckStore, TrustStore } from '../trust/index.ts';

export interface McpGrant {
  sid: string;
  /** The project's real path. */
  cwd: string;
  /** Who asks the user before a writing tool runs. */
  asked: 'shell' | 'server';
  /** 0 allows reading only. */
  writeLimit?: number;
  tools?: string[];
  /** The chat's next token with the same rights is the same text. Between the two it is as dead as any other. */
  recurs?: boolean;
}

export interface McpIssued {
  name: string;
  url: string;
  token: string;
  headers: Record<string, string>;
  instructions: string;
  revoke(): void;
}

/** Gives each turn a token of its own for our MCP endpoint. */
export interface McpIssuer {
  /** Null lets the turn run without the endpoint. */
  issue(grant: McpGrant): Promise<McpIssued | null>;
  bridge?(issued: McpIssued): McpServerSpec['bridge'];
}

/** The context that a transfer has left to go out with the chat's next message. */
export interface Handoff {
  peek(sid: string, shell: ShellId, session?: string): { id: string; text: string } | undefined;
  delivered(sid: string, id: string, session?: string): void;
  /** Whether the chat's session can be seen to hold the context. */
  holds?(chat: ChatRef, id: string): Promise<boolean>;
  /** Hears, at the end of every request, which session the chat now uses. */
  note(sid: string, shell: ShellId, session?: string, root?: string): void;
  /** Runs a rollback. If that drops the message which carried the context, the context waits again. */
  rollback?(chat: ChatRef, rollBack: () => Promise<RolledBack>): Promise<RolledBack>;
  /** Runs a fork for the new chat `as`, which inherits the history, and a context that its session lacks. */
  fork?(chat: ChatRef, as: string, fork: () => Promise<{ session: string }>): Promise<{ session: string }>;
}

/** `env` and `loginPath` may be getters: they are read anew for each request, after `shell` has answered. */
export interface CoreDeps extends KvDeps {
  adapters: AdapterRegistry;
  /** The cached detection, unless `refresh` is set. */
  shell(id: ShellId, refresh?: boolean): Promise<ShellInfo>;
  trust: TrustStore;
  /** Whether a person has chosen the project's folder on this device. Without it every folder counts. */
  isChosenFolder?(folder: string): Promise<boolean>;
  disk: Disk;
  /** Without it a shell's terms are shown at every request. */
  ack?: AckStore;
  settings?: { get(id: ShellId): KvShellSettings };
  checkpoints?: Pick<Checkpoints, 'begin' | 'end'>;
  mcp?: McpIssuer;
  /** Without it a message with a hit is reported, but not held. */
  privacy?: { policy: PrivacyPolicy; gate: PrivacyGate };
  handoff?: Handoff;
}

/** One request: a message with all that is queued behind it, a compaction, a goal, or a shell's own continuation. */
export interface PromptOpts extends ChatRef, Pick<TurnRequest, 'goal' | 'strictResume' | 'requireKvrChoice'> {
  /** For a goal, its objective. */
  text: string;
  images?: Img[];
  send: Send;
  /** Called once a message has passed the privacy gate, with the id of one that came while the request ran. */
  onPassed?(id: string): void;
  /** Called once the shell surely has the request's own message. */
  onDelivered?(): void;
  follow?: FollowSpec;
  compact?: boolean;
}
