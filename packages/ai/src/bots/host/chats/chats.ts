/*
 * The chat in which a bot reaches its owner is found or made here, and chats are deleted with all
 * that hangs on them. The two are tied together by primaryChat in the bot's config: removeChat
 * takes the entry out when that chat goes, and the next mainChat call chooses another chat and
 * saves it. Removal ends the work in a chat first, then deletes its lines, and only then forgets
 * it in memory and tells the clients.
 */
import { LOCAL_DEVICE } from '@lumivane/core/bots';
import { saveBotConfig, unlockConfigs } from '../config.ts';
import { type BotEntry, chatOf, type LiveChat, saveChat, type VaultState } from '../engine.ts';
import { dropRun } from '../followed-runs.ts';
import { botChanged, summaryChanged } from '../status.ts';
import { leaveInbox, queuedIn } from './inbox.ts';
import { newChat } from './live-chats.ts';
import { stopChat } from './stop-chat.ts';

/** Where a bot reaches its owner outside a conversation. That chat may have been deleted, or never have come along. */
export async function mainChat(library: VaultState, entry: BotEntry): Promise<string> {
  const { chats } = library;
  const { bot, config } = entry;
  const { primaryChat = '' } = config ?? {};
  // A bot without a config gets an empty id, and no chat is made for it.
  if (!config || chats.has(primaryChat)) return primaryChat;
  const own = Array.from(chats.values(), ({ chat }) => chat).filter(
    ({ botId, kind, asker, archived }) => botId === bot.id && kind === 'chat' && !asker && !archived,
  );
  // The times are ISO strings, so comparing them as text orders them by time, here with the latest
  // first.
  let latest = own.sort((one, other) => (one.updated < other.updated ? 1 : -1))[0];
  if (!latest) {
    const live = newChat(library, bot.id);
    await saveChat(library, live);
    latest = live.chat;
  }
  await unlockConfigs(library);
  // The config is read from the entry again, since it may have been replaced during the awaits
  // above.
  await saveBotConfig(library, entry, { ...(entry.config ?? config), primaryChat: latest.id }, LOCAL_DEVICE);
  return latest.id;
}

/** Nobody has written into it yet. */
export const isUnused = ({ chat }: LiveChat): boolean => chat.kind === 'chat' && chat.lastSeq === 0 && !chat.title;

/** Deletes a chat with its lines, and ends what works in it. */
export async function removeChat(library: VaultState, chatId: string): Promise<void> {
  const { host, v, vs, chats, runs, cards, expired, drafts } = library;
  const live = chatOf(library, chatId);
  const { botId } = live.chat;
  host.options.stopZarize?.(v, botId, chatId);
  // Stopping, clearing the queue and dropping the runs come before the deletion, so that none of
  // them goes on writing into a chat whose lines are gone.
  await stopChat(library, chatId);
  await leaveInbox(library, new Set(queuedIn(library, chatId).map(({ id }) => id)));
  const open = [...runs].filter(([, run]) => run.chatId === chatId).map(([id]) => id);
  await Promise.all(open.map((id) => dropRun(library, id)));
  // If this fails, the call rejects and the chat stays in the library. The later removals for
  // members, drafts and grants swallow their errors, because the chat itself is gone by then.
  await live.q(() => vs.chats.remove(botId, chatId));
  // Members keep their own conversations of a group.
  for (const member of live.chat.members ?? []) await vs.chats.remove(member, chatId).catch(() => {});
  chats.delete(chatId);
  library.texts.delete(chatId);
  for (const list of [cards, expired, drafts])
    for (const [cardId, card] of list) if (card.chatId === chatId) list.delete(cardId);
  await vs.drafts.put([...drafts.values()]).catch(() => {});
  await vs.grants.remove(chatId).catch((error) => host.ports.log('bot-grants', chatId, String(error).slice(0, 300)));
  if (library.active) host.clients.push({ t: 'chat.removed', botId, chatId }, { botId, chatId, kind: 'state' });
  const entry = library.bots.get(botId);
  if (entry?.config?.primaryChat === chatId) {
    await unlockConfigs(library);
    // The key is left out altogether, so mainChat sees no chat rather than the id of a deleted
    // one.
    const { primaryChat: _, ...config } = entry.config;
    await saveBotConfig(library, entry, config, LOCAL_DEVICE);
  } else if (entry) botChanged(library, entry);
  summaryChanged(host);
}
