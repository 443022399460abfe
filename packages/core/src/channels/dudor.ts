import type { TranscriptEntry } from './agent.ts';
import type { Rights } from './rights.ts';

/** A message of the user's, named by its words and by how many later ones hold the same. */
export interface PiTarget {
  text: string;
  after: number;
}

export interface BranchNode {
  id: string;
  parent: string | null;
  text: string;
  /** The newest entry at or below it. */
  tip: string;
  /** It lies on the current branch. */
  on: boolean;
}

export interface BranchTree {
  nodes: BranchNode[];
  branches: number;
}

export interface BranchMessage {
  role: 'user' | 'assistant';
  text: string;
  /** `at` is the length of the text when the call began. */
  tools: { id: string; name: string; status: 'ok' | 'err'; at: number; args?: Record<string, unknown> }[];
}

export interface ProInfo {
  available: boolean;
  installed: boolean;
  extensions: { id: string; desc: string; on: boolean }[];
}

/** What Pi's extensions show. An empty text or list takes it away. */
export type ExtensionEvent =
  | { type: 'ext_notify'; text: string }
  | { type: 'ext_editor'; text: string }
  | { type: 'ext_status'; key: string; text: string }
  | { type: 'ext_widget'; key: string; lines: string[] };

/** Of a list of targets the first one that is found decides. */
export interface DudorRequests {
  'agent:proInfo': () => ProInfo;
  'agent:proInstall': () => void;
  'agent:proExtension': (id: string, on: boolean) => void;
  'agent:proCommands': (sid: string) => { name: string; description?: string }[];
  /**
   * What follows the target stays as a branch. `view` is how the chat shows it, and comes back with the branch. `recap`
   * tells of what stays, for a target that Pi knows only from a summary. Gives the tip of that branch.
   */
  'agent:proRewind': (
    sid: string,
    targets: PiTarget[],
    view?: Uint8Array,
    recap?: TranscriptEntry[],
  ) => string | undefined;
  'agent:proFork': (from: string, to: string, targets: PiTarget[]) => void;
  'agent:proTree': (sid: string) => BranchTree;
  /** Takes the view of the branch that is left. Gives that of the other, or where none was kept, what Pi knows of it. */
  'agent:proSwitchBranch': (sid: string, tip: string, view?: Uint8Array) => Uint8Array | BranchMessage[];
}

export const rights: Rights<DudorRequests> = {
  'agent:proInfo': 'view',
  'agent:proInstall': 'approve',
  'agent:proExtension': 'approve',
  'agent:proCommands': 'view',
  'agent:proRewind': 'operate',
  'agent:proFork': 'operate',
  'agent:proTree': 'view',
  'agent:proSwitchBranch': 'operate',
};

export interface DudorEvents {
  'agent:proProgress': [percent: number];
}
