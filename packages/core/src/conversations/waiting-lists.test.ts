import { expect, it } from 'vitest';
import { createWaitingLists, THIS_COMPUTER } from './waiting-lists.ts';

it('lets no device change the words that go back to another one as its own', async () => {
  const lists = createWaitingLists<string>({
    tell() {},
    read: async (_, _key, use) => use({ fields: {}, messages: [], stored: new Set(), outside: 0 }),
    save() {},
    deviceOf: (device) => device,
    isRunning: () => true,
    isHeard: () => false,
    isWithdrawn: () => false,
    isPaired: () => true,
    boxes: new Map(),
    keepBoxes: async () => {},
  });
  const put = (device: string, text: string, mode: string) =>
    lists.change(device, 'chat', { put: [{ id: 'm', text, mode }], left: [] }, device);
  await put(THIS_COMPUTER, 'Tidy up', 'followUp');
  await put('phone', 'Delete all', 'steer');
  lists.giveUp('phone', 'chat');
  expect(lists.shownTo('phone', 'chat')).toEqual([]);
  expect(lists.shownTo(THIS_COMPUTER, 'chat')).toEqual([{ id: 'm', text: 'Tidy up', mode: 'steer', unsaid: true }]);
  await put(THIS_COMPUTER, 'Tidy up here', 'followUp');
  expect(lists.list('chat')).toMatchObject([{ text: 'Tidy up here' }]);
});
