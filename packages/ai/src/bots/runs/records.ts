import type { BotRun, ChatGrants, RunId } from '@lumivane/core/bots';
import { createQueues } from '@lumivane/core/queue';
import type { Message } from '../../messages/index.ts';
import { restoredMessages } from '../../turn/index.ts';
import { headOf } from '../lines/index.ts';
import type { BotPorts, RunFile, RunFilter, RunHead, VaultStore } from '../ports/index.ts';
import { readLedger } from './history.ts';
import { createKeptWrites } from './kept.ts';

/** By store: when a library is closed and opened again, what the disk has not taken yet goes on waiting. */
const keptWrites = new WeakMap<VaultStore['runs'], ReturnType<typeof createKeptWrites>>();

/** The stored runs and conversations of a library, as they stand even while the disk refuses to take them. */
export function createRecords(
  { runs, chats, effects, grants }: VaultStore,
  { clock, log }: Pick<BotPorts, 'clock' | 'log'>,
) {
  const kept = keptWrites.get(runs) ?? createKeptWrites(clock, log);
  keptWrites.set(runs, kept);
  const runKey = (id: RunId) => `run ${id}`;
  /** In a group every member has a conversation of its own. */
  const transcriptKey = ({ botId, chatId }: Pick<BotRun, 'botId' | 'chatId'>) => `transcript ${botId} ${chatId}`;
  const grantsKey = (chatId: string) => `grants ${chatId}`;
  const inTurn = createQueues();

  /** Puts what the disk has not taken yet in the place of what is stored. */
  function withWaiting<Kind extends Pick<RunFile, 'run'>>(
    { botId, status }: RunFilter,
    stored: Kind[],
    shown: (file: RunFile) => Kind,
  ): Kind[] {
    const waiting = kept.values<RunFile>('run ');
    const isMeant = ({ run }: RunFile) => (!botId || run.botId === botId) && (!status || status.includes(run.status));
    return [
      ...stored.filter(({ run }) => !waiting.some((file) => file.run.id === run.id)),
      ...waiting.filter(isMeant).map(shown),
    ];
  }

  return {
    get: async (id: RunId): Promise<RunFile | null> => kept.get<RunFile>(runKey(id)) ?? (await runs.get(id)),
    list: async (filter: RunFilter): Promise<RunFile[]> => withWaiting(filter, await runs.list(filter), (file) => file),
    open: async (filter: RunFilter = {}): Promise<RunHead[]> => withWaiting(filter, await runs.open(filter), headOf),
    /** Rejects when it couldn't be stored. */
    put: (file: RunFile, after?: Promise<unknown>): Promise<void> => kept.write(() => runs.put(file, after)),
    /** For what has already happened. */
    keep: (file: RunFile): Promise<void> => kept.keep(runKey(file.run.id), file, () => runs.put(file)),
    remove: (id: RunId): Promise<void> => runs.remove(id),
    /** Rejects while something waits that the disk has not taken. */
    written: (): Promise<void> => kept.write(async () => {}),

    async transcript(run: BotRun): Promise<Message[]> {
      const saved = kept.get<Message[]>(transcriptKey(run)) ?? (await chats.transcript(run.botId, run.chatId));
      return restoredMessages(saved ?? []);
    },
    saveTranscript: (run: BotRun, messages: Message[]): Promise<void> =>
      kept.keep(transcriptKey(run), messages, () => chats.saveTranscript(run.botId, run.chatId, messages)),

    grants: async (chatId: string): Promise<ChatGrants | null> =>
      kept.get<ChatGrants>(grantsKey(chatId)) ?? (await grants.get(chatId)),
    /**
     * Rejects when it couldn't be stored, unless what has changed is only what the chat has read: that must count anyway.
     * The old record given back writes nothing.
     */
    changeGrants: (
      chatId: string,
      update: (old: ChatGrants | null) => ChatGrants,
      always?: 'always',
    ): Promise<ChatGrants> =>
      inTurn(chatId, async () => {
        const old = kept.get<ChatGrants>(grantsKey(chatId)) ?? (await grants.get(chatId));
        const next = update(old);
        if (next === old) return next;
        const write = () => grants.put(next);
        await (always ? kept.keep(grantsKey(chatId), next, write) : kept.write(write));
        return next;
      }),

    async ledger({ id: runId, recorded }: BotRun) {
      const found = await effects.list({ runId }).catch(() => null);
      return readLedger(recorded && found?.length === 0 ? null : found);
    },
  };
}
