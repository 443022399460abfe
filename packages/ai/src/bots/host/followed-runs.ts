import type { RunId } from '@lumivane/core/bots';
import type { StartedRun } from '../runs/index.ts';
import type { VaultState } from './engine.ts';

/** Gives the chat to this run until it settles. */
export function followRun(library: VaultState, chatId: string, { runId, done }: StartedRun): void {
  library.liveRun.set(chatId, runId);
  library.lastRun.set(chatId, runId);
  library.dones.set(runId, done);
  void done.then(() => {
    if (library.dones.get(runId) === done) library.dones.delete(runId);
    if (library.liveRun.get(chatId) === runId) library.liveRun.delete(chatId);
    library.wake(chatId);
  });
}

/** Ends a run for good, where a failure must not stop what comes next. */
export const dropRun = (library: VaultState, runId: RunId, reason?: string): Promise<void> =>
  library.rt
    .cancel(runId, reason)
    .catch((error) => library.host.ports.log('bot-cancel', runId, String(error).slice(0, 300)));
