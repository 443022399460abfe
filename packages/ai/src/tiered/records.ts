// Pi's messages can't be marked once they are written, so its automatic folds are entries of their own in the session.
import type { Fold, Message } from '../messages/index.ts';
import { type History, withFolds } from './folds.ts';

export const TIERED_ENTRY = 'lumivane-tiered';
/** Begins the notifications by which the extension tells of a fold. */
export const TIERED_NOTICE = 'lumivane:tiered ';

export interface FoldRecord {
  /** Position and timestamp of the message that carries the blocks. */
  at: number;
  atTs?: number;
  blocks: Fold[];
  /** Of the requests for the summaries. */
  usage?: { input: number; output: number; cost: number };
}

export const recordsIn = (branch: readonly { type: string; customType?: string; data?: unknown }[]): FoldRecord[] =>
  branch.flatMap(({ type, customType, data }) =>
    type === 'custom' && customType === TIERED_ENTRY && data ? (data as FoldRecord) : [],
  );

/** The history with each record on its message, if that is still where it was. */
export function attachRecords(history: History, records: readonly FoldRecord[]): Message[] {
  const marked = [...history];
  for (const { at, atTs, blocks } of records) {
    const isThere = marked[at] && (atTs === undefined || marked[at].timestamp === atTs);
    if (isThere && Array.isArray(blocks)) marked[at] = withFolds(marked[at], blocks);
  }
  return marked;
}
