// An interrupt ends the model's turn, but not the commands that it has started.
import type { Call } from './protocol.ts';

export type ReclaimResult = 'ok' | 'unsupported' | 'failed';

/** Ends the terminals of these command items. It never rejects. */
export type TerminateBackground = (call: Call, threadId: string, itemIds: string[]) => Promise<ReclaimResult>;

const UNKNOWN_TO_IT = [-32600, -32601, -32602];

/** A version that lacks the method is asked only once. */
export function createReclaimer(): TerminateBackground {
  let isUnsupported = false;

  return async (call, threadId, itemIds) => {
    if (isUnsupported) return 'unsupported';
    try {
      // A command that had to be approved does not tell its handle when it starts.
      type Terminals = { data: { itemId: string; processId: string }[] };
      const { data } = await call<Terminals>('thread/backgroundTerminals/list', { threadId });
      const ends = await Promise.allSettled(
        data
          .filter(({ itemId }) => itemIds.includes(itemId))
          .map(({ processId }) => call('thread/backgroundTerminals/terminate', { threadId, processId })),
      );
      return ends.every(({ status }) => status === 'fulfilled') ? 'ok' : 'failed';
    } catch (error) {
      isUnsupported = UNKNOWN_TO_IT.includes(Object(error).code);
      return isUnsupported ? 'unsupported' : 'failed';
    }
  };
}
