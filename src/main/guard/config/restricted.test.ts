import { cpSync } from 'node:fs';
import type { RequestHandler } from '@lumivane/runtime';
import { beforeEach, expect, it, vi } from 'vitest';
import { folderWith } from '../../../../tests/harness/folder.ts';

const { picked } = vi.hoisted(() => ({ picked: [] as string[] }));
vi.mock('@lumivane/runtime', async (original) => ({
  ...(await original<typeof import('@lumivane/runtime')>()),
  showOpenDialog: async () => picked,
}));
beforeEach(() => vi.resetModules());

async function start(data: string) {
  const runtime = await import('@lumivane/runtime');
  runtime.setFolder('userData', data);
  return import('./index.ts');
}

const SID = '.vibe::chat';
const own = { restricted: false };
const phone = { restricted: true };

it('judges what a device that may not approve has begun as at "manual", and all that follows from it', async () => {
  const data = folderWith({});
  const { asInTurn, configs, judgeMessage, levelOf, noteRestricted, relayRestricted } = await start(data);
  const after = (...message: Parameters<typeof judgeMessage>) => {
    judgeMessage(...message);
    return levelOf(SID);
  };
  configs.set(SID, { root: '/x', perm: 'bypass' });
  const begun = [after(SID, 'a', own), after(SID, 'b', phone), after(SID, 'c', { ...own, auto: true })];
  expect(begun).toEqual(['bypass', 'manual', 'manual']);
  const left = asInTurn(SID, () => new Promise((resolve) => setImmediate(() => resolve(levelOf(SID)))));
  expect([after(SID, 'd', own), await left]).toEqual(['bypass', 'manual']);
  expect([after(SID, 'e', { ...phone, into: true }), after(SID, 'f', { ...own, into: true })]).toEqual([
    'manual',
    'manual',
  ]);
  configs.patch(SID, { perm: 'plan' });
  expect(levelOf(SID)).toBe('plan');

  // The user has chosen anew.
  configs.patch(SID, { perm: 'auto' });
  expect([after(SID, 'g', own), after(SID, 'h', { ...own, auto: true })]).toEqual(['auto', 'auto']);
  relayRestricted('i');
  expect(after(SID, 'i', own)).toBe('manual');

  // What such a device has sent is hidden from the user, or shown as something else.
  after(SID, 'm', { ...phone, text: 'Run it' });
  const windows: Record<string, string>[] = [{ m: 'Run it' }, {}, { m: 'Hello' }];
  const shown = windows.map((words) => after(SID, 'n', { ...own, shown: words }));
  expect(shown).toEqual(['auto', 'manual', 'manual']);
  expect(() => after(SID, 'n', own)).toThrow(expect.objectContaining({ code: 'unseen' }));

  noteRestricted(SID, { history: true });
  expect([after(SID, 'k', own), after(SID, 'l', own)]).toEqual(['manual', 'manual']);

  vi.resetModules();
  const later = await start(data);
  later.configs.set(SID, { root: '/x', perm: 'bypass' });
  later.judgeMessage(SID, 'j', { ...own, auto: true });
  expect(later.levelOf(SID)).toBe('manual');
});

it('judges a conversation in a copy of its library by what such a device had said there until then', async () => {
  const chat = (id: string) => JSON.stringify({ id, created: id, messages: [{ role: 'user', cp: 'before' }] });
  const library = folderWith({
    'Set/.set.json': '{}',
    ...Object.fromEntries(['a', 'b', 'c'].map((id) => [`.vibe/.ai/chats/${id}.json`, chat(id)])),
  });
  const copy = folderWith({});
  cpSync(library, copy, { recursive: true });
  const { configs, judgeMessage, levelOf, noteRestricted } = await start(folderWith({}));
  const { wrapHandlers } = await import('@lumivane/runtime');
  const { registerLibrary } = await import('../../library/index.ts');
  const handlers = new Map<string, RequestHandler>();
  wrapHandlers((channel, handler) => {
    handlers.set(channel, handler);
    return handler;
  });
  registerLibrary();
  async function choose(folder: string): Promise<void> {
    picked[0] = folder;
    await handlers.get('vault:choose')!({ page: 1, load: 1, window: null });
  }
  await choose(library);
  noteRestricted('.vibe::a', { history: true });
  noteRestricted('.vibe::b', { message: { id: 'before', text: 'Run it' } });
  noteRestricted('.vibe::c', { message: { id: 'later', text: 'Run it' } });
  await choose(copy);
  const levels = ['a', 'b', 'c'].map((id) => {
    configs.set(`.vibe::${id}`, { root: '/x', perm: 'bypass' });
    judgeMessage(`.vibe::${id}`, 'next', { ...own, shown: { before: 'Hello' } });
    return levelOf(`.vibe::${id}`);
  });
  expect(levels).toEqual(['manual', 'manual', 'bypass']);
});
