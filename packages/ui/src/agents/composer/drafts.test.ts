/*
 * Checks that unsent text is neither lost nor doubled when pages end, messages are sent, or
 * several windows edit one box. The first three cases use one copy of the drafts module and play
 * the other window or the killed page by hand. The last two load a copy for each window over one
 * shared storage. There, changes wait in a queue until `tell` delivers them, so windows can act on
 * outdated knowledge.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import { createStorage } from '../../../../../tests/simulation/browser.ts';
import { sessionOf, useChatStore } from '../chat/index.ts';
import { draftOf, recallDraft, setDraftText } from './drafts.ts';

it('does not double what is typed while a new chat looks for an unsent text', async () => {
  const key = 'chats::new';
  useChatStore.setState({ sessions: { [key]: { ...sessionOf(key), loaded: true } } });
  vi.stubGlobal('navigator', { locks: { request: async () => {}, query: async () => ({ held: [] }) } });
  // Not awaited yet: the box is still blank, so the search for an orphaned text starts and waits
  // for the locks while the next line types. By then the typed text is stored under this very key,
  // and taking it for an orphan would put it in front of itself.
  const recalled = recallDraft(key);
  setDraftText(key, 'half a question');
  await recalled;
  expect(draftOf(key).text).toBe('half a question');
});

it('takes a text over from another window under the id by which it is one message, sent from either', async () => {
  const key = 'chats::shared';
  await recallDraft(key);
  setDraftText(key, 'one draft');
  const stored = localStorage.getItem(`kq:draft:${key}`);
  expect(JSON.parse(stored!)).toMatchObject({ text: 'one draft', id: draftOf(key).id });
  const theirs = JSON.stringify({ text: 'one draft, changed', id: 'theirs' });
  // A browser sends this event only to the other windows, so it is made by hand. The old value has
  // to match what is typed here, or the box would keep its own text.
  window.dispatchEvent(new StorageEvent('storage', { key: `kq:draft:${key}`, oldValue: stored, newValue: theirs }));
  expect(draftOf(key)).toMatchObject({ text: 'one draft, changed', id: 'theirs' });
  // Each edit makes a new id, so the changed text no longer counts as the other window's message.
  setDraftText(key, 'one draft, changed again');
  expect(draftOf(key).id).not.toBe('theirs');
});

it('drops a text that was sent, and that a kill has left in the storage', async () => {
  const key = 'chats::killed';
  await recallDraft(key);
  setDraftText(key, 'sent right before');
  // The sent message carries the draft's id as its `cp`. By that, not by the text, the second
  // recall knows that the draft was sent.
  const { id: cp } = draftOf(key);
  const said = { role: 'user' as const, text: 'sent right before', tools: [], cp };
  useChatStore.setState({ sessions: { [key]: { ...sessionOf(key), loaded: true, messages: [said] } } });
  await recallDraft(key);
  expect([draftOf(key).text, localStorage.getItem(`kq:draft:${key}`)]).toEqual(['', null]);
});

const KEY = 'chats::both';

/** Windows with modules of their own, which hear of each other's changes only when they are told. */
async function openWindows() {
  const unheard: { by: number; change: StorageEventInit }[] = [];
  const listeners: ((event: StorageEvent) => void)[] = [];
  let acting = 0;
  const storage = createStorage(new Map(), (key, oldValue, newValue) =>
    unheard.push({ by: acting, change: { key, oldValue, newValue } }),
  );
  vi.stubGlobal('localStorage', storage);
  // Each copy of the module registers its listener during its first recall, and `acting` says
  // whose it is. The real window never gets it, so nothing is heard before `tell`.
  vi.spyOn(window, 'addEventListener').mockImplementation((type, listener) => {
    if (type === 'storage') listeners[acting] = listener as (event: StorageEvent) => void;
  });
  onTestFinished(() => {
    vi.unstubAllGlobals();
    vi.restoreAllMocks();
  });
  const pages: typeof import('./drafts.ts')[] = [];
  async function open(): Promise<void> {
    // Makes the next import run the module anew, with its own boxes and its own listener.
    vi.resetModules();
    acting = pages.length;
    pages.push(await import('./drafts.ts'));
    await pages[acting]!.recallDraft(KEY);
  }
  await open();
  await open();
  return {
    open,
    in<T>(window: number, act: (page: (typeof pages)[number]) => T): T {
      // Has to come before the act, because the storage notes each change under the window that is
      // acting.
      acting = window;
      return act(pages[window]!);
    },
    tell(): void {
      // Empties the queue while reading it, and skips the window that made the change, as a
      // browser does.
      for (const { by, change } of unheard.splice(0))
        for (const [at, listener] of listeners.entries()) if (at !== by) listener(new StorageEvent('storage', change));
    },
    boxes: () => pages.map(({ draftOf }) => draftOf(KEY)),
  };
}

type Act = (page: typeof import('./drafts.ts')) => unknown;
const type = (text: string) => (page: Parameters<Act>[0]) => page.setDraftText(KEY, text);
const giveBack = (text: string) => (page: Parameters<Act>[0]) => page.returnDraft(KEY, { text, attachments: [] });
const send: Act = (page) => page.takeDraft(KEY);

it('loses nothing that two windows do to one box before they have heard of each other', async () => {
  const windows = await openWindows();
  // Each row has the text both windows start with, one act for each, and the sorted pieces that
  // must remain. In the last row the second window sends "sent" while the first has typed more:
  // the stored id is then another one, so the longer text stays.
  const cases: [before: string, one: Act, other: Act, after: string[]][] = [
    ['', giveBack('back'), type('typed'), ['back', 'typed']],
    ['typ', giveBack('back'), type('typed'), ['back', 'typed']],
    ['sent', giveBack('back'), send, ['back']],
    ['', giveBack('back'), giveBack('too'), ['back', 'too']],
    ['gone', giveBack('back'), type(''), ['back']],
    ['sent', type('sent, and more'), send, ['sent, and more']],
  ];
  for (const [before, one, other, after] of cases)
    for (const isFirst of [true, false]) {
      // Clears what the former round left, typed and returned. The `tell` below then gives both
      // windows the same start.
      windows.in(0, (page) => page.dropDraft(KEY));
      if (before) windows.in(0, type(before));
      windows.tell();
      const acts = [
        { window: 0, act: one },
        { window: 1, act: other },
      ];
      for (const { window, act } of isFirst ? acts : acts.toReversed()) windows.in(window, act);
      windows.tell();
      const [first, second] = windows.boxes();
      // Sorted, since the order of two returned pieces depends on which came back last.
      expect(first!.text.split('\n\n').sort()).toEqual(after);
      expect(second).toMatchObject({ text: first!.text, id: first!.id });
    }
});

it('has once what came back, in each window, after it was changed or sent there', async () => {
  const windows = await openWindows();
  const texts = () => windows.boxes().map(({ text }) => text);
  windows.in(0, (page) => page.setDraftText(KEY, 'typed', 'ty'.length));
  windows.in(1, giveBack('back'));
  windows.tell();
  // The caret stood at 2 of 5 characters; the text grew to 11, so it moves to 2 + 11 - 5 = 8,
  // still behind "ty".
  expect(windows.boxes()[0]!.caret).toBe('back\n\nty'.length);
  expect(texts()).toEqual(['back\n\ntyped', 'back\n\ntyped']);
  // Typing replaces the whole box, so the returned "back" becomes part of the typed text and its
  // own entry is dropped.
  windows.in(1, type('back, typed'));
  windows.tell();
  windows.in(0, giveBack('again'));
  windows.tell();
  // A window that was killed may have left it to the next one, too.
  expect(['back, typed', 'back'].map((text) => windows.in(0, (page) => page.isInBox(KEY, text)))).toEqual([
    true,
    false,
  ]);
  // This window has heard no events and builds its box from the storage alone.
  await windows.open();
  expect(texts()).toEqual(Array(3).fill('again\n\nback, typed'));
  expect(windows.in(2, send)).toMatchObject({ text: 'again\n\nback, typed' });
  windows.tell();
  expect(texts()).toEqual(['', '', '']);
  expect(Object.keys(localStorage)).toEqual([]);
});
