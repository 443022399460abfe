import type { BotEvent } from '@lumivane/core/bots';
import type { LiveChat, VaultState } from './engine.ts';

const LINES = 200;
const KEPT = 20;

/** How far back a message is looked for that may have come before. */
const KNOWN_LINES = 1000;

/** Whether the chat's log holds the message with this id. */
export async function isSaid(library: VaultState, { chat }: LiveChat, id: string): Promise<boolean> {
  const lines = await library.vs.chats.events(chat.botId, chat.id, { limit: KNOWN_LINES });
  return lines.some((line) => line.t === 'user' && line.id === id);
}

/** What the owner has written in a chat of late, oldest first. Nothing that a file has brought. */
export async function ownerWords(library: VaultState, { chat }: LiveChat): Promise<string[]> {
  const lines = await library.vs.chats.events(chat.botId, chat.id, { limit: LINES }).catch(() => []);
  const isOwners = (line: BotEvent) => line.t === 'user' && !line.auto && line.seq > (chat.importSeq ?? 0);
  return lines.flatMap((line) => (line.t === 'user' && isOwners(line) ? line.text : [])).slice(-KEPT);
}
