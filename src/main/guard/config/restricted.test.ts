import { beforeEach, expect, it, vi } from 'vitest';
import { folderWith } from '../../../../tests/harness/folder.ts';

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
