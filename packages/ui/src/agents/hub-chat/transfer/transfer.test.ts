/*
 * Plays three stories on a chat page backed by a fake host: undoing a move that has been answered,
 * rewinding a moved conversation that then changes shell or project, and sending from a branch
 * that has no session yet. The first two share a five-message conversation whose transfer card
 * sits at index 2, with one question and answer on either side.
 */
import { expect, it, vi } from 'vitest';
import { fakeHost, KEY, SAVED } from '../../chat/fake-host.ts';
// Compiled here, outside the time limit of a test. Each page then loads its own copy.
import './transfer.ts';

const asked = (text: string) => ({ role: 'user', text, tools: [], cp: text, kvrHead: text });
const answer = { role: 'assistant', text: 'Noted.', tools: [] };
const card = { id: 't', notes: [], from: { kind: 'shell', shell: 'claude' }, to: {}, counts: {}, lost: {} };
const moved = { role: 'assistant', text: '', tools: [], transfer: { card, prev: { shell: 'claude' } } };

async function openMoved() {
  const messages = [asked('one'), answer, moved, asked('two'), answer];
  const host = fakeHost({ ...SAVED, engine: 'harness', harness: { shell: 'codex', session: 's' }, messages });
  Object.assign(host.agent.corvash, {
    transferUndo: async () => ({ ok: true, removed: false }),
    rollback: async () => ({ ok: true, session: 's2' }),
  });
  return host.openChat();
}

it('asks before an undo drops answers, also when the session file is gone and can’t tell of them', async () => {
  const page = await openMoved();
  const { undoChatTransfer } = await import('./transfer.ts');
  // The answer after the card has text, so the unforced call stops at `continued` before asking
  // the host, and all five messages stay.
  expect([await undoChatTransfer(KEY), page.texts().length]).toMatchObject([{ code: 'continued' }, 5]);
  await undoChatTransfer(KEY, true);
  // Forced, the undo keeps the messages before index 2 and takes the harness from the card's
  // `prev`. The fake host sends no `restore`, so no session is added.
  expect([page.texts(), page.session().harness]).toEqual([['one', 'Noted.'], { shell: 'claude' }]);
});

it.each([{ harness: { shell: 'claude' } }, { project: '/other' }])(
  'withdraws the undo of a rewind once any window has moved the chat to %j',
  async (change) => {
    const page = await openMoved();
    const { rewindHubChat } = await import('../rewinding.ts');
    const { rewindUndos } = await import('../../chat/index.ts');
    await rewindHubChat(KEY, 3, undefined, true);
    expect(rewindUndos.getState()[KEY]).toMatchObject({ text: 'two' });
    const { number } = (await page.sync.look(KEY)) as { number: number };
    page.handlers.changed?.(KEY, { number: number + 1, before: number, fields: change });
    expect(rewindUndos.getState()[KEY]).toBeUndefined();
  },
);

it('tells a branch from before a move of the earlier turns, without making its shell attach what they mention', async () => {
  const messages = [asked('one'), { ...answer, text: 'The page says @~/diary.txt' }];
  const host = fakeHost({ ...SAVED, engine: 'harness', harness: { shell: 'claude' }, forkBase: 2, messages });
  void (await host.openChat()).sendTurn(KEY, 'See @mine');
  const [, sent] = await vi.waitUntil(() => host.agent.prompt.mock.lastCall, { timeout: 20_000 });
  // Only the `@` of the earlier turn is escaped; the one in the new message must still work as a
  // mention.
  expect(sent).toContain('The page says \\@~/diary.txt\n\nSee @mine');
});
