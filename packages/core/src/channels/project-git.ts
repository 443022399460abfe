import type { Rights } from './rights.ts';

export interface GitInfo {
  installed: boolean;
  version?: string;
  /** The program's absolute path. */
  bin?: string;
}

export type ClonePhase = 'start' | 'counting' | 'receiving' | 'resolving' | 'checkout';

export interface CloneJob {
  id: string;
  /** Without credentials. */
  url: string;
  path: string;
  name: string;
  phase: ClonePhase | 'failed' | 'done' | 'canceled';
  percent: number;
  error?: string;
}

export type GitLookup = { ok: true; defaultBranch?: string } | { ok: false; error: string };

export interface Subfolders {
  /** Absolute. */
  path: string;
  /** Null when the folder does not exist or can't be read. */
  names: string[] | null;
}

export interface ProjectGitRequests {
  /** The folder in which new projects are made. */
  'agent:projectsRoot': () => string;
  'agent:setProjectsRoot': (folder: string) => string;
  /** A project whose first commit failed still stands. */
  'agent:createProject': (project: { name: string }) => { path: string; commitError?: string };
  'agent:gitLookup': (repository: { url: string }) => GitLookup;
  'agent:cloneStart': (clone: { url: string; dest: string }) => { id: string; path: string };
  'agent:cloneCancel': (job: { id: string }) => void;
  /** Removes what a failed job has left. */
  'agent:cloneDiscard': (job: { id: string }) => void;
  /** All jobs, and as done those of the probed folders that hold a finished clone. */
  'agent:cloneStatus': (probe?: string[]) => CloneJob[];
  'agent:ensureDir': (folder: { path: string }) => { path: string };
  /** For completing a typed path, which may begin with `~`. Unlike `agent:listDir` it makes no file readable. */
  'agent:subfolders': (folder: string) => Subfolders;
  'agent:gitInfo': (fresh?: boolean) => GitInfo;
  'agent:gitInstall': () => 'xcode-select' | 'web';
}

export const rights: Rights<ProjectGitRequests> = {
  'agent:projectsRoot': 'view',
  'agent:setProjectsRoot': 'approve',
  'agent:createProject': 'operate',
  'agent:gitLookup': 'operate',
  'agent:cloneStart': 'approve',
  'agent:cloneCancel': 'approve',
  'agent:cloneDiscard': 'approve',
  'agent:cloneStatus': 'view',
  'agent:ensureDir': 'operate',
  'agent:subfolders': 'operate',
  'agent:gitInfo': 'view',
  'agent:gitInstall': 'never',
};

export interface ProjectGitEvents {
  'agent:clone': [job: CloneJob];
}
