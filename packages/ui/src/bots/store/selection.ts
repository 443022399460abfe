import { type BotChat, type BotId, GROUP_OWNER, type PendingCard } from '@lumivane/core/bots';
import { switchMode, useAppStore } from '../../frame/app/index.ts';
import { registerNavSource } from '../../frame/history/index.ts';
import { isNarrow } from '../../kit/appearance/index.ts';
import { lastBot } from '../presence.ts';
import { askBots } from './requests.ts';
import { botsState, useBotsStore } from './store.ts';

/** What its owner talks about with a bot, the last used first. The runs of its routines stand with those. */
export const chatsOf = (chats: Record<string, BotChat>, botId: BotId, archived = false): BotChat[] =>
  Object.values(chats)
    .filter((chat) => chat.botId === botId && chat.kind !== 'routine-run' && (chat.archived === true) === archived)
    .sort((a, b) => (a.updated < b.updated ? 1 : -1));

/** Whether something in a chat waits for its owner. */
export const chatWaits = (pending: readonly PendingCard[], { id, attention }: BotChat): boolean =>
  attention === 'needs-you' || pending.some(({ chatId }) => chatId === id);

/** Where a bot waits for its owner, if it does. Work that has stopped comes before messages to be sent. */
export function waitingChat(botId: BotId): string | undefined {
  const { pending, chats, open } = botsState();
  const own = pending.filter((one) => one.botId === botId && one.chatId in chats);
  const stopped = own.filter(({ card }) => card.kind !== 'draft');
  const waiting = stopped.length > 0 ? stopped : own;
  const first = waiting.find(({ chatId }) => chatId === open[botId]) ?? waiting[0];
  const asks = (chat: BotChat) => chat.botId === botId && !chat.archived && chat.attention === 'needs-you';
  return first?.chatId ?? Object.values(chats).find(asks)?.id;
}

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

/** Whether what shows is a chat in which its owner can write. */
export function isWritable(): boolean {
  const { bot, bots } = botsState();
  return bot === GROUP_OWNER || bots[bot ?? '']?.mine === true;
}

const isPlace = (place: string): boolean => place in botsState().bots || botsState().chats[place]?.kind === 'group';

const showPlace = (place: string): void =>
  place in botsState().bots ? selectBot(place) : selectBot(GROUP_OWNER, place);

export function selectBot(id: BotId | null, chatId?: string): void {
  const bot = id && botsState().chats[chatId ?? '']?.kind === 'group' ? GROUP_OWNER : id;
  useBotsStore.setState(({ open }) => ({
    bot,
    sought: null,
    ...(bot && chatId && { open: { ...open, [bot]: chatId } }),
  }));
  lastBot.set(currentPlace() ?? '');
  // The list lies over the chat there.
  if (bot && isNarrow()) useAppStore.getState().patch({ sidebarOpen: false });
}

/**
 * From the list: to where the bot waits, else to its latest news, else to what was last talked about with it, which no
 * routine's run is.
 */
export function selectFromList(botId: BotId): void {
  const { open, chats, bots } = botsState();
  const news = chatsOf(chats, botId).find(({ attention }) => attention === 'unread')?.id;
  const isRun = chats[open[botId] ?? '']?.kind === 'routine-run';
  selectBot(botId, waitingChat(botId) ?? news ?? (isRun ? bots[botId]?.config?.primaryChat : undefined));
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
