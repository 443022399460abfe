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
  tools: { id: string; name: string; status: 'ok' | 'err'; args?: Record<string, unknown> }[];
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
  /** What follows the target stays as a branch. */
  'agent:proRewind': (sid: string, targets: PiTarget[]) => void;
  'agent:proFork': (from: string, to: string, targets: PiTarget[]) => void;
  'agent:proTree': (sid: string) => BranchTree;
  'agent:proSwitchBranch': (sid: string, tip: string) => BranchMessage[];
}

export interface DudorEvents {
  'agent:proProgress': [percent: number];
}
