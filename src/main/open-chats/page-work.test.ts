import type { AppWindow } from '@lumivane/runtime';
import { type RequestHandler, replaceWindowList, wrapHandlers } from '@lumivane/runtime';
import { beforeEach, expect, it, vi } from 'vitest';
import { leaveToPage, registerOpenChats, repeatPageWork } from './index.ts';

const remote = vi.hoisted(() => ({ online: new Set<string>(), changed() {} }));
vi.mock('../remote/index.ts', async (original) => ({
  ...(await original<typeof import('../remote/index.ts')>()),
  virtualDevice: (page: number) => `phone ${page}`,
  virtualConnected: (page: number) => remote.online.has(`phone ${page}`),
  remoteMayOperate: (device: string) => device !== 'phone 1',
  mayApprove: (device: string) => device === 'phone 3',
  onRemoteChanged(listener: () => void) {
    remote.changed = listener;
  },
}));

const handlers = new Map<string, RequestHandler>();
const windows: AppWindow[] = [];
replaceWindowList({ all: () => windows });
wrapHandlers((channel, handler) => {
  handlers.set(channel, handler);
  return handler;
});
registerOpenChats();

const heard: string[] = [];
beforeEach(() => {
  for (const list of [heard, windows]) list.length = 0;
  remote.online.clear();
  for (const work of ['a', 'b']) handlers.get('agent:reportSaved')!({ page: 0, load: 1, window: null }, work);
});

/** A phone that may only look, one that may operate and one that may approve have the numbers 1 to 3. */
function open(id: number, role = 'phone') {
  const closed: (() => void)[] = [];
  const window = {
    ...{ id, role, isDestroyed: () => !windows.includes(window) },
    on: (_: 'closed', listener: () => void) => void closed.push(listener),
    send: (_channel: string, _key: string, { type }: { type: string }, work: string) =>
      void heard.push(`${id} ${type} ${work}`),
  } as unknown as AppWindow;
  windows.push(window);
  const ask = (channel: string, work: string) => handlers.get(channel)!({ page: id, load: 1, window }, work);
  const line = (isOpen: boolean) => {
    remote.online[isOpen ? 'add' : 'delete'](`phone ${id}`);
    remote.changed();
  };
  line(true);
  return {
    ...{ window, line },
    take: (work: string) => ask('agent:takeWork', work),
    finish: (work: string) => ask('agent:reportSaved', work),
    close() {
      windows.splice(windows.indexOf(window), 1);
      for (const listener of closed) listener();
    },
  };
}
const leave = (asker: AppWindow | undefined, work: string) => leaveToPage(asker, '.vibe::c', { type: 'done' }, work);

it('has one phone do what follows a turn, and another where its line breaks before it begins', async () => {
  const [, second, third] = [open(1), open(2), open(3)];
  leave(second.window, 'a');
  second.line(false);
  second.line(true);
  expect(heard).toEqual(['2 done a', '3 done a']);
  expect([await second.take('a'), await third.take('a'), await third.take('a')]).toEqual([false, true, false]);
  third.line(false);
  await third.finish('a');
  third.close();
  expect(heard).toHaveLength(2);
});

it('goes on to the next page that may do it when one has gone in the middle', async () => {
  const [looking, operating] = [open(1), open(2)];
  leave(undefined, 'b');
  await operating.take('b');
  operating.line(false);
  expect(heard).toEqual(['2 done b']);
  operating.close();
  repeatPageWork(looking.window.id);
  expect(heard).toHaveLength(1);
  const window = open(4, 'library');
  expect([heard.at(-1), await window.take('b')]).toEqual(['4 done b', true]);
  // It was loaded anew before it had done it.
  repeatPageWork(4);
  expect([heard.length, await window.take('b')]).toEqual([3, true]);
  await window.finish('b');
  repeatPageWork(4);
  expect(await window.take('b')).toBe(false);
});
