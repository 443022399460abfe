/*
 * Wraps a chat store so that lines the disk refuses wait in memory, one Waiting per chat, and can
 * still be read in their place. While nothing waits for a chat, keep appends directly; after a
 * refusal its lines go through write, and retryLater sets a timer of ten seconds after a failure.
 * Reading merges the waiting lines into the stored ones, and append first writes what waits, so
 * that older lines reach the disk before newer ones.
 */
import type { BotEvent, BotId } from '@lumivane/core/bots';
import type { BotPorts, VaultStore } from '../ports/index.ts';

const RETRY_MS = 10_000;

type ChatStore = VaultStore['chats'];

interface Waiting {
  botId: BotId;
  lines: BotEvent[];
  writing?: Promise<void>;
  isRetrying?: boolean;
}

export interface KeptChats extends ChatStore {
  /**
   * Adds a line that has been said already. One that the disk refuses is read from here with the others, and written as
   * soon as the disk takes it. Answers whether it has.
   */
  keep(bot: BotId, chat: string, line: BotEvent): Promise<boolean>;
  /** Tries once more, before this process ends. */
  writeKept(): Promise<void>;
}

const inOrder = (lines: BotEvent[]) => lines.sort((a, b) => a.seq - b.seq);

export function keepLines(chats: ChatStore, { clock, log }: Pick<BotPorts, 'clock' | 'log'>): KeptChats {
  const waiting = new Map<string, Waiting>();

  async function writeAll(chatId: string, own: Waiting): Promise<void> {
    try {
      // A line that comes in during the append is not in the copy, so it stays in own.lines and
      // goes with the next round.
      while (own.lines.length > 0) {
        const lines = [...own.lines];
        await chats.append(own.botId, chatId, lines);
        own.lines = own.lines.filter((line) => !lines.includes(line));
      }
      if (waiting.get(chatId) === own) waiting.delete(chatId);
    } finally {
      own.writing = undefined;
    }
  }
  function write(chatId: string, own: Waiting): Promise<void> {
    // Callers that come during a write share it, since its loop also takes the lines they added.
    // Two writes at once would append the same lines twice.
    own.writing ??= writeAll(chatId, own);
    return own.writing;
  }

  function retryLater(chatId: string, own: Waiting): false {
    // One timer per chat is enough, because a write takes all lines that wait by then.
    if (own.isRetrying) return false;
    own.isRetrying = true;
    clock.after(RETRY_MS, () => {
      own.isRetrying = false;
      write(chatId, own).catch(() => retryLater(chatId, own));
    });
    return false;
  }

  return {
    ...chats,

    async append(botId, chatId, lines) {
      const own = waiting.get(chatId);
      if (own) await write(chatId, own);
      await chats.append(botId, chatId, lines);
    },

    async keep(botId, chatId, line) {
      try {
        if (!waiting.has(chatId)) {
          await chats.append(botId, chatId, [line]);
          return true;
        }
      } catch (error) {
        log('bot-append', chatId, String(error).slice(0, 300));
      }
      // Looked up after the await, as another call may have begun to wait for this chat meanwhile.
      const own = waiting.get(chatId) ?? { botId, lines: [] };
      waiting.set(chatId, own);
      own.lines.push(line);
      inOrder(own.lines);
      return write(chatId, own).then(
        () => true,
        () => retryLater(chatId, own),
      );
    },

    async events(botId, chatId, range = {}) {
      // Taken before the store is read. A line that is written in between is then in both, and
      // known drops the second copy; the other way round it could be in neither.
      const kept = waiting.get(chatId)?.lines ?? [];
      const stored = await chats.events(botId, chatId, range);
      if (kept.length === 0) return stored;
      const { after = Number.NEGATIVE_INFINITY, before = Number.POSITIVE_INFINITY, limit } = range;
      const known = new Set(stored.map(({ seq }) => seq));
      const late = kept.filter(({ seq }) => seq > after && seq < before && !known.has(seq));
      const all = inOrder([...stored, ...late]);
      if (limit === undefined) return all;
      // The merge can exceed the limit again. With 3, 4, 5 stored, 6 waiting and a limit of 3, a
      // read without after gives the newest, 4 to 6, and one after 2 gives the next, 3 to 5.
      return range.after === undefined ? all.slice(-limit) : all.slice(0, limit);
    },

    async remove(botId, chatId) {
      const own = waiting.get(chatId);
      // Leaves a pending retry nothing to write back into the removed chat.
      if (own) own.lines = [];
      await chats.remove(botId, chatId);
    },

    async writeKept() {
      // Settles even where a chat still fails, so one refusal does not hide the others.
      await Promise.allSettled([...waiting].map(([chatId, own]) => write(chatId, own)));
    },
  };
}
