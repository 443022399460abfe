import { type BotChat, type BotId, GROUP_OWNER } from '@lumivane/core/bots';
import { switchMode, useAppStore } from '../../frame/app/index.ts';
import { registerNavSource } from '../../frame/history/index.ts';
import { isNarrow } from '../../kit/appearance/index.ts';
import { preference } from '../../kit/preferences/index.ts';
import { askBots } from './requests.ts';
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

/** The bot that shows, or the group's chat. */
function currentPlace(): string | null {
  const { bot, open } = botsState();
  return bot === GROUP_OWNER ? (open[bot] ?? null) : bot;
}

const isPlace = (place: string): boolean => place in botsState().bots || botsState().chats[place]?.kind === 'group';

const showPlace = (place: string): void =>
  place in botsState().bots ? selectBot(place) : selectBot(GROUP_OWNER, place);

export function selectBot(bot: BotId | null, chatId?: string): void {
  useBotsStore.setState(({ open }) => ({
    bot,
    sought: null,
    ...(bot && chatId && { open: { ...open, [bot]: chatId } }),
  }));
  lastBot.set(currentPlace() ?? '');
  // The list lies over the chat there.
  if (bot && isNarrow()) useAppStore.getState().patch({ sidebarOpen: false });
}

/** Goes back to the bot or group of the last visit. */
export function restoreSelection(): void {
  const now = currentPlace();
  if (now && isPlace(now)) return;
  const last = lastBot.get();
  const isGroup = botsState().chats[last]?.kind === 'group';
  if (isGroup) useBotsStore.setState(({ open }) => ({ bot: GROUP_OWNER, open: { ...open, [GROUP_OWNER]: last } }));
  else useBotsStore.setState({ bot: isPlace(last) ? last : null });
}

/** Shows a bot's chat in its mode, at the end or at one of its lines. */
export function openBotChat(bot: BotId, chatId?: string, seq?: number): void {
  const { mode, patch } = useAppStore.getState();
  if (mode !== 'bot') switchMode('bot');
  patch({ settingsOpen: false });
  selectBot(bot, chatId);
  if (chatId && seq !== undefined) useBotsStore.setState({ sought: { chatId, seq } });
}

export async function newBotChat(botId: BotId): Promise<string> {
  const chat = await askBots('chats.create', { botId });
  useBotsStore.setState(({ chats }) => ({ chats: { ...chats, [chat.id]: chat } }));
  selectBot(botId, chat.id);
  return chat.id;
}

registerNavSource('bot', {
  current: currentPlace,
  exists: isPlace,
  go: async (place) => showPlace(place),
  subscribe: (listener) =>
    useBotsStore.subscribe(
      (now, before) => (now.bot !== before.bot || now.open[GROUP_OWNER] !== before.open[GROUP_OWNER]) && listener(),
    ),
});
