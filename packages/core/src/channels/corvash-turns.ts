// What a page asks of a hub conversation, apart from sending to it.
import type { HarnessOpts, ShellId } from './corvash.ts';
import type { AskQ, KvGoal } from './corvash-events.ts';
import type { Rights } from './rights.ts';

/** A chat's choice of shell, as it is stored with the chat. */
export interface Harness extends HarnessOpts {
  shell: ShellId;
  model?: string;
  effort?: string;
  /** The shell's own session, to be continued. */
  session?: string;
}

export interface AskReq {
  questions: AskQ[];
  title?: string;
  detail?: string;
  /** `approval` has one question, whose options are buttons that submit at once. */
  kind?: 'question' | 'approval';
}

/** By each question's key; a list for a `multi` question. */
export type AskAnswers = Record<string, string | string[]>;

/** A question card that still waits. */
export type AskCard = AskReq & { sid: string; id: string };

/** After `bad` the card keeps waiting. */
export type AskOutcome = 'ok' | 'gone' | 'bad';

export interface ChatRef {
  sid: string;
  /** The project folder. */
  root: string;
  harness: Harness;
}

/** Keeps the turns up to `head`, else the first `atTurn`, else all. Positions come from `harness_head` events. */
export type ForkOpts = ChatRef & {
  head?: string;
  atTurn?: number;
  /** The chat that will go on in the fork. */
  as?: string;
};

/** Drops the turns from `drop` on, or those after `keep`, or else the last `turns`. */
export type RollbackOpts = ChatRef & { turns?: number; drop?: string; keep?: string };

export interface RolledBack {
  /** Empty when the next turn opens a new one. */
  session: string;
  /** Where a session was cut in place: a copy of it as it was, to which an undo returns. */
  former?: string;
}

export type GoalReq = ChatRef & {
  op: 'set' | 'resume' | 'pause' | 'clear' | 'get';
  objective?: string;
  tokenBudget?: number;
};

export type OpResult<Data = unknown> = ({ ok: true } & Data) | { ok: false; error: string };
export type ForkResult = OpResult<{ session: string }>;
export type RollbackResult = OpResult<RolledBack>;
export type CompactResult = OpResult;
export type GoalResult = OpResult<{ goal?: KvGoal | null }>;

export interface CorvashTurnRequests {
  'corvash:fork': (request: ForkOpts) => ForkResult;
  /** Leaves the project's files as they are. */
  'corvash:rollback': (request: RollbackOpts) => RollbackResult;
  /** Runs as a turn, like `set` and `resume` of a goal, and answers at its end. */
  'corvash:compact': (request: ChatRef) => CompactResult;
  'corvash:goal': (request: GoalReq) => GoalResult;
  'corvash:asks': (sid?: string) => AskCard[];
  /** Without `answers` it cancels the card. */
  'corvash:ask-answer': (answer: {
    sid: string;
    id: string;
    answers?: AskAnswers | null;
  }) => { ok: true } | { ok: false; reason: Exclude<AskOutcome, 'ok'> };
  /** From older pages of phones; a denial brings its reason itself. */
  'corvash:deny-reason': (reason: { sid: string; text: string }) => boolean;
  'corvash:stopBg': (sid: string) => boolean;
  'corvash:files': (root: string) => string[];
}

export const rights: Rights<CorvashTurnRequests> = {
  'corvash:fork': 'never',
  'corvash:rollback': 'never',
  'corvash:compact': 'never',
  'corvash:goal': 'never',
  'corvash:asks': 'view',
  'corvash:ask-answer': 'operate',
  'corvash:deny-reason': 'approve',
  'corvash:stopBg': 'approve',
  'corvash:files': 'never',
};
