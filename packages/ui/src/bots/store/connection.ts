import { addLiveText, isOpenCard, reduceChatEvents } from '@lumivane/ai/bots/lines';
import type {
  BotCard,
  BotEvent,
  BotId,
  BotListEntry,
  BotMessage,
  BotMethod,
  BotRequests,
  HostEvent,
  PendingCard,
} from '@lumivane/core/bots';
import { GROUP_OWNER } from '@lumivane/core/bots';
import { tx } from '@lumivane/core/i18n';
import { cleanErrorText, useAppStore } from '../../frame/app/index.ts';
import { useBotsHere } from '../presence.ts';
import { forgetScreen, noteScreen, renewWatches } from './screens.ts';
import { botsState, type ChatView, useBotsStore } from './store.ts';

const FIRST_LINES = 300;

const ERRORS: Record<string, () => string> = {
  offline: () => tx('这台电脑上的 Bot 没有启动起来'),
  'not-found': () => tx('已经不在了'),
  'not-mine': () => tx('这个 Bot 在别的电脑上运行'),
  internal: () => tx('操作失败'),
};

/** What the host answered, without the code in front of it. */
export function botErrorText(error: unknown): string {
  const text = cleanErrorText(error);
  const [, code = '', message = ''] = /^([a-z-]+): ?(.*)$/s.exec(text) ?? [];
  return ERRORS[code]?.() ?? (message || text);
}

export const botErrorCode = (error: unknown): string | undefined => /^([a-z-]+):/.exec(cleanErrorText(error))?.[1];

type Params<Method extends BotMethod> = Parameters<BotRequests[Method]>;

/** Asks the bots' host. */
export function askBots<Method extends BotMethod>(
  method: Method,
  ...[params]: Params<Method>
): Promise<ReturnType<BotRequests[Method]>> {
  const bots = useAppStore.getState().platform?.bots;
  if (!bots) return Promise.reject(new Error('offline: '));
  return bots.rpc(method, params) as Promise<ReturnType<BotRequests[Method]>>;
}

/** The same for a press of a button: a failure shows as a notice, and gives undefined. */
export async function tryBots<Method extends BotMethod>(
  method: Method,
  ...params: Params<Method>
): Promise<ReturnType<BotRequests[Method]> | undefined> {
  try {
    return await askBots(method, ...params);
  } catch (error) {
    useAppStore.getState().showToast(botErrorText(error));
    return undefined;
  }
}

const without = <Value>(record: Record<string, Value>, key: string): Record<string, Value> => {
  const { [key]: _, ...rest } = record;
  return rest;
};

/** The cards that wait, after a line of a chat. */
export function updatePendingCards(list: PendingCard[], botId: BotId, line: BotEvent): PendingCard[] {
  if (line.t === 'card') {
    const rest = list.filter(({ card }) => card.id !== line.card.id);
    if (isOpenCard(line.card)) return [...rest, { botId, chatId: line.chatId, card: line.card }];
    return rest.length < list.length ? rest : list;
  }
  const found = line.t === 'card_update' && list.find(({ card }) => card.id === line.cardId);
  if (!found) return list;
  const { id, kind } = found.card;
  const card = { ...found.card, ...line.patch, id, kind } as PendingCard['card'];
  return isOpenCard(card)
    ? list.map((one) => (one === found ? { ...one, card } : one))
    : list.filter((one) => one !== found);
}

function folded(lines: readonly BotEvent[], onto: readonly BotMessage[] = []): BotMessage[] {
  const messages = [...onto];
  for (const line of lines) reduceChatEvents(messages, line);
  return messages;
}

function changeView(chatId: string, change: (view: ChatView) => ChatView): void {
  const view = botsState().views[chatId];
  if (view) useBotsStore.setState(({ views }) => ({ views: { ...views, [chatId]: change(view) } }));
}

function addLine(chatId: string, line: BotEvent): void {
  changeView(chatId, (view) => {
    if (line.seq <= (view.lines.at(-1)?.seq ?? 0)) return view;
    return { ...view, lines: [...view.lines, line], messages: folded([line], view.messages) };
  });
}

function apply(event: HostEvent): void {
  switch (event.t) {
    case 'event': {
      useBotsStore.setState(({ pending }) => ({ pending: updatePendingCards(pending, event.botId, event.ev) }));
      addLine(event.ev.chatId, event.ev);
      break;
    }
    case 'delta':
      changeView(event.chatId, (view) => {
        const messages = [...view.messages];
        addLiveText(messages, event.text, event.at);
        return { ...view, messages };
      });
      break;
    case 'bot': {
      const { bot, mine, config, state } = event;
      useBotsHere.setState({ here: true });
      const former = botsState().bots[bot.id];
      const entry: BotListEntry = {
        bot,
        mine,
        state,
        ...((config ?? former?.config) && { config: config ?? former?.config }),
      };
      useBotsStore.setState(({ bots }) => ({ bots: { ...bots, [bot.id]: entry } }));
      break;
    }
    case 'screen':
      noteScreen(event.state);
      break;
    case 'bot.removed':
      forgetScreen(event.id);
      useBotsStore.setState(({ bots, chats, routines, pending, screens, bot }) => ({
        bots: without(bots, event.id),
        screens: without(screens, event.id),
        chats: Object.fromEntries(Object.entries(chats).filter(([, { botId }]) => botId !== event.id)),
        routines: Object.fromEntries(Object.entries(routines).filter(([, { botId }]) => botId !== event.id)),
        pending: pending.filter(({ botId }) => botId !== event.id),
        bot: bot === event.id ? null : bot,
      }));
      break;
    case 'chat':
      useBotsStore.setState(({ chats }) => ({ chats: { ...chats, [event.chat.id]: event.chat } }));
      break;
    case 'chat.removed':
      useBotsStore.setState(({ chats, pending, open }) => ({
        chats: without(chats, event.chatId),
        pending: pending.filter(({ chatId }) => chatId !== event.chatId),
        ...(event.botId === GROUP_OWNER && open[GROUP_OWNER] === event.chatId && { bot: null }),
      }));
      break;
    case 'routine':
      useBotsStore.setState(({ routines }) => ({ routines: { ...routines, [event.routine.id]: event.routine } }));
      break;
    case 'routine.removed':
      useBotsStore.setState(({ routines }) => ({ routines: without(routines, event.id) }));
      break;
    case 'memory':
      useBotsStore.setState(({ memory }) => ({ memory: { ...memory, [event.memory.botId]: event.memory } }));
      break;
    case 'rules':
      useBotsStore.setState(({ rulesRev }) => ({ rulesRev: rulesRev + 1 }));
      break;
    case 'host':
      useBotsStore.setState({ status: event.state });
      break;
  }
}

/** Counts the views of each chat. */
const viewed = new Map<string, number>();
let applied = 0;
/** Events that come while a handshake runs. */
let early: HostEvent[] | null = null;
let connecting: Promise<void> | undefined;
let listening = false;

function receive(event: HostEvent): void {
  if (early) {
    early.push(event);
    return;
  }
  if (event.seq !== 0 && event.seq <= applied) return;
  apply(event);
  if (event.seq !== 0) applied = event.seq;
}

async function subscribe(): Promise<void> {
  const answer = await askBots('host.subscribe', { since: applied, chats: [...viewed.keys()], deltas: true });
  if (answer.reset) void connectBots(true);
}

async function loadView(chatId: string): Promise<void> {
  const { events, more } = await askBots('chats.tail', { chatId, limit: FIRST_LINES });
  if (!viewed.has(chatId)) return;
  const newer = (botsState().views[chatId]?.lines ?? []).filter(({ seq }) => seq > (events.at(-1)?.seq ?? 0));
  const lines = [...events, ...newer];
  useBotsStore.setState(({ views }) => ({ views: { ...views, [chatId]: { lines, messages: folded(lines), more } } }));
}

async function hello(): Promise<void> {
  const { platform } = useAppStore.getState();
  early = [];
  try {
    const kind = platform?.viaRemote ? 'remote' : 'window';
    const { you, client, caps } = await askBots('host.hello', {
      proto: 1,
      client: { name: kind, kind, caps: ['cards-v2'] },
    });
    const snapshot = await askBots('host.snapshot');
    const byId = <Item extends { id: string }>(items: Item[]) =>
      Object.fromEntries(items.map((item) => [item.id, item]));
    applied = snapshot.seq;
    useBotsStore.setState({
      ready: true,
      error: null,
      status: snapshot.host,
      bots: Object.fromEntries(snapshot.bots.map((entry) => [entry.bot.id, entry])),
      chats: byId(snapshot.chats),
      routines: byId(snapshot.routines),
      pending: snapshot.pending,
      caps,
      me: { device: you, client },
      screens: Object.fromEntries((snapshot.screens ?? []).map((screen) => [screen.botId, screen])),
    });
  } finally {
    const waiting = early ?? [];
    early = null;
    for (const event of waiting) receive(event);
  }
  renewWatches();
  await subscribe();
  await Promise.all([...viewed.keys()].map(loadView));
}

/** Meets the bots' host once; `anew` after a change of library. */
export function connectBots(anew = false): Promise<void> {
  const bots = useAppStore.getState().platform?.bots;
  if (!bots) return Promise.resolve();
  if (!listening) {
    listening = true;
    bots.on((event) => receive(event as HostEvent));
  }
  if (!connecting || anew) {
    const attempt = hello().catch((error) => {
      if (connecting === attempt) connecting = undefined;
      useBotsStore.setState({ error: botErrorText(error) });
    });
    connecting = attempt;
  }
  return connecting;
}

/** A view begins to show a chat; gives the function that ends it. */
export function viewChat(chatId: string): () => void {
  const count = viewed.get(chatId) ?? 0;
  viewed.set(chatId, count + 1);
  if (count === 0) {
    useBotsStore.setState(({ views }) => ({ views: { ...views, [chatId]: { lines: [], messages: [], more: false } } }));
    const begin = async () => {
      await connectBots();
      if (viewed.has(chatId)) await subscribe();
      await loadView(chatId);
    };
    begin().catch((error) => useAppStore.getState().showToast(botErrorText(error)));
  }
  let ended = false;
  return () => {
    if (ended) return;
    ended = true;
    const left = (viewed.get(chatId) ?? 1) - 1;
    if (left > 0) {
      viewed.set(chatId, left);
      return;
    }
    viewed.delete(chatId);
    useBotsStore.setState(({ views }) => ({ views: without(views, chatId) }));
    subscribe().catch(() => {});
  };
}

export async function loadOlder(chatId: string): Promise<void> {
  const view = botsState().views[chatId];
  const before = view?.lines[0]?.seq;
  if (!view?.more || before === undefined) return;
  const { events, more } = await askBots('chats.tail', { chatId, before, limit: FIRST_LINES });
  changeView(chatId, (now) => {
    const lines = [...events.filter(({ seq }) => seq < (now.lines[0]?.seq ?? 0)), ...now.lines];
    return { lines, messages: folded(lines), more };
  });
}

export type BotPatch = Partial<Pick<BotCard, 'name' | 'label' | 'instructions' | 'avatar'>>;
