/*
 * Checks what a conversation started by a bot may do, through the real guard, configuration and
 * checkpoints. The helper delegated sets up a fresh chat with its own folder and a fake window
 * that answers each approval card by itself; the tests then list and call the tools made for that
 * chat. Handlers, permission rules and the chat counter are shared by all tests here, so a rule
 * that one test adds it must also remove.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Approval, Decision, SessionConfig } from '@lumivane/core/channels';
import { type AppWindow, type RequestHandler, setFolder, wrapHandlers } from '@lumivane/runtime';
import { expect, it } from 'vitest';
import { folderWith } from '../../../../tests/harness/folder.ts';
import { changePermRule, configs, holdDelegation, registerApprovals, winOf } from '../../guard/index.ts';
import { checkpoints } from '../checkpoints/index.ts';
import { configure } from '../conversations/index.ts';
import { systemFor } from '../prompts/index.ts';
import { makeTools } from './index.ts';

const handlers = new Map<string, RequestHandler>();
setFolder('userData', folderWith());
// Has to stand before registerApprovals, so that its handlers land in the map. Map.set returns the
// map, which is truthy, so the expression gives the handler back unchanged.
wrapHandlers((channel, handler) => handlers.set(channel, handler) && handler);
registerApprovals();

/**
 * Guard and configuration keep their state by sid. A new number for each chat keeps one test's
 * approvals out of the next.
 */
let chats = 0;

/**
 * The answer is given to every card of this chat. The cards are kept in order, so a test can count
 * how often the user would have been asked.
 */
function delegated(config: Partial<SessionConfig>, answer: Decision = 'allow') {
  const sid = `.vibe::bots${++chats}`;
  const cards: Approval[] = [];
  const window = {
    isDestroyed: () => false,
    on: () => () => {},
    send(channel: string, _sid: string, id: number, card: Approval) {
      if (channel !== 'agent:approve') return;
      cards.push(card);
      // Answers only after send has returned, as a real window would, so that the asking side can
      // finish setting up its wait first.
      setImmediate(() => handlers.get('agent:approve-result')?.({ page: 1, load: 1, window }, id, answer));
    },
  } as unknown as AppWindow;
  const root = folderWith({ 'a.txt': 'one', '.env': 'hunter2' });
  winOf.set(sid, window);
  configure(sid, { root, perm: 'manual', ...config });
  // Opens a turn by the name 'turn'; the changes that follow are recorded under it and can be
  // rewound by that name.
  checkpoints.begin(sid, 'turn');
  // Tools are made anew at each use, so a test sees the effect of a configuration changed in
  // between.
  const tools = (sub = false) => makeTools(window, sid, sub ? { label: 'sub' } : undefined);
  return {
    ...{ sid, root, cards },
    names: async (sub?: boolean) => (await tools(sub)).map(({ name }) => name),
    call: async (name: string, args: object) => (await tools()).find((tool) => tool.name === name)!.execute('1', args),
  };
}

it('reads only, whatever else its settings say', async () => {
  changePermRule({ op: 'add', list: 'deny', rule: 'Read(.env)' });
  // Each of these would widen what the chat may do. Read-only has to win over all of them, also
  // for subagents.
  const more = { ultra: true, tiered: true, auto: true, perm: 'bypass' } as const;
  const { sid, names, call } = delegated({ botReadOnly: true, botTools: { web: true, mcp: ['x'] }, ...more });
  expect([await names(), await names(true)]).toEqual(Array(2).fill(['project_diff', 'project_files', 'read_file']));
  // The stored config itself is lowered, not just the tool list: 'bypass' has become 'plan'.
  expect(configs.get(sid)).toMatchObject({ perm: 'plan', ultra: false, tiered: false, auto: false });
  // The card would be allowed here, so the refusal must come from the deny rule.
  await expect(call('read_file', { path: '.env' })).rejects.toThrow('rule');
  expect(systemFor(sid)).toMatch(/不能改文件|cannot change files/);
  changePermRule({ op: 'remove', list: 'deny', rule: 'Read(.env)' });
});

it('edits single files, each with a card and a way back', async () => {
  const { sid, root, names, call, cards } = delegated({ botEditOnly: true });
  // The first three are the reading tools of the test above; project_write is the only addition.
  expect((await names()).slice(3)).toEqual(['project_write']);
  await call('project_write', { path: 'a.txt', content: 'two' });
  expect(cards).toMatchObject([{ detail: join(root, 'a.txt') }]);
  await checkpoints.rewind(sid, ['turn']);
  expect(readFileSync(join(root, 'a.txt'), 'utf8')).toBe('one');

  const refused = delegated({ botEditOnly: true }, 'deny');
  await expect(refused.call('project_write', { path: 'new.txt', content: 'x' })).rejects.toThrow();
  // A refusal must leave no trace, not even an empty file.
  expect(existsSync(join(refused.root, 'new.txt'))).toBe(false);
});

it('replaces no file that the user has changed since it was read', async () => {
  const { root, call } = delegated({ botEditOnly: true });
  const write = () => call('project_write', { path: 'a.txt', content: 'two' });
  // The read is what makes the chat know the file's state. The user's write after it makes that
  // state stale, so the replacement fails until the file is read again.
  await call('read_file', { path: 'a.txt' });
  writeFileSync(join(root, 'a.txt'), 'mine');
  await expect(write()).rejects.toThrow('a.txt');
  expect(readFileSync(join(root, 'a.txt'), 'utf8')).toBe('mine');
  await call('read_file', { path: 'a.txt' });
  await write();
});

it('has no more of the usual tools than its bot', async () => {
  // The result keeps the order of this list, whatever order the tools are made in, so it can be
  // compared as one string.
  const samples = ['bash', 'web_fetch', 'browser_open', 'show_widget', 'app_read_cards', 'app_add_cards', 'app_undo'];
  const offered = async (botTools: SessionConfig['botTools'], sub = false) => {
    const names = await delegated({ botTools }).names(sub);
    return samples.filter((name) => names.includes(name)).join();
  };
  // With no settings named, web and browser tools are off, while widgets and reading cards stay
  // on.
  expect(await offered({})).toBe('bash,show_widget,app_read_cards');
  expect(await offered({ web: true, widget: false, app: 'none' })).toBe('bash,web_fetch');
  // The browser needs both web and screen. Even with 'write', app_undo is not offered.
  expect(await offered({ web: true, screen: true, app: 'write' })).toBe(
    'bash,web_fetch,browser_open,show_widget,app_read_cards,app_add_cards',
  );
  // A subagent loses show_widget too, though its bot's settings are the same as in the first case.
  expect(await offered({}, true)).toBe('bash,app_read_cards');
});

it('keeps these limits for as long as the task lasts, whatever a window configures', async () => {
  const { sid, root, names } = delegated({});
  // The hold comes before configure, which then tries to lift the limits with 'bypass' and
  // botReadOnly false. The three reading tools and 'plan' show that the hold wins until release.
  const release = holdDelegation(sid, { botReadOnly: true, botEditOnly: undefined, botTools: undefined });
  configure(sid, { root, perm: 'bypass', botReadOnly: false });
  expect([(await names()).length, configs.get(sid)?.perm]).toEqual([3, 'plan']);
  release();
  configure(sid, { root, perm: 'bypass' });
  expect(await names()).toContain('bash');
});

it('asks anew for a bot in a chat where the user has allowed everything', async () => {
  const { sid, call, cards } = delegated({ botEditOnly: true }, 'allowAll');
  const write = () => call('project_write', { path: 'a.txt', content: 'two' });
  await write();
  await write();
  // The first write asks and gets 'allowAll', so the second goes through without a card.
  expect(cards).toHaveLength(1);
  // With true as the last argument, the earlier 'allowAll' no longer counts, and the third write
  // brings the second card.
  const release = holdDelegation(sid, { botEditOnly: true }, true);
  await write();
  expect(cards).toHaveLength(2);
  release();
});
