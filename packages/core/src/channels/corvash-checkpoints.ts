// What the hub's file checkpoints answer.
import type { Harness, OpResult, RolledBack } from './corvash-turns.ts';
import type { Rights } from './rights.ts';
import type { ChangedFile } from './workspace.ts';

export interface DiffStat {
  /** Relative to the project, with slashes. */
  path: string;
  /** Added, deleted, modified, or of another type now. */
  status: 'A' | 'D' | 'M' | 'T';
  add: number;
  del: number;
  binary?: true;
  /** The former name of a renamed file, whose status is `M`. */
  from?: string;
  /** Of a turn's files, those that somebody else may have changed at the same time. */
  unsure?: true;
  /** Changed while a command ran that does not name it: by the command or by the user. */
  meanwhile?: true;
}

export interface CheckpointRow {
  turn: string;
  phase: 'pre' | 'post';
  /** Seconds since 1970. */
  at: number;
}

export interface GateRefusal {
  ok: false;
  reason: 'running' | 'shared';
  error: string;
  /** How many other chats run in the folder. */
  others?: number;
}

export type PlanFile = DiffStat;

/** A file that no checkpoint holds under its former name, `from`. */
export interface KeptFile {
  path: string;
  from: string;
}

/** The branches on which the project stood then and stands now, or the commits where it was on none. May be the same. */
export interface MovedHead {
  from: string;
  to: string;
}

export interface PlanOk {
  ok: true;
  /** Confirms this plan: once, and within ten minutes. */
  token: string;
  turn: string;
  /** What the restore will do: it creates `A` and deletes `D`. */
  files: PlanFile[];
  patch: string;
  truncated: boolean;
  /** Changed since by the user or another program. These stay unless the restore is told otherwise. */
  foreign: string[];
  /**
   * The same for those of which nobody can tell whether this chat has changed them: another one ran at the same time, the
   * turn broke off, or none of its tools was at work just then.
   */
  unsure: string[];
  /** The same for those that changed while a command ran which does not name them, and so may be the user's. */
  meanwhile: string[];
  /** Of these, those whose restore takes no words away. */
  lossless: string[];
  /** These stay, as the only copies of what was moved. */
  kept: KeptFile[];
  moved?: MovedHead;
  shadow: boolean;
  /** A nested repository holds changes that no checkpoint knows. */
  nested: boolean;
}

export type PlanFail =
  GateRefusal | { ok: false; reason: 'none' | 'git' | 'empty'; error: string; kept?: KeptFile[]; moved?: MovedHead };

export type RestoreRes =
  | { ok: true; files: number; undo: string }
  | GateRefusal
  | {
      ok: false;
      reason: 'token' | 'changed' | 'rollback' | 'git';
      error: string;
      /** Whether the files were put back as they were before the restore. */
      recovered?: boolean;
      undo?: string;
    };

export type UndoRes = { ok: true; files: number } | GateRefusal | { ok: false; reason?: 'changed'; error: string };

export type WorktreeFinish = { removed: true } | { removed: false; branch: string; dir: string };

export interface CpChat {
  sid: string;
  /** The project folder. */
  root: string;
}

/** Drops the turns from `drop` on, or those after `keep`, or else the last `turns`. */
export interface RollbackSpec {
  drop?: string;
  keep?: string;
  turns?: number;
}

/** A request that was malformed, or that failed unexpectedly. */
export interface CpFailure {
  ok: false;
  reason?: undefined;
  error: string;
}

/** `session` is the one to go on with, when the conversation was rewound too. */
export type CpRestoreOut =
  (Extract<RestoreRes, { ok: true }> & Partial<RolledBack>) | Extract<RestoreRes, { ok: false }> | CpFailure;

export interface CorvashCheckpointRequests {
  /**
   * `interrupted` is the undo point of a restore that was cut short, as by a crash, and `restored` that of one after which
   * the chat has hardly gone on.
   */
  'corvash:cpList': (chat: CpChat) => OpResult<{ list: CheckpointRow[]; interrupted?: string; restored?: string }>;
  /** `turn` is that of the `checkpoint` events. */
  'corvash:cpTurn': (request: CpChat & { turn: string }) => OpResult<{ files: DiffStat[] }>;
  /** What going back to before this turn would change. */
  'corvash:cpPlan': (request: CpChat & { turn: string; shown?: string[] }) => PlanOk | PlanFail | CpFailure;
  /**
   * The files that turns before this one have changed whose messages are no longer `shown`. A plan that is given the same
   * turns takes these changes back too.
   */
  'corvash:cpNotShown': (request: CpChat & { turn: string; shown: string[] }) => OpResult<{ files: ChangedFile[] }>;
  /** Gives the chat `as`, a new copy of this one in the same folder, checkpoints of its own. */
  'corvash:cpCopy': (request: CpChat & { as: string }) => OpResult<{ copied: number }>;
  /**
   * `also` names those of the plan's `foreign` and `unsure` files that are to be restored too. `rollback` needs `harness`.
   * When the conversation can't be rewound, the files are put back.
   */
  'corvash:cpRestore': (
    request: CpChat & { token: string; also?: string[]; rollback?: RollbackSpec; harness?: Harness },
  ) => CpRestoreOut;
  'corvash:cpUndo': (request: CpChat & { undo: string }) => UndoRes;
  /** For a chat that is being deleted, before `agent:reset`. */
  'corvash:cpPrune': (chat: CpChat) => OpResult<{ removed: number }>;
  /** The answer's `root` is the chat's project folder from now on. */
  'corvash:worktree': (chat: CpChat) => OpResult<{ root: string; branch: string }>;
  /** Without `force` a copy that holds work stays. */
  'corvash:worktreeFinish': (request: CpChat & { force?: boolean }) => OpResult<WorktreeFinish>;
  /** How many other hub chats run in this folder, inside it or around it. */
  'corvash:sharedRoot': (chat: CpChat) => OpResult<{ others: number }>;
}

export const rights: Rights<CorvashCheckpointRequests> = {
  'corvash:cpList': 'view',
  'corvash:cpTurn': 'view',
  'corvash:cpPlan': 'view',
  'corvash:cpNotShown': 'view',
  'corvash:cpCopy': 'never',
  'corvash:cpRestore': 'never',
  'corvash:cpUndo': 'never',
  'corvash:cpPrune': 'never',
  'corvash:worktree': 'never',
  'corvash:worktreeFinish': 'never',
  'corvash:sharedRoot': 'view',
};
