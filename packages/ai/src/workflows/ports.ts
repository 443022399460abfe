import type { WorkflowEvent } from '@lumivane/core/channels';
import type { Fingerprints } from '../fingerprints/index.ts';
import type { ScriptPort } from '../sandbox/index.ts';
import type { TaskPorts } from '../subagents/index.ts';
import type { JournalLine } from './journal.ts';

export interface WorkflowPorts extends TaskPorts {
  spawn(): ScriptPort;
  journal(run: string): {
    /** Lines are written in the order of the calls. */
    append(line: JournalLine): Promise<void>;
    read(): Promise<JournalLine[] | undefined>;
  };
  /** How many workers of a run act at once. */
  concurrency: number;
  root: string;
  /** File names compare without case. */
  caseless: boolean;
  /** Null when the project can't be compared. */
  projectChanges(since?: string): Promise<Fingerprints | null>;
  savedNames: string[];
  /** Asked whenever a worker starts. */
  readOnly(): boolean;
  event(parent: string, run: string, event: WorkflowEvent): void;
}
