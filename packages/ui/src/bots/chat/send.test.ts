/*
 * Tests how messages survive reloads, crashes and refusals on their way to the host. `openPage`
 * loads the modules afresh, so two pages in one test have separate state but share `localStorage`,
 * as windows of one browser do. The function given to it answers the `chat.` calls, and `sent`
 * lists what was sent from that page. Several tests wait for the storage to be empty, which shows
 * that nothing is left to deliver.
 */
import { beforeAll, beforeEach, expect, it, onTestFinished, vi } from 'vitest';

type Ask = (method: string, params: Record<string, unknown>) => Promise<unknown>;

beforeEach(() => localStorage.clear());

/** A page with modules of its own, whose host answers what is sent to it with `send`. */
async function openPage(send: Ask) {
  // Has to come before the imports: those that follow share one new registry, so `send.ts` finds
  // the same app store in which the platform is set below.
  vi.resetModules();
  const { useAppStore } = await import('../../frame/app/index.ts');
  // The greeting and the snapshot describe a host without bots or chats, so a page can connect
  // while the test decides just about `chat.` calls.
  const rpc = vi.fn<Ask>(async (method, params) => {
    if (method === 'host.hello') return { host: {}, caps: ['queue-v1'] };
    if (method === 'host.snapshot') return { bots: [], chats: [], routines: [], pending: [], seq: 0, host: 'ok' };
    return /^chat\./.test(method) ? send(method, params) : { events: [], seq: 0 };
  });
  useAppStore.setState({ platform: { bots: { rpc, on: () => () => {} } } } as never);
  const { draftOf, setDraftText } = await import('../../agents/composer/index.ts');
  const sent = () => rpc.mock.calls.filter(([method]) => method === 'chat.send').map(([, params]) => params);
  return {
    ...(await import('./send.ts')),
    sent,
    toast: () => useAppStore.getState().toast?.text,
    type: (text: string) => setDraftText('bot:c', text),
    box: () => draftOf('bot:c').text,
  };
}

// The first page has all its modules compiled, which takes long on a busy computer.
beforeAll(async () => void (await openPage(async () => {})), 240_000);

it('sends what no host has answered again from the next page, as the same message', async () => {
  // A promise that doesn't settle plays a host that stays silent, so the message remains kept for
  // the next page.
  const first = await openPage(() => new Promise(() => {}));
  first.type('Feed the cat');
  first.sendFromComposer('b', 'c');
  expect(first.box()).toBe('');
  await vi.waitUntil(() => first.sent().length === 1);
  const second = await openPage(async () => ({}));
  await second.resumeOutgoing();
  await vi.waitUntil(() => localStorage.length === 0);
  // The comparison includes the `id`, so the second page must not make up a new one.
  expect(second.sent()).toEqual(first.sent());
  expect(first.sent()).toMatchObject([{ chatId: 'c', text: 'Feed the cat', mode: 'free', id: expect.any(String) }]);
});

it('goes on in one of the windows that open after a crash', async () => {
  const held: { name: string }[] = [];
  let last: Promise<unknown> = Promise.resolve();
  // Page locks are listed as held and their job isn't run, as if the page stayed open; other jobs
  // run one after the other, whichever page asks. The kept message names the page `gone`, which
  // isn't among the held ones.
  const request = (name: string, job: () => Promise<unknown>) => {
    if (name.startsWith('kq:page:')) held.push({ name });
    else last = last.then(job);
    return last;
  };
  vi.stubGlobal('navigator', { ...navigator, locks: { request, query: async () => ({ held }) } });
  onTestFinished(() => void vi.unstubAllGlobals());
  const message = {
    id: 'm',
    botId: 'b',
    chatId: 'c',
    text: 'Once',
    images: [],
    files: [],
    at: Date.now(),
    page: 'gone',
  };
  localStorage.setItem('kq:bots-outgoing:m', JSON.stringify(message));
  // Neither host answers, so the message isn't settled while the other page looks for work.
  const pages = [await openPage(() => new Promise(() => {})), await openPage(() => new Promise(() => {}))];
  await Promise.all(pages.map(({ resumeOutgoing }) => resumeOutgoing()));
  await vi.waitUntil(() => pages.some(({ sent }) => sent().length > 0));
  expect(pages.flatMap(({ sent }) => sent())).toHaveLength(1);
});

it('gives a refused message back, and keeps those after it in their order', async () => {
  // "one" is refused, "two" is accepted. Just the refused text returns to the box, and the toast
  // leaves out the `conflict: ` in front of the reason.
  const page = await openPage(async (_, { text }) => {
    if (text === 'one') throw new Error('conflict: The disk is full');
  });
  for (const text of ['one', 'two']) {
    page.type(text);
    page.sendFromComposer('b', 'c');
  }
  await vi.waitUntil(() => page.sent().length === 2);
  expect([page.box(), page.toast()]).toEqual(['one', 'The disk is full']);
});

it('gives a message back that may have reached a host which could take it for another one', async () => {
  const page = await openPage(async () => {
    throw new Error('unsure: ');
  });
  page.type('Feed the cat');
  page.sendFromComposer('b', 'c');
  await vi.waitUntil(() => page.toast());
  // One call in all: an unsure outcome isn't tried again, since that could deliver the message
  // twice.
  expect([page.box(), page.sent().length]).toEqual(['Feed the cat', 1]);
});

it('hands over what an earlier version has kept in the page', async () => {
  // The older form keeps its messages by chat with numeric ids; 1.5 goes out as `q1.5`.
  localStorage.setItem('kq:bots-queue', '{"c":[{"id":1.5,"text":"Later","images":[],"files":[]}]}');
  const page = await openPage(async () => ({}));
  await page.resumeOutgoing();
  await vi.waitUntil(() => localStorage.length === 0);
  expect(page.sent()).toEqual([{ chatId: 'c', id: 'q1.5', text: 'Later', mode: 'free' }]);
});

it('takes a waiting message back into its box, and leaves there what the bot has had already', async () => {
  let isThere = true;
  const page = await openPage(async () => {
    if (!isThere) throw new Error('not-found: Sent');
  });
  await page.withdrawQueued('b', 'c', { id: 'x', text: 'Later' });
  expect(page.box()).toBe('Later');
  // From here on the host no longer has the message, so withdrawing must leave the box as it is.
  isThere = false;
  page.type('Typed since');
  await page.withdrawQueued('b', 'c', { id: 'y', text: 'Too late' });
  expect(page.box()).toBe('Typed since');
});
