import type { AgentEvent, Usage } from './agent.ts';
import type { Rights } from './rights.ts';

/** The git working copy that a subagent has for itself. */
export interface WorkingCopy {
  root: string;
  branch: string;
}

/** What a subagent does, shown under the call that started it. */
export type SubEvent =
  | Extract<AgentEvent, { type: 'delta' | 'retract' | 'tool_start' | 'tool_end' }>
  | { type: 'state'; running: boolean; kind?: string; bg?: boolean; stopped?: boolean; copy?: WorkingCopy }
  | { type: 'error'; message: string }
  | { type: 'usage'; usage: Usage };

export type EntryStatus = 'queued' | 'running' | 'done' | 'failed' | 'stopped' | 'interrupted';

/** One worker of a workflow run. */
export interface WorkflowEntry {
  id: string;
  label: string;
  phase?: string;
  status: EntryStatus;
  /** Why it failed. */
  reason?: string;
  /** What it changed, relative to the project. */
  files: string[];
  /** Holds its changes, when it worked in a working copy of its own. */
  branch?: string;
  branches?: string[];
  tokens: number;
  at?: number;
  endAt?: number;
}

export type WorkflowState = 'running' | 'done' | 'failed' | 'stopped' | 'interrupted';

/** A run's latest attempt. */
export interface WorkflowStatus {
  run: string;
  title: string;
  attempts: number;
  state: WorkflowState;
  entries: WorkflowEntry[];
  counts: Record<Exclude<EntryStatus, 'queued' | 'running'>, number>;
  total: number;
  scriptErrors: string[];
  files: string[];
  branches: string[];
  tokens: number;
  startedAt?: number;
  endedAt?: number;
}

export type WorkflowEvent =
  | { type: 'start'; title: string; script: string; at: number }
  | { type: 'phase'; title: string }
  | { type: 'log'; message: string }
  | { type: 'entry'; entry: WorkflowEntry }
  | { type: 'finish'; summary: WorkflowStatus };

/** From the background; the page sends `text` in as an automatic message. */
export interface Report<Type = 'sub_done' | 'bg_done'> {
  type: Type;
  id: string;
  parent?: string;
  title: string;
  text: string;
  wf?: boolean;
}

/** These may come after their turn has ended. `parent` is the id of the call that handed the work out, but for a command. */
export type DelegationEvent =
  | { type: 'sub'; parent: string; ev: SubEvent }
  | Report<'sub_done'>
  | Report<'bg_done'>
  | { type: 'wf'; parent: string; run: string; ev: WorkflowEvent };

export interface SubagentRequests {
  /** Stops the subagent that this call started. False when it does not run. */
  'agent:stopSub': (sid: string, call: string) => boolean;
  /** What still works for a conversation: the calls that started subagents, and the ids of workflow runs. */
  'agent:delegated': (sid: string) => { subs: string[]; runs: string[] };
  /** Whether the page is to do what it was left: another one may have done it by now. */
  'agent:takeWork': (id: string) => boolean;
  /** It has done that, such as saved a report in its conversation's file. Until then it may be left to another page. */
  'agent:reportSaved': (id: string) => void;
  'agent:workflowStop': (run: string) => boolean;
  /** Null for a run without a journal on this computer. */
  'agent:workflowStatus': (run: string) => WorkflowStatus | null;
}

export const rights: Rights<SubagentRequests> = {
  'agent:stopSub': 'operate',
  'agent:delegated': 'view',
  'agent:takeWork': 'operate',
  'agent:reportSaved': 'operate',
  'agent:workflowStop': 'operate',
  'agent:workflowStatus': 'view',
};
