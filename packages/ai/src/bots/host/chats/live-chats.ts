import type { BotChat, BotId } from '@lumivane/core/bots';
import { createSharedQueue } from '@lumivane/core/queue';
import type { LiveChat, VaultState } from '../engine.ts';

function liveChat(chat: BotChat): LiveChat {
  const { alone, together } = createSharedQueue();
  return { chat, q: alone, lines: together, seqOk: false, titling: false, isStale: false };
}

/** Reads the chats that are stored here for a bot; `anew` also those that are known, when others have written them. */
export async function loadChats(library: VaultState, botId: BotId, anew = false): Promise<void> {
  for (const chat of await library.vs.chats.list(botId)) {
    const known = library.chats.get(chat.id);
    if (known && !anew) continue;
    library.chats.set(chat.id, liveChat(chat));
    library.texts.delete(chat.id);
  }
}

/** Opens a chat. It is stored with its first change. */
export function newChat(library: VaultState, botId: BotId, more: Partial<BotChat> = {}): LiveChat {
  const { clock, newId } = library.host.ports;
  const now = new Date(clock.now()).toISOString();
  const chat: BotChat = {
    id: `ch${newId()}`,
    botId,
    kind: 'chat',
    title: '',
    created: now,
    updated: now,
    lastSeq: 0,
    ...more,
  };
  const live = { ...liveChat(chat), seqOk: true };
  library.chats.set(chat.id, live);
  if (library.active) library.host.clients.push({ t: 'chat', chat: { ...chat } }, { botId, kind: 'state' });
  return live;
}
