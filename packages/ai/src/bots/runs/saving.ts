/*
 * Writes the state of a run at work to its record: the run itself, messages it was told but has
 * not taken in, an owner's answer, and a checkpoint of the conversation. Saves queue up under the
 * run's id and read the context when their turn comes, so a newer state is not overwritten by an
 * older one.
 */
import { createQueues } from '@lumivane/core/queue';
import type { Message } from '../../messages/index.ts';
import type { RunCheckpoint, RunFile } from '../ports/index.ts';
import { isCurrent, type RunContext } from './context.ts';
import { batchOf, storedMessages, withoutResult } from './history.ts';
import type { RunState } from './state.ts';
import { callTexts } from './texts.ts';

/** Stores runs at work, with their conversations. */
export function createSaving({ options, records }: Pick<RunState, 'options' | 'records'>) {
  const { clock } = options.ports;
  const saving = createQueues();

  const conversation = ({ loop }: RunContext): Message[] => storedMessages(loop.agent.state.messages as Message[]);

  function checkpointOf(context: RunContext, all = conversation(context)): RunCheckpoint {
    const { run, loop, pause, answer, pendingKey, mcpUsed, skipped } = context;
    // A pause takes precedence over an answer being carried out. Without either, the checkpoint
    // has no pending call, and `pendingKey` is left out too, even if the context has one.
    const pendingCallId = pause?.callId ?? answer?.callId;
    // `batchOf` below gets this same filtered list, so that the checkpoint's messages and batch
    // agree.
    const messages = withoutResult(all, pendingCallId);
    const { systemPrompt, thinkingLevel } = loop.agent.state;
    return {
      v: 1,
      runId: run.id,
      fence: run.fence,
      systemPrompt,
      model: run.model,
      thinkingLevel,
      messages,
      ...(pendingCallId && { pendingCallId, ...(pendingKey && { pendingKey }) }),
      batch: batchOf(messages, pendingCallId, skipped),
      at: clock.now(),
      mcpUsed: [...mcpUsed],
    };
  }

  /** Stores a run at work as it stands when its turn comes. */
  const save = (context: RunContext): Promise<void> =>
    saving(context.run.id, async () => {
      // Checked inside the job: the run may have lost its standing while the save waited, and then
      // nothing is written.
      if (!isCurrent(context)) throw new Error(callTexts.stopped());
      const { run, told, answer, isJoined, noted } = context;
      const messages = conversation(context);
      const file: RunFile = {
        run,
        // Without any, it has not begun.
        ...(messages.length > 0 && { checkpoint: checkpointOf(context, messages) }),
        ...(isJoined && { joined: true }),
        ...(told.size > 0 && { told: [...told.values()] }),
        ...(answer && { answer }),
      };
      // Its conversation builds on the outcomes.
      await records.put(file, noted);
    });

  return {
    conversation,
    checkpointOf,
    save,
    /** Resolves when no write of the run is on its way. */
    saved: ({ run, noted }: RunContext): Promise<unknown> => saving(run.id, () => noted),
  };
}
