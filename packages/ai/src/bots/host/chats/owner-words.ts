import type { BotEvent, BotRoutine } from '@lumivane/core/bots';
import type { LiveChat, VaultState } from '../engine.ts';

const LINES = 200;
const KEPT = 20;

/** How far back a message is looked for that may have come before. */
const KNOWN_LINES = 1000;

async function readSaid(library: VaultState, { chat }: LiveChat): Promise<Set<string>> {
  const lines = await library.vs.chats.events(chat.botId, chat.id, { limit: KNOWN_LINES });
  return new Set(lines.flatMap((line) => (line.t === 'user' && line.id) || []));
}

/** Whether the chat's log holds the message with this id. The log is read once; `noteSaid` adds what comes later. */
export async function isSaid(library: VaultState, live: LiveChat, id: string): Promise<boolean> {
  live.said ??= readSaid(library, live);
  try {
    return (await live.said).has(id);
  } catch (error) {
    live.said = undefined;
    throw error;
  }
}

/** For a line that was stored just now, though the log may be read at this moment. */
export function noteSaid({ said }: LiveChat, line: BotEvent): void {
  if (line.t !== 'user' || !line.id) return;
  const { id } = line;
  said?.then(
    (ids) => ids.add(id),
    () => {},
  );
}

/** What the owner has written in a chat of late, oldest first. Nothing that a file has brought. */
export async function ownerWords(library: VaultState, { chat }: LiveChat): Promise<string[]> {
  const lines = await library.vs.chats.events(chat.botId, chat.id, { limit: LINES }).catch(() => []);
  const isOwners = (line: BotEvent) => line.t === 'user' && !line.auto && line.seq > (chat.importSeq ?? 0);
  return lines.flatMap((line) => (line.t === 'user' && isOwners(line) ? line.text : [])).slice(-KEPT);
}

/** What of a routine counts as the owner's words: nothing that a bot wrote after reading outside content. */
export const routineWords = ({ prompt, afterWeb }: BotRoutine): string[] => (afterWeb ? [] : [prompt]);
