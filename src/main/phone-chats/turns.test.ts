/*
 * Tests replies, first messages, settings and transfers against real chat files on disk, while the
 * window, the start and the transfer are mocks. `world` builds the library, one chat and the
 * ports. Tests then change its `now`, its `known` map or the chat file, often in the middle of a
 * request, and look at what reached the mocks. A further `open` makes a new instance over the same
 * files, as after a restart.
 */
import { chmodSync, mkdirSync, renameSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { folderWith } from '../../../tests/harness/folder.ts';
import { isProjectRoot } from '../corvash/processes/roots.ts';
import { choiceShape } from '../corvash/shells/choice.ts';
import { noteStored, onceStored } from '../open-chats/stored.ts';
import type { KvrPorts } from './asking.ts';
import { savedChat } from './saved-chat.ts';
import { createRemoteKvrTurns } from './turns.ts';
import { checkWorkspace } from './workspace.ts';

const CHATS = '.vibe/.ai/chats';
/**
 * Nine characters, just above the eight that a command needs.
 */
const COMMAND = 'command-1';
const choice = { shell: 'codex', model: 'm' };

/** A library with the hub chat `hub1`, and a phone that may operate this computer. */
function world() {
  // The project lies beside the library and not in it, so nothing passes merely by being inside
  // the library.
  const folder = folderWith({ 'library/x': '', 'work/x': '' });
  const [vault, project] = [join(folder, 'library'), join(folder, 'work')];
  mkdirSync(join(vault, CHATS), { recursive: true });
  const chat = { id: 'hub1', project, engine: 'harness', harness: { shell: 'codex', session: 's1' }, messages: [] };
  // `id` sets both the file's name and the id inside, but `change` comes last and can override the
  // latter: `write({ id: 'other' })` leaves hub1.json with a foreign id. A field set to undefined
  // disappears from the JSON.
  const write = (change: object = {}, id = 'hub1') =>
    writeFileSync(join(vault, CHATS, `${id}.json`), JSON.stringify({ ...chat, id, ...change }));
  write();
  // The ports read these fields anew at each call, so a test can change the device, the library or
  // the busy state while a request is under way.
  const now = { device: 'phone' as string | null, vault, busy: false, allowed: true };
  // What the ledger answers. It must agree with the project and shell in the chat file, or the
  // chat counts as foreign.
  const known = new Map([['hub1', { project, shell: 'codex' }]]);
  const note = vi.fn();
  const save = vi.fn(async () => {});
  const start = vi.fn<KvrPorts<string>['start']>(async () => {});
  const relayed = vi.fn<KvrPorts<string>['transfer']>(async () => ({ chat: 'next1', shell: 'claude' }));
  const window = vi.fn(async (sid: string) => `window of ${sid}`);
  const ports: KvrPorts<string> = {
    vault: () => now.vault,
    chat: savedChat,
    save,
    ledger: { get: async (_, id) => known.get(id), note },
    ...{ isProjectRoot, choiceShape, window, start, onceStored, transfer: relayed },
    projectAllowed: async () => now.allowed,
    checkWorkspace: (path) => checkWorkspace(path, isProjectRoot),
    choose: async (wish) => wish,
    busy: () => now.busy,
  };
  // Each call makes an instance without memory of earlier commands. What it still knows of them
  // has to come from the files and the shared ports.
  const open = () => {
    const turns = createRemoteKvrTurns(ports);
    const operator = () => now.device;
    return {
      first: (...args: unknown[]) => turns.first(operator, ...args),
      reply: (...args: unknown[]) => turns.reply(operator, ...args),
      settings: (...args: unknown[]) => turns.settings(operator, ...args),
      transfer: (...args: unknown[]) => turns.transfer(operator, ...args),
      undo: (...args: unknown[]) => turns.undoTransfer(operator, ...args),
    };
  };
  return { ...{ folder, vault, project, write, now, known, note, save, start, relayed, window, open }, ...open() };
}

type World = ReturnType<typeof world>;

it('hands a reply to a window with what this computer knows of the chat', async () => {
  const { reply, start, project, vault, note, now, write } = world();
  // The undefined at the end is dropped, so this counts as a reply of three arguments.
  expect(await reply('hub1', 'Hello', COMMAND, undefined)).toEqual({ accepted: true });
  const target = { id: 'hub1', project, shell: 'codex', session: 's1' };
  const receipt = expect.stringMatching(/^[\da-f]{32}$/);
  expect(start.mock.calls).toEqual([
    ['window of .vibe::hub1', { device: 'phone', vault, text: 'Hello', receipt, target }],
  ]);
  // In a busy chat, a reply that names no mode becomes a follow-up, while an explicit 'steer' is
  // kept.
  now.busy = true;
  const enters = async (text: string, command: string, update?: object) => {
    await reply('hub1', text, command, update && { expectedSession: 's1', ...update });
    return start.mock.lastCall![1].target;
  };
  expect((await enters('a', 'command-a')).steer).toBe('followUp');
  expect(await enters('b', 'command-b', { mode: 'steer', perm: 'manual' })).toMatchObject({
    steer: 'steer',
    perm: 'manual',
  });
  now.busy = false;
  // In an idle chat there is nothing to steer, so the mode falls away. Changes to the queue, as in
  // the next lines, keep theirs.
  expect((await enters('c', 'command-c', { mode: 'steer' })).steer).toBeUndefined();
  // For a queue change the text is the id of the waiting message, and the spaces around it are
  // removed.
  expect((await enters(' q1abc234 ', 'command-d', { mode: 'withdraw' })).steer).toBe('withdraw');
  expect(start.mock.lastCall![1].text).toBe('q1abc234');
  expect((await enters('q1abc234', 'command-r', { mode: 'resume' })).steer).toBe('resume');
  expect(await enters('e', 'command-e', { harness: choice })).toMatchObject({ harness: choice });
  // Moved here a moment ago, it has no session of this shell yet.
  write({ harness: { shell: 'codex' }, messages: [{ role: 'assistant', transfer: {} }] });
  // The `transfer` mark makes `sessionOf` return an empty string instead of undefined, so the
  // reply goes on and its target carries no session.
  expect(await enters('f', 'command-f')).toEqual({ id: 'hub1', project, shell: 'codex' });
  // Its first message never reached the shell, or found it unusable.
  const unanswered = [
    { role: 'user', text: 'Hello' },
    { role: 'assistant', text: '', tools: [], error: 'No login' },
  ];
  // The assistant's entry has neither text nor tools, so the chat counts as unanswered and
  // `sessionOf` returns an empty string. With any text in it and no session, the chat would be
  // refused.
  write({ harness: { shell: 'codex' }, messages: unanswered });
  expect(await enters('g', 'command-g')).toEqual({ id: 'hub1', project, shell: 'codex' });
  // An empty expected session is accepted here because 'resume' changes the queue.
  expect((await enters('q1abc234', 'command-h', { expectedSession: '', mode: 'resume' })).steer).toBe('resume');
  // Replies go to a chat that the ledger already has, so they write no entry.
  expect(note).not.toHaveBeenCalled();
});

it('hands over the messages of several phones one after the other', async () => {
  const { reply, start, now } = world();
  const slow = Promise.withResolvers<void>();
  start.mockImplementationOnce(() => slow.promise);
  const one = reply('hub1', 'One', 'command-1');
  await vi.waitFor(() => expect(start).toHaveBeenCalledOnce());
  const two = reply('hub1', 'Two', 'command-2');
  // Gives the second reply time to reach `start`, so that the count below shows that it is really
  // held back.
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(start).toHaveBeenCalledOnce();
  // Set while the second reply waits. Its 'followUp' below shows that the busy state is read when
  // its turn comes, not when it was sent.
  now.busy = true;
  // A failure reaches the phone whose message it was and does not stop the next one.
  slow.reject(new Error('no'));
  await expect(one).rejects.toThrow('no');
  await two;
  expect(start.mock.lastCall![1]).toMatchObject({ text: 'Two', target: { steer: 'followUp' } });
});

// The two places where a stored message can show: as `cp` of a user's message, or as `id` of a
// queued item.
it.each<[string, (id: string) => Parameters<typeof noteStored>[0]]>([
  ['said', (cp) => ({ fields: {}, messages: [{ role: 'user', cp }] })],
  ['waiting', (id) => ({ fields: { queued: [{ id }] }, messages: [] })],
])('answers once a file has the message as %s, and lets the window end before the next', async (_, holding) => {
  const { reply, start } = world();
  const free = Promise.withResolvers<void>();
  start.mockImplementationOnce(() => free.promise);
  const one = reply('hub1', 'One', 'command-1');
  await vi.waitFor(() => expect(start).toHaveBeenCalledOnce());
  // News of another receipt must not settle this reply. The race below ends with 'open' as long as
  // the reply is still pending.
  noteStored(holding('another'));
  expect(await Promise.race([one, new Promise((resolve) => setTimeout(resolve, 20, 'open'))])).toBe('open');
  noteStored(holding(start.mock.lastCall![1].receipt));
  expect(await one).toEqual({ accepted: true });
  // The first reply is already answered, but its window has not finished. The second must wait for
  // that end, or two requests would run in the same chat.
  const two = reply('hub1', 'Two', 'command-2');
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(start).toHaveBeenCalledOnce();
  // Coming after the answer, this failure does no more than let the next message go.
  free.reject(new Error('Window closed'));
  await two;
  expect(start).toHaveBeenCalledTimes(2);
});

const HELLO = ['hub1', 'Hello', COMMAND];
/**
 * `update` is spread last, so a case can replace the matching session, as the one with 's0' does.
 */
const telling = (update: object) => [...HELLO, { expectedSession: 's1', ...update }];

// The second column is a part of the expected message, as `toThrow` looks for a substring. It
// shows which check refused, so that a case cannot pass for a wrong reason.
it.each<[string, string, unknown[]]>([
  ['another folder’s chat', '无效的远程回复', ['../else', 'Hello', COMMAND]],
  ['no words', '无效的远程回复', ['hub1', ' ', COMMAND]],
  ['a command that is none', '无效的远程回复', ['hub1', 'Hello', {}]],
  ['a field of its own', '会话设置', telling({ project: '/' })],
  ['full access', '会话设置', telling({ perm: 'bypass' })],
  ['an unknown way in', '会话设置', telling({ mode: 'jump' })],
  ['no id', '排队消息', ['hub1', 'not an id/../x', COMMAND, { expectedSession: 's1', mode: 'promote' }]],
  ['an old session', '原 Corvash 会话', telling({ expectedSession: 's0', harness: choice })],
  ['another shell', '原 Corvash 会话', telling({ harness: { shell: 'x' } })],
  ['a program', '无效的 Corvash 配置', telling({ harness: { ...choice, bin: 'x' } })],
])('starts nothing for a reply with %s', async (_, reason, args) => {
  const { reply, start } = world();
  // The async wrapper turns an error thrown at once into a rejection, so both kinds of refusal are
  // tested alike.
  await expect((async () => reply(...args))()).rejects.toThrow(reason);
  expect(start).not.toHaveBeenCalled();
});

/**
 * Leaves a link where the file or folder was. The content can still be reached through it, so the
 * refusal must come from the link itself.
 */
const move = (from: string, to: string) => {
  renameSync(from, to);
  symlinkSync(to, from);
};

// Each case changes the file or the ledger so that one condition fails. In the case without a
// session the assistant has spoken, so `sessionOf` returns undefined and not the empty string of
// an unanswered chat.
it.each<[string, string, (world: World) => void]>([
  ['is unknown here', '不是由这台电脑', ({ known }) => known.clear()],
  ['was moved to another folder', '不是由这台电脑', ({ write }) => write({ project: '/etc' })],
  ['was put on another shell', '不是由这台电脑', ({ write }) => write({ harness: { shell: 'x', session: 's' } })],
  ['has a built-in engine', '原 Corvash 会话', ({ write }) => write({ engine: 'flash' })],
  [
    'has no session',
    '原 Corvash 会话',
    ({ write }) =>
      write({ harness: { shell: 'codex' }, messages: [{ role: 'user' }, { role: 'assistant', text: 'Welcome.' }] }),
  ],
  ['has no real folder', '原 Corvash 会话', ({ write }) => write({ project: '.' })],
  ['has another id inside', '无效的对话记录', ({ write }) => write({ id: 'other' })],
  [
    'is a link',
    'conversation path',
    ({ vault, folder }) => move(join(vault, CHATS, 'hub1.json'), join(folder, 'x.json')),
  ],
  ['lies behind a link', 'conversation path', ({ vault, folder }) => move(join(vault, CHATS), join(folder, 'chats'))],
])('starts nothing in a chat that %s', async (_, reason, forge) => {
  const here = world();
  // Has to come before the reply, which reads the ledger and the file as they are then.
  forge(here);
  await expect(here.reply(...HELLO)).rejects.toThrow(reason);
  expect(here.start).not.toHaveBeenCalled();
});

it('takes a message once, however often it comes, also after a restart', async () => {
  const { reply, first, start, write, open, project, note, save } = world();
  // Writes the message into the chat file, as a window would. Later instances recognise the
  // command by this receipt.
  start.mockImplementation(async (_, { receipt, target }) =>
    write({ messages: [{ role: 'user', cp: receipt }] }, target.id),
  );
  await Promise.all([reply('hub1', 'Hello', COMMAND), reply('hub1', 'Hello', COMMAND)]);
  // This instance has no memory of the command and has to find it in the file.
  await open().reply('hub1', 'Hello', COMMAND);
  // It may stand in the chat and not in its file yet.
  save.mockRejectedValueOnce(new Error('No room'));
  await expect(open().reply('hub1', 'Hello', COMMAND)).rejects.toThrow('No room');
  // Covers all four replies: two at once, one after a restart, and one whose save failed.
  expect(start).toHaveBeenCalledOnce();

  const begin = ['new1', project, 'Hello', COMMAND, choice, 'edits'];
  // A reply with the same id, text and command counts as a repeat of the first message, so these
  // three calls lead to one start.
  await Promise.all([first(...begin), first(...begin), reply('new1', 'Hello', COMMAND)]);
  await open().first(...begin);
  await open().reply('new1', 'Hello', COMMAND);
  // One start for hub1 and one for new1; the repeats after a restart add none.
  expect(start).toHaveBeenCalledTimes(2);
  expect(note.mock.calls).toEqual([[expect.anything(), 'new1', project, 'codex']]);

  // This start stays open, so 'command-2' is still in use when it comes again with another text
  // and then for another chat. Both are refused.
  start.mockImplementation(() => new Promise(() => {}));
  void reply('hub1', 'Other', 'command-2');
  await expect((async () => reply('hub1', 'Else', 'command-2'))()).rejects.toThrow('重复的请求编号');
  await expect((async () => reply('new1', 'Other', 'command-2'))()).rejects.toThrow('重复的请求编号');
});

it.each<[string, (now: World['now']) => void]>([
  ['the device', (now) => Object.assign(now, { device: null })],
  ['the library', (now) => Object.assign(now, { vault: '/other' })],
])('refuses what waited while %s changed', async (_, change) => {
  const { reply, settings, transfer, start, now, window, relayed } = world();
  // The change happens while the window is awaited, after the first checks have passed. It shows
  // that the device and library are compared again before anything is handed over.
  window.mockImplementation(async () => {
    change(now);
    return 'window';
  });
  // A copy, because `now` is changed in place. It is put back before each request, or the second
  // would fail from the start.
  const before = { ...now };
  for (const ask of [
    () => reply('hub1', 'Hello', COMMAND),
    () => settings('hub1', { expectedSession: 's1', perm: 'plan' }),
    () => transfer('hub1', 'claude', COMMAND, { expectedSession: 's1' }),
  ]) {
    Object.assign(now, before);
    await expect(ask()).rejects.toThrow('已变更');
  }
  expect([...start.mock.calls, ...relayed.mock.calls]).toEqual([]);
});

it('begins a chat only in an empty file and a folder that this computer knows', async () => {
  const { first, start, note, write, now, vault, project } = world();
  const begin = (id: string, folder = project, perm = 'edits') =>
    (async () => first(id, folder, 'Hello', COMMAND, choice, perm))();
  // A file without messages and without a harness may still become a new chat.
  write({ engine: 'flash', harness: undefined }, 'empty');
  // The application may be killed as soon as the window has stored the message.
  start.mockImplementationOnce(async () => expect(note.mock.lastCall).toEqual([vault, 'empty', project, 'codex']));
  await begin('empty');
  // There is no session yet, so the target carries the chosen shell settings and the first
  // permission instead.
  expect(start.mock.lastCall![1].target).toEqual({
    id: 'empty',
    project,
    shell: 'codex',
    harness: choice,
    firstPerm: 'edits',
  });
  await expect(begin('new1', '/')).rejects.toThrow('工程或权限');
  await expect(begin('new1', project, 'bypass')).rejects.toThrow('工程或权限');
  // This chat has no messages either, but it already belongs to a shell.
  await expect(begin('hub1')).rejects.toThrow('已经开始');
  write({ harness: undefined, project: '/elsewhere' }, 'elsewhere');
  await expect(begin('elsewhere')).rejects.toThrow('工程已改变');
  now.busy = true;
  await expect(begin('new1')).rejects.toThrow('正在运行');
  // `busy` is still true here, yet the refusal speaks of the folder: whether the project is known
  // is judged before whether the chat runs.
  now.allowed = false;
  await expect(begin('new1')).rejects.toThrow('已知的工程');
  expect(start).toHaveBeenCalledOnce();
});

it('says what is wrong with a project’s folder', async () => {
  const { folder, project } = world();
  // The import below then loads a fresh module whose helper has not started, whatever earlier
  // tests did with it.
  vi.resetModules();
  // The first answer waits for the helper's start.
  const { checkWorkspace } = await import('./workspace.ts');
  await expect(checkWorkspace(project, isProjectRoot, 0)).rejects.toThrow('尚未打开');
  // The same folder passes without the 0, so the refusal above came from the waiting and not from
  // the folder.
  await checkWorkspace(project, isProjectRoot);
  await expect(checkWorkspace(join(folder, 'missing'), isProjectRoot)).rejects.toThrow('不可用');
  // Root may read a folder whatever its mode, so the last check would not fail for it.
  if (process.getuid?.() === 0) return;
  chmodSync(project, 0);
  // Gives the permissions back even if the expectation fails, so that the folder can be cleaned
  // up.
  onTestFinished(() => chmodSync(project, 0o700));
  await expect(checkWorkspace(project, isProjectRoot)).rejects.toThrow('没有读取');
});

it('applies the settings of a running chat in their order', async () => {
  const { settings, start, now, known } = world();
  now.busy = true;
  const slow = Promise.withResolvers<void>();
  // Holds the first change open, so that the second has to queue behind it.
  start.mockImplementationOnce(() => slow.promise);
  const both = [
    settings('hub1', { expectedSession: 's1', perm: 'plan' }),
    settings('hub1', { expectedSession: 's1', harness: choice }),
  ];
  await vi.waitFor(() => expect(start).toHaveBeenCalledOnce());
  slow.reject(new Error('no'));
  await expect(both[0]).rejects.toThrow('no');
  await both[1];
  // Settings travel as a start with empty text and `settingsOnly`. The order of the calls is the
  // order of the requests, although the first one failed.
  expect(
    start.mock.calls.map(([, { text, target }]) => [text, target.settingsOnly, target.perm, target.harness]),
  ).toEqual([
    ['', true, 'plan', undefined],
    ['', true, undefined, choice],
  ]);
  // One names no setting, one an old session, and one no session at all.
  for (const update of [{ expectedSession: 's1' }, { expectedSession: 's0', perm: 'plan' }, { perm: 'plan' }])
    await expect((async () => settings('hub1', update))()).rejects.toThrow();
  known.clear();
  await expect(settings('hub1', { expectedSession: 's1', perm: 'plan' })).rejects.toThrow('创建');
  expect(start).toHaveBeenCalledTimes(2);
});

it('moves a chat once for each command, and never answers for another chat', async () => {
  const { relayed: port, transfer: move, undo, note, known, write, project, vault } = world();
  const change = { expectedSession: 's1' };
  const moved = { accepted: true, chat: 'next1', shell: 'claude' };
  // The second call comes while the first runs and shares its promise. The call after both is
  // answered from the finished moves, so the port is asked once.
  expect(await Promise.all([move('hub1', 'claude', COMMAND, change), move('hub1', 'claude', COMMAND, change)])).toEqual(
    [moved, moved],
  );
  expect(await move('hub1', 'claude', COMMAND, change)).toEqual(moved);
  expect(port.mock.calls).toHaveLength(1);
  expect(port.mock.lastCall![1]).toMatchObject({
    id: 'hub1',
    project,
    to: 'claude',
    session: 's1',
    shell: 'codex',
    from: 'harness',
  });
  // The ledger gets the resulting chat and its new shell, which lets replies go on there.
  expect(note.mock.calls).toEqual([[vault, 'next1', project, 'claude']]);

  write({ id: 'hub2' }, 'hub2');
  known.set('hub2', { project, shell: 'codex' });
  // With `removed`, the outcome is not noted, so the count of notes stays at one.
  port.mockResolvedValueOnce({ chat: 'hub1', shell: 'codex', removed: true });
  // Uses the same command id as the move of hub1. The chat and the direction belong to the key, so
  // it is carried out and not answered with the earlier result.
  expect(await undo('hub2', COMMAND, { transferId: 'abc-123', force: true })).toMatchObject({ removed: true });
  expect(port.mock.lastCall![1]).toMatchObject({ id: 'hub2', undo: { id: 'abc-123', force: true } });
  expect(note).toHaveBeenCalledOnce();

  write({ engine: 'flash', harness: undefined }, 'own1');
  // The ledger knows nothing of own1. For a chat of this kind, a move depends on `projectAllowed`
  // instead, and no session is expected.
  await move('own1', 'codex', COMMAND, {});
  expect(port.mock.lastCall![1]).toMatchObject({ from: 'zazeduz', session: '', shell: 'zazeduz' });
});

// The first rows fail by their arguments or session, the later ones by the state that the third
// column prepares. An empty change is sound by itself, so the rows with `{}` are refused because
// of the chat.
it.each<[unknown[], string, ((world: World) => void)?]>([
  [['hub1', 'claude', COMMAND, { expectedSession: 's0' }], '原 Corvash 会话'],
  [['hub1', 'claude', COMMAND, { expectedSession: 's1', project: '/' }], '无效的转接'],
  [['hub1', '../x', COMMAND, { expectedSession: 's1' }], '无效的转接'],
  [['hub1', 'claude', 'short', { expectedSession: 's1' }], '无效的转接'],
  [['hub1', 'codex', COMMAND, { expectedSession: 's1' }], '已经是这个外壳'],
  [['hub1', 'claude', COMMAND, { expectedSession: 's1' }], '正在运行', ({ now }) => Object.assign(now, { busy: true })],
  [['hub1', 'claude', COMMAND, { expectedSession: 's1' }], '不是由这台电脑', ({ known }) => known.clear()],
  [['hub1', 'claude', COMMAND, {}], '不能转接', ({ write }) => write({ botOwner: {} })],
  [['hub1', 'claude', COMMAND, {}], '不能转接', ({ write }) => write({ engine: 'flash', vibeMode: 'bare' })],
  [
    ['hub1', 'claude', COMMAND, {}],
    '已知的工程',
    ({ write, now }) => {
      now.allowed = false;
      // The file keeps its harness field, but the engine decides which source is used, so the
      // folder check applies.
      write({ engine: 'flash' });
    },
  ],
])('moves nothing for %j', async (args, reason, prepare) => {
  const here = world();
  prepare?.(here);
  await expect((async () => here.transfer(...args))()).rejects.toThrow(reason);
  expect(here.relayed).not.toHaveBeenCalled();
});
