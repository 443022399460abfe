import type { BotChat, BotId } from '@lumivane/core/bots';
import { switchMode, useAppStore } from '../../frame/app/index.ts';
import { registerNavSource } from '../../frame/history/index.ts';
import { isNarrow } from '../../kit/appearance/index.ts';
import { preference } from '../../kit/preferences/index.ts';
import { askBots } from './connection.ts';
import { botsState, useBotsStore } from './store.ts';

const lastBot = preference<string>('bots-selected', '');

/** A bot's own conversations, the last used first. */
export const chatsOf = (chats: Record<string, BotChat>, botId: BotId): BotChat[] =>
  Object.values(chats)
    .filter((chat) => chat.botId === botId && !chat.archived)
    .sort((a, b) => (a.updated < b.updated ? 1 : -1));

/** The chat that shows for a bot: the chosen one while it exists, else its main one. */
export function shownChat(botId: BotId): string | undefined {
  const { open, chats, bots } = botsState();
  const candidates = [open[botId], bots[botId]?.config?.primaryChat];
  return candidates.find((id) => id && chats[id]) ?? chatsOf(chats, botId)[0]?.id;
}

export function selectBot(bot: BotId | null, chatId?: string): void {
  useBotsStore.setState(({ open }) => ({ bot, ...(bot && chatId && { open: { ...open, [bot]: chatId } }) }));
  lastBot.set(bot ?? '');
  // The list lies over the chat there.
  if (bot && isNarrow()) useAppStore.getState().patch({ sidebarOpen: false });
}

/** Goes back to the bot of the last visit. */
export function restoreSelection(): void {
  const { bot, bots } = botsState();
  if (bot && bots[bot]) return;
  const last = lastBot.get();
  useBotsStore.setState({ bot: bots[last] ? last : null });
}

/** Shows a bot's chat in its mode. */
export function openBotChat(bot: BotId, chatId?: string): void {
  const { mode, patch } = useAppStore.getState();
  if (mode !== 'bot') switchMode('bot');
  patch({ settingsOpen: false });
  selectBot(bot, chatId);
}

export async function newBotChat(botId: BotId): Promise<string> {
  const chat = await askBots('chats.create', { botId });
  useBotsStore.setState(({ chats }) => ({ chats: { ...chats, [chat.id]: chat } }));
  selectBot(botId, chat.id);
  return chat.id;
}

registerNavSource('bot', {
  current: () => botsState().bot,
  exists: (bot) => bot in botsState().bots,
  go: async (bot) => selectBot(bot),
  subscribe: (listener) => useBotsStore.subscribe((now, before) => now.bot !== before.bot && listener()),
});
