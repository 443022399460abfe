import type { BotEvent } from '@lumivane/core/bots';
import type { LiveChat, VaultState } from './engine.ts';

const LINES = 200;
const KEPT = 20;

/** What the owner has written in a chat of late, oldest first. Nothing that a file has brought. */
export async function ownerWords(library: VaultState, { chat }: LiveChat): Promise<string[]> {
  const lines = await library.vs.chats.events(chat.botId, chat.id, { limit: LINES }).catch(() => []);
  const isOwners = (line: BotEvent) => line.t === 'user' && !line.auto && line.seq > (chat.importSeq ?? 0);
  return lines.flatMap((line) => (line.t === 'user' && isOwners(line) ? line.text : [])).slice(-KEPT);
}
