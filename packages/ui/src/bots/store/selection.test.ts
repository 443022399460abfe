import type { BotChat, PendingCard } from '@lumivane/core/bots';
import { expect, it } from 'vitest';
import { chatsOf, selectFromList, waitingChat } from './selection.ts';
import { botsState, useBotsStore } from './store.ts';

const chat = (id: string, more: Partial<BotChat> = {}) =>
  ({ id, botId: 'ada', kind: 'chat', updated: id, ...more }) as BotChat;
const card = (chatId: string, kind: string) => ({ botId: 'ada', chatId, card: { id: chatId, kind } }) as PendingCard;

it.each<[string | undefined, PendingCard[], string]>([
  ['2', [card('1', 'draft'), card('2', 'approval')], ''],
  ['3', [card('2', 'approval'), card('3', 'question')], '3'],
  ['1', [card('1', 'draft')], '3'],
  ['4', [], ''],
])('leads to chat %s, where the bot waits most urgently', (wanted, pending, open) => {
  const chats = Object.fromEntries(['1', '2', '3'].map((id) => [id, chat(id)]));
  useBotsStore.setState({
    pending,
    chats: { ...chats, 4: chat('4', { attention: 'needs-you' }) },
    open: { ada: open },
  });
  expect(waitingChat('ada')).toBe(wanted);
});

it('shows from the list what is new there, then what was last talked about', () => {
  const news = chat('2', { attention: 'unread' });
  useBotsStore.setState({ pending: [], chats: { 1: chat('1'), 2: news, 3: chat('3') }, open: { ada: '1' } });
  selectFromList('ada');
  expect(botsState().open.ada).toBe('2');
  useBotsStore.setState({ chats: { 1: chat('1'), 2: chat('2'), 3: chat('3') } });
  selectFromList('ada');
  expect(botsState().open.ada).toBe('2');
});

it('keeps the runs of routines from hiding what was talked about', () => {
  const runs = Array.from({ length: 20 }, (_, n) => chat(`9${n}`, { kind: 'routine-run' }));
  const chats = Object.fromEntries([...runs, chat('1'), chat('2', { archived: true })].map((one) => [one.id, one]));
  expect(chatsOf(chats, 'ada').map(({ id }) => id)).toEqual(['1']);
  expect(chatsOf(chats, 'ada', true).map(({ id }) => id)).toEqual(['2']);
});
