import type {
  CmdEntry,
  KvGoal,
  KvLogin,
  ResolvedCaps,
  RolledBack,
  ShellInfo,
  ShellModels,
  ShellState,
} from '@lumivane/core/channels';
import type { ShellMeta } from '../catalog/index.ts';
import type { HistoryItem, HistoryRead } from '../history/index.ts';
import type { KvDeps, McpAttachment, McpServerSpec, RunTurn } from './turn.ts';

export type ProbeResult = { ok: boolean; state?: ShellState } & Pick<ShellInfo, 'extra' | 'badges'>;

export interface ModelCtx extends Pick<KvDeps, 'env' | 'loginPath' | 'isPackaged' | 'version'> {
  /** Asked only where the list needs the installed shell. */
  info(): Promise<ShellInfo>;
}

export interface LoginCtx extends Pick<KvDeps, 'env' | 'loginPath' | 'version'> {
  info: ShellInfo;
  timeout?: number;
  configDir?: string;
}

export type CommandsCtx = LoginCtx & { root: string };

export interface AskAnswer {
  id: string;
  /** Null cancels. */
  answers: Record<string, string | string[]> | null;
}

export interface InjectResult {
  /** The one to go on with. */
  session: string;
  /** A new session file, or appended to an open session. */
  mode: 'file' | 'inject';
  /** The configuration folder that was written into. */
  home?: string;
  /** The only thing that an undo deletes. */
  file?: string;
  lines: number;
  bytes?: number;
  /** The CRC-32 of the new file. */
  checksum?: number;
  /** What the shell's reader gives for the new file. */
  read?: HistoryRead;
  /** The shell's version that the file was written for. */
  version?: string;
  provider?: string;
}

type SessionOp<Options, Result> = (
  deps: KvDeps,
  request: { sid: string; root: string; session: string; info: ShellInfo } & Options,
) => Promise<Result>;

/** One conversation never has two of these under way. Positions come from `harness_head` events. */
export interface ShellImpl {
  runTurn: RunTurn;
  /** `runTurn` is called while the turn's checkpoint is still being taken, and lets nothing be written before its end. */
  startsEarly?: boolean;
  /** The checkpoint of an early turn begins when the shell first asks for it, or when the answer begins. */
  timesCheckpoint?: boolean;
  /** Its process stays between turns, and knows only the token that it was given first. */
  isResident?: boolean;
  /** Ends what is kept for a conversation between its turns. */
  stop?(sid: string): unknown;
  stopAll?(): unknown;
  /** Whether there were background tasks, between turns. */
  stopBg?(sid: string): boolean;
  /** A second check that it is usable, after its version was read. */
  probe?(path: string, env: NodeJS.ProcessEnv, timeout: number): Promise<ProbeResult>;
  models(ctx: ModelCtx): Promise<ShellModels>;
  clearModelCache?(): void;
  resolveCaps?(info: ShellInfo): ResolvedCaps | undefined;
  /** Copies the session up to `head`, or its first `atTurn` turns, or all of it. */
  fork?: SessionOp<{ head?: string; atTurn?: number }, { session: string }>;
  /** Takes back turns, never files: from `drop`, after `keep`, or the last `turns`. */
  rollback?: SessionOp<{ turns: number; drop?: string; keep?: string }, RolledBack>;
  /** Never changes the session's file. */
  readHistory?(deps: KvDeps, request: { root: string; session: string; info: ShellInfo }): Promise<HistoryRead>;
  /** Makes a new session of the items, or appends them to `session`. Every call must be a command with its result. */
  injectHistory?(
    deps: KvDeps,
    request: { sid: string; root: string; session?: string; items: HistoryItem[]; info: ShellInfo },
  ): Promise<InjectResult>;
  compact?: RunTurn;
  goal?: RunTurn;
  goalOp?: SessionOp<{ op: 'pause' | 'clear' | 'get' }, { goal: KvGoal | null }>;
  mcpAttach?(servers: McpServerSpec[]): McpAttachment;
  /** Opens no session and reads no credential file. */
  login?(ctx: LoginCtx): Promise<KvLogin>;
  commands?(ctx: CommandsCtx): Promise<CmdEntry[]>;
  answerAsk?(sid: string, answer: AskAnswer): Promise<void>;
}

export type ShellAdapter = ShellImpl & { meta: ShellMeta };
