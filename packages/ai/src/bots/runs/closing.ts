import type { BotRun, RunStatus } from '@lumivane/core/bots';
import { type Message, textOf } from '../../messages/index.ts';
import type { RunCheckpoint, RunFile } from '../ports/index.ts';
import {
  asNews,
  fateText,
  hasMovedOn,
  lacksResults,
  meanwhile,
  pendingCall,
  readLedger,
  repairBatch,
  toolResult,
} from './history.ts';
import type { RunState } from './state.ts';
import { callTexts } from './texts.ts';
import type { RunEnd } from './types.ts';

export const endOf = ({ run, reason }: RunFile, messages: readonly Message[] = []): RunEnd => {
  // Before what it was told last stand the answers of earlier runs.
  const own = messages.slice(messages.findLastIndex(({ role }) => role === 'user') + 1);
  const answer = own.findLast((message) => message.role === 'assistant' && textOf(message).trim());
  return {
    runId: run.id,
    botId: run.botId,
    chatId: run.chatId,
    status: run.status,
    ...(reason && { reason }),
    ...(answer && { text: textOf(answer) }),
  };
};

/** For conversations in which every call has its result: nobody needs to look it up. */
const NOTHING_DONE = readLedger([]);

const emptyCheckpoint = ({ id, fence, model }: BotRun, at: number): RunCheckpoint => ({
  v: 1,
  runId: id,
  fence,
  systemPrompt: '',
  model,
  thinkingLevel: 'off',
  messages: [],
  batch: [],
  at,
  mcpUsed: [],
});

/** How a run is put aside, and how it ends: first its own file, then what others see of it. */
export function createClosing({ options, records, queue, dones, gaps, say, note }: RunState) {
  const { clock } = options.ports;

  /** Brings the chat's transcript up to what a waiting run has said. Who lost or never had the chat has nothing to add. */
  async function share({ joined, ...file }: RunFile): Promise<void> {
    const { run, checkpoint } = file;
    if (!checkpoint || !joined) return;
    const isTold = !lacksResults(checkpoint.messages, checkpoint.pendingCallId);
    await records.saveTranscript(run, meanwhile(file, isTold ? NOTHING_DONE : await records.ledger(run)));
    await records.keep(file);
  }

  /** Keeps a run that waits, and shows it. */
  async function settlePaused(file: RunFile): Promise<RunEnd> {
    const { run, checkpoint, reason } = file;
    await records.keep(file);
    if (run.pause?.card) await say(run, { t: 'card', card: run.pause.card });
    await say(run, { t: 'run', status: run.status, ...(reason && { reason }) });
    await share(file);
    return endOf(file, checkpoint?.messages);
  }

  /**
   * What follows from a run's end. Only when all of it is done does the run's file lose its conversation, so a file that
   * still has one tells `recover` to do it again.
   */
  async function conclude(file: RunFile): Promise<RunEnd> {
    const { joined: _shared, ...whole } = file;
    const { run, checkpoint, reason } = whole;
    const end = endOf(file, checkpoint?.messages);
    await options.ended?.(end).catch((error) => note('bot-run-ended', run, error));
    await records.keep(gaps.has(run.id) ? whole : { run, ...(reason && { reason }) });
    return end;
  }

  /** Leaves to the chat what an ended run was told and has done. Nothing in it stays without a result. */
  async function bequeath({ run, checkpoint, joined, told = [], reason }: RunFile): Promise<RunFile> {
    // Who had the chat knows all of it, also while the library's disk is away.
    const transcript = checkpoint && joined ? [] : await records.transcript(run);
    let all = transcript;
    if (checkpoint) {
      const ledger = lacksResults(checkpoint.messages) ? await records.ledger(run) : NOTHING_DONE;
      const waiting = pendingCall(checkpoint.messages, checkpoint.pendingCallId);
      const fate = ledger.fate(waiting?.call.id ?? '');
      const wasCancelled = fate === 'none' && run.status === 'cancelled';
      const text = wasCancelled ? callTexts.cancelled() : fateText(fate);
      const isUncertain = run.pause?.kind === 'uncertain';
      const result = waiting && toolResult(waiting.call, isUncertain ? callTexts.uncertain() : text);
      const own = repairBatch(checkpoint.messages, ledger, result);
      const news = waiting && result ? [asNews(waiting.call, result)] : [];
      all = !joined && hasMovedOn(transcript, own) ? [...transcript, ...news] : own;
    }
    const { pause: _over, ...rest } = run;
    const { pendingCallId: _answered, ...base } = checkpoint ?? emptyCheckpoint(run, clock.now());
    const messages = [...all, ...told];
    const file: RunFile = {
      run: rest,
      checkpoint: { ...base, messages, batch: [] },
      joined: true,
      ...(reason && { reason }),
    };
    await records.keep(file);
    await records.saveTranscript(run, messages);
    return file;
  }

  /** Ends a stored run that nobody works on. Others may be at work in its chat; they get to know of it afterwards. */
  async function closeStored(
    stored: RunFile,
    status: RunStatus,
    reason?: string,
    patch: Record<string, unknown> = { status: 'cancelled' },
  ): Promise<RunEnd> {
    const run: BotRun = { ...stored.run, status };
    const file: RunFile = { ...stored, run, reason };
    await records.keep(file);
    if (run.pause) await say(run, { t: 'card_update', cardId: run.pause.cardId, patch });
    await say(run, { t: 'run', status, ...(reason && { reason }) });
    const finish = async () => conclude(await bequeath(file));
    if (queue.running().includes(run.id)) return finish();
    const isFree = queue.isFree(run.chatId);
    // Under a name of its own: who cancels the run again takes only the run out of the queue.
    const finished = queue
      .enter({ id: `end of ${run.id}`, chatId: run.chatId, origin: 'closing' })
      .then((release) => finish().finally(release));
    if (isFree) return finished;
    const done = finished
      .catch((error) => {
        note('bot-close-failed', run, error);
        return endOf(file);
      })
      .finally(() => dones.delete(run.id));
    dones.set(run.id, done);
    return endOf(file);
  }

  /** Whatever still works on the run loses it. */
  const cancelStored = (file: RunFile, patch?: Record<string, unknown>, reason?: string): Promise<RunEnd> =>
    closeStored({ ...file, run: { ...file.run, fence: file.run.fence + 1 } }, 'cancelled', reason, patch);

  return { share, settlePaused, conclude, bequeath, closeStored, cancelStored };
}
