import type { BotChat } from '@lumivane/core/bots';
import { expect, it } from 'vitest';
import { hostForMethod } from './requests.ts';
import { useBotsStore } from './store.ts';

it('answers a card that has expired where its bot runs', () => {
  useBotsStore.setState({ via: { b_far: 'link' }, chats: { c: { id: 'c', botId: 'b_far' } as BotChat } });
  const answer = { cardId: 'card', choice: 'always', extra: { chatId: 'c' } };
  expect(hostForMethod('cards.answer', answer)).toBe('link');
});
