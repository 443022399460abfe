// What a hub conversation tells its views. No event carries image data, file contents or secrets.
import type { Usage } from './agent.ts';
import type { PermMode } from './approvals.ts';
import type { ShellId } from './corvash.ts';

export type KvErrorKind = 'auth' | 'usage_limit' | 'context_full' | 'version' | 'overloaded' | 'crash' | 'other';
export type KvErrorAction = { type: 'login'; command: string } | { type: 'redetect' } | { type: 'settings' };

export interface KvErrorInfo {
  message: string;
  /** Without it the message is shown as it is. */
  kind?: KvErrorKind;
  action?: KvErrorAction;
  resetsAt?: number;
  /** The shell's own words, where `message` was rewritten. */
  raw?: string;
}

/** One usage window of a plan. */
export interface KvLimit {
  /** Such as `five_hour`, or `w` and its length in minutes. */
  window: string;
  /** From 0 to 1. */
  used?: number;
  resetsAt?: number;
  status?: 'ok' | 'warn' | 'rejected';
}

export interface AskQ {
  /** The answer comes back under it. */
  key: string;
  question: string;
  header?: string;
  options?: { label: string; description?: string }[];
  multi?: boolean;
  /** The user may write an answer of their own. */
  other?: boolean;
  /** What is chosen or written there at first. */
  initial?: string | string[];
  /** It may go without an answer. */
  optional?: boolean;
}

export interface KvGoal {
  objective: string;
  status: 'active' | 'paused' | 'blocked' | 'usageLimited' | 'budgetLimited' | 'complete';
  tokenBudget?: number;
  tokensUsed: number;
  timeUsedSeconds: number;
}

export type PrivacyKind =
  | ('private_key' | 'wif' | 'xprv' | 'eth_key' | 'mnemonic' | 'api_key' | 'env_secret')
  | ('id_card' | 'bank_card' | 'phone' | 'email' | 'secret_file');

export interface PrivacyHit {
  rule: PrivacyKind;
  /** Of the match; for `secret_file` the file's bytes. */
  len: number;
  /** The match's first character. */
  head: string;
}

/** The road by which content reaches a shell. */
export type EgressSource =
  | ('prompt' | 'queued' | 'steer' | 'compact' | 'goal' | 'at_file' | 'plan_feedback' | 'deny_reason')
  | ('ask_answer' | 'mcp_note' | 'mcp_result' | 'handoff' | 'portable');

export type PrivacyChoice = 'send' | 'local' | 'cancel';

export interface CheckpointSummary {
  /** Its number in the chat; empty when the capture was skipped before it got one. */
  turn: string;
  phase: 'pre' | 'post';
  ok: boolean;
  changed?: number;
  deleted?: number;
  skipped?: { kind: 'big' | 'total' | 'protected' | 'nested'; n: number; sample: string[] }[];
  /** The project is no git repository. */
  shadow?: true;
  reason?: 'too-many' | 'git' | 'no-git';
  count?: number;
}

/** The files that a tool for editing changes, moves or deletes, where its arguments don't name them all. */
type Edited = { files?: string[] };
type ToolStart = { type: 'tool_start'; id: string; name: string; args: Record<string, unknown> } & Edited;
type ToolEnd = { type: 'tool_end'; id: string; name: string; isError: boolean } & Edited;

export type KvSubEvent =
  | ToolStart
  | ToolEnd
  | { type: 'delta'; text: string }
  | { type: 'state'; running: boolean; kind?: string; bg?: boolean }
  | { type: 'error'; message: string };

/** `msg` names the queued message whose turn it is; absent, it is the one that began the request. */
export type KvBody =
  /** Pieces of different items are never joined. */
  | { type: 'delta' | 'thinking_delta'; text: string; itemId?: string }
  | { type: 'thinking' }
  | { type: 'assistant_end'; stopReason?: 'stop' | 'length' | 'aborted'; usage?: Usage }
  /** What automatic reviews have cost, which the user's own key pays. */
  | { type: 'usage'; usage: Usage }
  | ToolStart
  | (ToolEnd & { detail?: string; ms?: number; output?: string; exitCode?: number; media?: string[] })
  | { type: 'tool_media'; id: string; media: string[] }
  /** A preview, which the `output` of `tool_end` replaces. */
  | { type: 'tool_out'; id: string; text: string }
  | { type: 'tool_result'; id: string; name: string; text?: string; diff?: string }
  | ({ type: 'error' } & KvErrorInfo)
  | { type: 'rate_limits'; limits: KvLimit[]; shell?: ShellId }
  | { type: 'reconnecting'; attempt?: number; max?: number }
  /** With `steer` the message entered the running turn; without, it begins its own. */
  | { type: 'injected'; id: string; steer?: true }
  | { type: 'steer_mode'; id: string; mode: 'steer' | 'followUp' }
  | { type: 'sub'; parent: string; ev: KvSubEvent }
  | { type: 'bg_tasks'; tasks: { id: string; text: string }[] }
  | { type: 'approval_void'; id: number }
  | { type: 'perm'; perm: PermMode }
  /** An empty id voids the saved session. */
  | { type: 'harness_session'; shell: ShellId; id: string }
  /** The shell's position after a turn, for fork and rewind. `compact` voids all earlier ones. */
  | { type: 'harness_head'; shell: ShellId; session: string; head: string; msg?: string; compact?: true }
  | { type: 'harness_ctx'; used: number; window?: number }
  | { type: 'harness_model'; model: string }
  | ({ type: 'checkpoint'; msg?: string } & CheckpointSummary)
  | { type: 'shared_root'; others: number }
  /** Nobody waits for an `async` question: its answer is the next message. */
  | {
      type: 'ask_user';
      id: string;
      questions: AskQ[];
      title?: string;
      detail?: string;
      kind?: 'question' | 'approval';
      async?: true;
    }
  | { type: 'ask_done'; id: string; state: 'answered' | 'cancelled' }
  | { type: 'ext_notify'; text: string }
  /** With `gate` the content is held until the user chooses. */
  | { type: 'privacy_hit'; source: EgressSource; hits: PrivacyHit[]; msg?: string; gate?: string; block?: true }
  | { type: 'privacy_done'; gate: string; choice: PrivacyChoice; msg?: string }
  | { type: 'privacy_route'; gate: string; msg?: string }
  | { type: 'plan_delta'; id: string; text: string }
  | { type: 'plan'; id: string; text: string; ask?: true }
  | { type: 'plan_state'; id: string; state: 'approved' | 'keep' | 'rejected'; perm?: PermMode }
  | { type: 'goal'; goal: KvGoal | null }
  /** The shell goes on by itself; with `msg` it has something to show. */
  | { type: 'shell_turn'; msg?: true }
  | { type: 'widget_delta'; id: string; args: Record<string, unknown>; done?: true }
  | { type: 'done' };

/** Events are numbered per chat as they leave the hub, and nowhere else. */
export type KvEvent = KvBody & { seq?: number };
