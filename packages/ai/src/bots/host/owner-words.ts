import type { LiveChat, VaultState } from './engine.ts';

const LINES = 200;
const KEPT = 20;

/** What the owner has written in a chat of late, oldest first. */
export async function ownerWords(library: VaultState, { chat }: LiveChat): Promise<string[]> {
  const lines = await library.vs.chats.events(chat.botId, chat.id, { limit: LINES }).catch(() => []);
  return lines.flatMap((line) => (line.t === 'user' && !line.auto ? line.text : [])).slice(-KEPT);
}
