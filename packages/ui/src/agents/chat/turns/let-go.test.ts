/*
 * Checks when a page forgets a loaded conversation and when it must hold on to it. Both tests
 * leave the saved conversation for a new one, so that it is no longer in front, and then run the
 * resting check by hand instead of waiting for its timer.
 */
import { createElement } from 'react';
import { beforeEach, expect, it, vi } from 'vitest';
import { fakeHost, KEY } from '../fake-host.ts';

beforeEach(() => localStorage.clear());

function Shown({ useShownChat }: { useShownChat(key: string): void }) {
  useShownChat(KEY);
  return null;
}

async function leaveChat() {
  const host = fakeHost();
  const page = await host.openChat();
  await page.readHistory(KEY);
  const before = page.session();
  page.newVibeChat();
  return { host, page, before };
}

it('forgets a conversation that nobody looks at, and reads it again with what others have said when it shows', async () => {
  const { host, page, before } = await leaveChat();
  // With the default of ten pauses a first look only counts one, so the session stays the very
  // same object. The next call counts two, which exceeds zero, and lets it go.
  page.letChatsGo();
  expect(page.session()).toBe(before);
  page.letChatsGo(0);
  expect(page.session()).toMatchObject({ loaded: false, messages: [] });

  const other = await host.openChat();
  await other.setChatOptions(KEY, { title: 'New' });
  const { createRoot } = await import('react-dom/client');
  const root = createRoot(document.createElement('div'));
  root.render(createElement(Shown, page));
  await vi.waitUntil(() => page.session().loaded);
  expect(page.session()).toMatchObject({ title: 'New', messages: before.messages });
  page.letChatsGo(0);
  expect(page.session().loaded).toBe(true);
  root.unmount();
  // React may run the effect's cleanup after unmount has returned, so the check is repeated until
  // the key no longer counts as shown.
  await vi.waitUntil(() => {
    page.letChatsGo(0);
    return !page.session().loaded;
  });
  expect((await host.file()).messages).toMatchObject([{ text: 'one' }, { text: 'first' }]);
});

it.each<[string, (chat: Awaited<ReturnType<typeof leaveChat>>) => unknown]>([
  ['runs', ({ host, page }) => host.begin(page)],
  ['has words for the message box', ({ page }) => page.patchSession(KEY, { restore: 'mine' })],
  ['waits for an answer', ({ page }) => page.showCard(1)],
  [
    'could not be saved',
    async ({ page }) => {
      page.sync.save.mockRejectedValue(new Error('full'));
      await page.setChatOptions(KEY, { title: 'New' });
    },
  ],
])('keeps a conversation that %s', async (_, change) => {
  const chat = await leaveChat();
  await change(chat);
  // Each look already exceeds zero pauses, so only the state set up by the case can hold the
  // conversation back.
  for (let times = 0; times < 3; times++) chat.page.letChatsGo(0);
  expect(chat.page.session().loaded).toBe(true);
});
