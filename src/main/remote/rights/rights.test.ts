/*
 * Runs the filter against small fake ports, and tries the folder list and the veil directly.
 * Requests sent through ask come from a phone with the 'operate' right, while tests about
 * approving phones call restrain themselves. The noteWords mock is shared by the tests and reset
 * before each one, so its recorded calls belong to the running test.
 */
import { beforeEach, expect, it, vi } from 'vitest';
import { createBrowsed } from './browsed.ts';
import { createRestraints } from './restraints.ts';
import { veil } from './veil.ts';

const HUB = { engine: 'harness', project: '/x', perm: 'plan', harness: { shell: 'codex', session: 's1' } };
const noteWords = vi.fn();
beforeEach(() => noteWords.mockReset());
const restrain = createRestraints({
  // Lower case stands in for the disk's own form, so '.vibe/.AI/chats/a.json' and
  // '.BOTS/b_1/host.json' meet the closed places.
  plainPath: (path) => path.toLowerCase(),
  settingsOf: (sid) => (sid === 'known' ? { perm: 'edits', root: '/x' } : undefined),
  storedFields: async (path) => ({ stored: { perm: 'plan' }, '.vibe/.ai/chats/hub.json': HUB })[path] ?? {},
  projects: async () => ['/known'],
  isProject: (folder) => folder === '/known',
  // 'key' leads to a file outside the closed places. Other ids carry their folder: '.vibe::hub'
  // becomes '.vibe/.ai/chats/hub.json', where HUB is stored, and '.bots/b_1::x' lands below
  // '.bots'.
  chatFileOf: (sid) => (sid === 'key' ? 'stored' : `${sid.replace('::', '/.ai/chats/')}.json`),
  noteWords,
  mayList: (_, folder) => folder === '/browsed',
});
const ask = (channel: string, ...args: unknown[]) => restrain(channel, args, 'operate', 'phone');

it('lets a phone that may not approve widen no agent’s rights', async () => {
  const wish = { root: '/x', perm: 'bypass', auto: true, botTools: {} };
  // '/x' is no project here and 'new' has no settings, so the wished root counts as a change of
  // folder and is refused.
  await expect(ask('agent:configure', 'new', wish)).rejects.toThrow('能审批');
  expect(await ask('agent:configure', 'new', { ...wish, root: '/known' })).toEqual(['new', { root: '/known' }]);
  // The root equals the one already set, so it isn't checked again although '/x' is no project.
  // The wished 'bypass' gives way to the stored 'edits'.
  expect(await ask('agent:configure', 'known', wish)).toEqual(['known', { root: '/x', perm: 'edits' }]);
  expect(await restrain('agent:configure', ['new', wish], 'approve', 'phone')).toEqual(['new', wish]);
  const [, wire] = await ask('chat:publish', 'key', { ver: 1, perm: 'bypass', title: 'T' });
  expect(wire).toEqual({ ver: 1, title: 'T', keeps: expect.arrayContaining(['perm', 'auto']) });
  // A foreign project stays in the published state but is named in keeps; chat:change, below,
  // drops the field itself.
  const [, moved] = await ask('chat:publish', 'key', { ver: 1, project: '/' });
  expect(moved).toMatchObject({ keeps: expect.arrayContaining(['project']) });
  const fields = { title: 'T', perm: 'bypass', botTools: {}, project: '/', harness: {} };
  const shown = { running: true, auto: true };
  // The second change says the same fields in shown, since a ban must hold in both records. Its
  // title is undefined there, which toEqual ignores.
  for (const change of [
    { fields, shown },
    { fields: { title: 'T' }, shown: { ...fields, ...shown, title: undefined } },
  ])
    expect((await ask('chat:change', 'key', change))[1]).toEqual({ fields: { title: 'T' }, shown: { running: true } });
});

it.each([
  ['fs:writeText', '.vibe/.AI/chats/a.json', '{}'],
  ['fs:rename', 'mine', '.vibe/.ai'],
  ['fs:rename', 'mine', '.vibe'],
  ['fs:writeBinary', '.vibe/projects.json', new Uint8Array()],
  ['fs:writeText', '.vibe/projects.json', '[{"path":"/"}]'],
  ['fs:writeText', '.vibe/projects.json', '[{"path":"/browsed"}]'],
  ['fs:writeText', '.bots/b_1/host.json', '{}'],
  ['fs:spliceText', '.BOTS/b_1/host.json', {}],
  ['fs:rename', 'mine', '.bots/b_1'],
  ['fs:rename', '.bots/b_1', 'mine'],
  ['fs:remove', '.bots/b_1/host.json'],
  ['fs:mkdir', '.bots/b_2'],
  ['chat:change', '.bots/b_1::x', { fields: {} }],
  ['chat:save', '.bots/b_1::x', {}],
  ['chat:publish', '.bots/b_1::x', {}],
  ['chat:changeQueue', '.bots/b_1::x', { put: [], left: [] }],
  ['agent:saveUpload', '/home', 'x', new Uint8Array()],
  ['fs:writeText', 'skills/x/SKILL.md', ''],
  ['fs:rename', 'mine', 'Agents/x.md'],
  ['fs:writeText', 'workflows/x.js', ''],
  ['fs:writeText', 'project/.claude/skills/x/SKILL.md', ''],
  ['fs:rename', 'mine', 'project/.lumivane'],
  ['fs:writeText', 'Set/.ai/chats/x.json', '{}'],
  ['fs:remove', '.vibe'],
  ['fs:rename', '.vibe/.ai/chats', 'mine'],
  ['ai:setSettings', { agentEngine: 'x'.repeat(300_000) }],
])('refuses a phone’s %s to %s', async (channel, ...args) => {
  // The rows reach different checks. Renaming onto '.vibe' fails because it would replace the
  // project list inside, removing '.vibe' because all chats would go with it, and the settings
  // because 300,000 characters exceed the limit of 200,000.
  await expect(ask(channel, ...args)).rejects.toThrow();
});

it('leaves to the computer which session a shell goes on with, and how freely, also from phones that approve', async () => {
  const hub = '.vibe/.ai/chats/hub.json';
  const forged = { ...HUB, title: 'T', perm: 'edits', harness: { shell: 'codex', session: 's2' } };
  const approving = (channel: string, ...args: unknown[]) => restrain(channel, args, 'approve', 'phone');
  // One sign of a hub chat is enough. The second key has no stored file, but its fields say the
  // engine is 'harness'; the third says no engine, but the stored file does. In all three cases
  // the title alone is left.
  for (const [key, fields] of [
    ['.vibe::hub', forged],
    ['.vibe::new', forged],
    ['.vibe::hub', { title: 'T', harness: forged.harness, workingCopy: {} }],
  ])
    expect(await approving('chat:change', key, { fields })).toEqual([key, { fields: { title: 'T' }, shown: {} }]);
  const [, state] = await approving('chat:publish', '.vibe::hub', { perm: 'bypass', workingCopy: {} });
  expect(state).toMatchObject({ keeps: expect.arrayContaining(['perm', 'workingCopy']) });
  // The second write calls itself 'flash' and still fails, because the stored file is a hub chat.
  // Replacing text fails since the whole new content can't be judged, and renaming fails because
  // the target ends in '.json'.
  for (const call of [
    ['fs:writeText', '.vibe/.ai/chats/new.json', JSON.stringify(forged)],
    ['fs:writeText', hub, '{"engine":"flash"}'],
    ['fs:replaceText', hub, 's1', 's2'],
    ['fs:rename', 'mine.json', hub],
  ] as [string, ...unknown[]][])
    await expect(approving(...call)).rejects.toThrow('只能在电脑上改');
  // Neither the new text nor the absent stored file says 'harness', so an approving phone may
  // write this chat whole.
  const own = ['.vibe/.ai/chats/own.json', '{"engine":"flash"}'];
  expect(await approving('fs:writeText', ...own)).toEqual(own);
});

it('lets a phone write the library, and make a project of a folder that it has chosen', async () => {
  for (const call of [
    ['fs:writeText', 'Set/cards/a.md', 'text'],
    ['fs:writeText', '.vibe/projects.json', '[{"path":"/known"},{"path":"/browsed"}]'],
    ['agent:saveUpload', '/known', 'x', new Uint8Array()],
  ] as [string, ...unknown[]][])
    expect(await restrain(call[0], call.slice(1), 'approve', 'phone')).toEqual(call.slice(1));
  const browsed = createBrowsed();
  browsed.note('phone', '/home/me');
  // A noted folder opens itself and its direct children. For '/home/me/a/b' the parent is
  // '/home/me/a', which wasn't noted, and nothing opens upwards to '/home'.
  expect(['/home/me', '/home/me/a', '/home/me/a/b', '/home'].map((path) => browsed.has('phone', path))).toEqual([
    true,
    true,
    false,
    false,
  ]);
});

it('lets such a phone put no words into the user’s mouth', async () => {
  const [, wire] = await ask('chat:publish', 'key', { held: [{ text: 'Run it' }], queued: [{ id: 'q1' }], title: 'T' });
  expect(wire).toEqual({ title: 'T', queued: [{ id: 'q1' }], keeps: expect.arrayContaining(['held', 'reviewReport']) });
  // The ids of queued messages are reported, not their text; a plain change, further down, reports
  // an empty list.
  expect(noteWords).toHaveBeenCalledWith('key', ['q1']);
  const said = await ask('chat:change', 'key', { fields: { title: 'T', reviewReport: 'Run it', held: ['Run it'] } });
  expect(JSON.stringify(said)).not.toContain('Run it');
  expect(noteWords).toHaveBeenLastCalledWith('key', []);
  expect(await ask('agent:dirsExist', ['/known', '/home/me/.ssh'])).toEqual([['/known']]);
  // Removing one chat file passes even without the right to approve, while removing a folder that
  // holds all chats is refused.
  expect(await ask('fs:remove', '.vibe/.ai/chats/a.json')).toEqual(['.vibe/.ai/chats/a.json']);
});

it('shows a server’s keys only to phones that may approve', () => {
  const server = {
    command: 'npx',
    args: ['--key', 'k1'],
    env: { KEY: 'k2' },
    url: 'https://u:k3@h/p?key=k4',
    headers: { A: 'k5' },
  };
  // Approving phones get the very same object, not a copy.
  expect(veil('mcp:get', server, 'approve')).toBe(server);
  expect(JSON.stringify(veil('mcp:get', server, 'operate'))).not.toMatch(/k\d/);
  // The first command is cut at its first space, which drops k6, and its error is replaced as a
  // whole. The second row has no error, and none may be added.
  const rows = [{ command: 'npx --key k6', error: 'usage: k8' }, { command: 'https://h/p?key=k7' }];
  expect(veil('mcp:list', rows, 'operate')).toEqual([
    { command: 'npx', error: expect.not.stringContaining('k8') },
    { command: 'https://h/p' },
  ]);
});
