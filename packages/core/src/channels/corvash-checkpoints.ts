// What the hub's file checkpoints answer.

export interface DiffStat {
  /** Relative to the project, with slashes. */
  path: string;
  /** Added, deleted, modified, or of another type now. */
  status: 'A' | 'D' | 'M' | 'T';
  add: number;
  del: number;
  binary?: true;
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

export interface PlanOk {
  ok: true;
  /** Confirms this plan: once, and within ten minutes. */
  token: string;
  turn: string;
  /** What the restore will do: it creates `A` and deletes `D`. */
  files: PlanFile[];
  patch: string;
  truncated: boolean;
  /** Changed since the chat's last checkpoint, by the user or another program. The restore overwrites these too. */
  foreign: string[];
  shadow: boolean;
  /** A nested repository holds changes that no checkpoint knows. */
  nested: boolean;
}

export type PlanFail = GateRefusal | { ok: false; reason: 'none' | 'git' | 'empty'; error: string };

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
