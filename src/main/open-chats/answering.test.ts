import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { ChatMessage } from '@lumivane/ai/chat';
import { type AppWindow, type RequestHandler, replaceWindowList, setFolder, wrapHandlers } from '@lumivane/runtime';
import { expect, it, vi } from 'vitest';
import { inLibraryOf, registerLibrary } from '../library/index.ts';
import { createAnswering } from './answering.ts';
import { addReport, forgetChat, hearAgent, openAnswer, provideAgents, registerOpenChats } from './index.ts';

const { picked } = vi.hoisted(() => ({ picked: [] as string[] }));
vi.mock('@lumivane/runtime', async (original) => ({
  ...(await original<typeof import('@lumivane/runtime')>()),
  showOpenDialog: async () => picked,
}));

const handlers = new Map<string, RequestHandler>();
const send = vi.fn();
const window = { id: 1, role: 'library', isDestroyed: () => false, on: () => () => {}, send } as unknown as AppWindow;
const ask = (channel: string, ...args: unknown[]) => handlers.get(channel)!({ page: 1, load: 1, window }, ...args);

setFolder('userData', mkdtempSync(join(homedir(), 'data-')));
replaceWindowList({ all: () => [window] });
wrapHandlers((channel, handler) => {
  handlers.set(channel, handler);
  return handler;
});
registerLibrary();
registerOpenChats();
const agents: Parameters<typeof provideAgents>[0] = {
  ...{ isRunning: () => true, isHeard: () => true, isWithdrawn: () => false },
  ...{ historyOf: async () => async () => null, recall: async () => {} },
  missedIn: async () => ({ events: [], last: 0, reset: false }),
};
provideAgents(agents);

const CHAT = '.vibe/.ai/chats/c.json';
const KEY = '.vibe::c';
const question: ChatMessage = { role: 'user', text: 'Why?', tools: [], cp: 'q' };

function library(): string {
  const root = mkdtempSync(join(homedir(), 'library-'));
  mkdirSync(join(root, '.vibe/.ai/chats'), { recursive: true });
  mkdirSync(join(root, 'Set'));
  writeFileSync(join(root, 'Set/.set.json'), '{}');
  writeFileSync(join(root, CHAT), JSON.stringify({ id: 'c', messages: [{ role: 'user', text: 'Hi', cp: 'a' }] }));
  return root;
}
const textsIn = (root: string) =>
  JSON.parse(readFileSync(join(root, CHAT), 'utf8')).messages.map(({ text }: ChatMessage) => text);

it('lets a turn end in its library when another one is chosen, which may have a conversation of that id', async () => {
  const [former, next] = [library(), library()];
  picked[0] = former;
  await ask('vault:choose');
  await inLibraryOf({ page: 1, load: 1 }, KEY, async () => {
    const answer = openAnswer(window, KEY, question);
    hearAgent(window, KEY, { type: 'delta', text: 'One' });
    await answer.settle();
    picked[0] = next;
    await ask('vault:choose');
    for (const event of [{ type: 'delta' as const, text: ' two' }, { type: 'done' as const }])
      hearAgent(window, KEY, event);
    await answer.settle();
  });
  await vi.waitFor(() => expect(textsIn(former)).toEqual(['Hi', 'Why?', 'One two']));
  expect(textsIn(next)).toEqual(['Hi']);
  picked[0] = former;
  await ask('vault:choose');
  expect(await ask('chat:look', KEY)).toMatchObject({ shown: { running: false } });
});

it('puts the question before its answer also where the file is damaged at that moment', async () => {
  const root = library();
  picked[0] = root;
  await ask('vault:choose');
  const hi = { role: 'user', text: 'Hi', cp: 'a' };
  writeFileSync(join(root, CHAT), '{"id":');
  const answer = openAnswer(window, KEY, question);
  hearAgent(window, KEY, { type: 'delta', text: 'One' });
  await expect(answer.settle()).rejects.toThrow();
  // The page says all that it shows.
  const messages = { pieces: [{ id: 'a', at: 0, rest: [hi], isNew: true }], gone: [] };
  await ask('chat:change', KEY, { number: 0, updated: null, messages });
  await vi.waitFor(() => ask('chat:save', KEY, { number: 0, updated: null }));
  await vi.waitFor(() => expect(textsIn(root)).toEqual(['Hi', 'Why?', 'One']), 10_000);
});

it('has the file say as much for the model as for people while words pour in', async () => {
  const root = library();
  picked[0] = root;
  await ask('vault:choose');
  const key = '.vibe::e';
  let heard = '';
  const pour = setInterval(() => {
    heard += 'x';
    hearAgent(window, key, { type: 'delta', text: 'x' });
  });
  provideAgents({
    ...agents,
    historyOf: async () => async () => {
      const history = JSON.stringify([{ role: 'assistant', content: heard }]);
      await new Promise((resolve) => setTimeout(resolve, 20));
      return [Buffer.from(history)];
    },
  });
  await openAnswer(window, key, question).begin();
  for (let saves = 0; saves < 5; saves++) {
    await ask('chat:save', key, 0);
    const { messages, transcript } = JSON.parse(readFileSync(join(root, '.vibe/.ai/chats/e.json'), 'utf8'));
    expect(messages.at(-1).text).toBe(transcript[0].content);
  }
  clearInterval(pour);
  provideAgents(agents);
});

it('has no report wait that another computer has brought into the conversation', async () => {
  const root = library();
  picked[0] = root;
  await ask('vault:choose');
  const file = join(root, CHAT);
  for (const id of ['r', 'other'])
    await addReport(KEY, { type: 'bg_done', id, title: 'Build ended', text: 'Exit code 0' });
  await vi.waitFor(() => expect(JSON.parse(readFileSync(file, 'utf8')).queued).toHaveLength(2));
  const said = [{ role: 'user', text: 'Build ended', sent: 'Exit code 0', cp: 'r', auto: true }];
  writeFileSync(file, JSON.stringify({ id: 'c', messages: said }));
  await ask('chat:look', KEY);
  expect(await ask('chat:queue', KEY)).toMatchObject([{ id: 'other' }]);
});

it('refuses a question whose conversation was deleted, and begins that anew after a reset', async () => {
  picked[0] = library();
  await ask('vault:choose');
  await ask('chat:op', KEY, { type: 'deleted' });
  expect(await openAnswer(window, KEY, question).begin()).toBe(false);
  forgetChat({ window, page: 1, load: 1 }, '.vibe::d');
  expect(await openAnswer(window, '.vibe::d', question).begin()).toBe(true);
});

it('stops trying where the conversation was deleted', async () => {
  vi.useFakeTimers();
  const edit = vi.fn(async () => false);
  createAnswering({ edit, queued: () => [], leave() {} }).hear({ type: 'delta', text: 'Late' });
  await vi.advanceTimersByTimeAsync(1000);
  vi.useRealTimers();
  expect(edit).toHaveBeenCalledTimes(1);
});
