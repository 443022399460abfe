/*
 * Runs the bridge on a real Unix socket in a temporary data folder, with real cards, a real store
 * and the real judgement by rules, while the tools only note their names. `start` builds all of
 * this and pairs clients on request. Most tests start calls, wait for a card, change something
 * (the window, the library, the pairing) and then compare `ran` with what should have got through.
 * `Link` plays the ordinary command line client; `rawClient` sends lines that `Link` would not.
 */
import { once } from 'node:events';
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { connect } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { extNeedsAsk, NO_RULES } from '@lumivane/ai/guard';
import { setLang } from '@lumivane/core/i18n';
import type { AppWindow } from '@lumivane/runtime';
import { expect, it, onTestFinished, vi } from 'vitest';
import { type AppMsg, extSocketPath, extTokenFile, lineReader } from '../../agent-socket/index.ts';
import { Link } from '../../cli/link.ts';
import type { CallPorts } from './calls.ts';
import { createCards } from './cards.ts';
import { createBridge } from './connections.ts';
import { createSocketServer } from './server.ts';
import { clientStore } from './store.ts';

// The expected texts below are the English ones, and `mt` has a Chinese text beside each.
setLang('en');
const nothing = () => {};

/**
 * With `below`, only the temporary parent exists and the returned folder itself does not. Each
 * test gets here, directly or through `start`, before it opens a socket.
 */
function dataFolder(below = ''): string {
  const data = join(mkdtempSync(join(tmpdir(), 'd')), below);
  vi.stubEnv('KQ_USER_DATA', data);
  onTestFinished(() => void vi.unstubAllEnvs());
  return data;
}

async function listening(accept: Parameters<typeof createSocketServer>[1] = nothing) {
  const server = createSocketServer(extSocketPath(), accept, nothing);
  onTestFinished(server.close);
  await server.listen();
  return server;
}

/** The bridge on a real socket. Its tools only note that they ran. */
async function start(rules = NO_RULES) {
  const file = join(dataFolder(), 'agent-clients.json');
  const store = clientStore(file, nothing);
  const cards = createCards({ show: nothing, remove: nothing });
  const ran: string[] = [];
  // Asking is judged by the real `extNeedsAsk`, and a writing tool is noted only after `approve`
  // has resolved. A name in `ran` therefore means that the call passed every check before it.
  const executor: CallPorts['executor'] = async () => ({
    needsAsk: (mode, tool, input, confirm) =>
      extNeedsAsk(mode, { windows: false, rules, call: { tool, input } }, confirm),
    async execAppTool(_, { name, write }, args, __, { approve }) {
      if (write) await approve({ tool: name, title: name, detail: '' }, args);
      ran.push(name);
      return [{ type: 'text', text: name }];
    },
  });
  // Tests assign to `focused` and `library` to act as a user who moves on; `used` records the
  // window that each call was given.
  const windows = { focused: { id: 1 } as AppWindow, used: [] as number[], library: '/one' };
  async function execWindow(window = windows.focused) {
    windows.used.push(window.id);
    return window;
  }
  const library = () => windows.library;
  const bridge = createBridge({ store, ask: cards.ask, execWindow, library, executor, changed: nothing });
  await listening(bridge.accept);
  onTestFinished(bridge.closeAll);

  // Waits until a card is open, so `answer` can be started before the call that will raise the
  // card.
  const card = () => vi.waitUntil(() => cards.pending()[0], { interval: 2, timeout: 10_000 });
  const answer = async (allow: boolean) => cards.answer((await card()).id, allow);
  async function paired(name: string): Promise<Link> {
    const link = await Link.open();
    // `hello` does not resolve until its card is answered, so the two have to run together;
    // awaiting `hello` first would hang.
    await Promise.all([link.hello(name), answer(true)]);
    return link;
  }
  return { file, store, cards, ran, windows, bridge, card, answer, paired };
}

function rawClient() {
  const socket = connect(extSocketPath()).on('error', nothing);
  const replies: AppMsg[] = [];
  socket.on(
    'data',
    lineReader<AppMsg>((reply) => replies.push(reply)),
  );
  // Gives the next reply in order of arrival, whatever its `id`, so a message that gets no reply
  // must be written to `socket` directly.
  const say = async (message: object) => {
    socket.write(`${JSON.stringify(message)}\n`);
    return vi.waitUntil(() => replies.shift(), { interval: 2, timeout: 10_000 });
  };
  return { socket, say };
}

it('gives nothing to a client that is unpaired, of another version, refused, or holds a token of elsewhere', async () => {
  const { ran, answer, cards } = await start();
  const { say, socket } = rawClient();
  const call = { t: 'call', id: 1, tool: 'app_state' };
  expect(await say({ t: 'hello', v: 2, name: 'a' })).toMatchObject({ t: 'denied' });
  expect(await say({ t: 'hello', v: 1, name: 'a', token: 'guess' })).toMatchObject({ t: 'badtoken' });
  const [refused] = await Promise.all([say({ t: 'hello', v: 1, name: 'a' }), answer(false)]);
  expect(refused).toMatchObject({ t: 'denied', error: expect.stringContaining('did not allow') });
  // `A ` counts as the same name as `a`, so changing case or adding a space does not get round the
  // pause after a refusal.
  expect(await say({ t: 'hello', v: 1, name: 'A ' })).toMatchObject({
    error: expect.stringContaining('just declined'),
  });
  expect(await say(call)).toMatchObject({ id: 1, ok: false, error: expect.stringContaining('Not authorized') });

  // Written without waiting, because its reply comes only with an answer to the card. The card
  // stays open, so the second client is turned away, and destroying the socket withdraws it.
  socket.write('{"t":"hello","v":1,"name":"b"}\n');
  expect(await say({ t: 'list' })).toMatchObject({ tools: { length: 26 } });
  expect(await rawClient().say({ t: 'hello', v: 1 })).toMatchObject({ error: expect.stringContaining('Another') });
  socket.destroy();
  await expect.poll(cards.pending).toEqual([]);
  expect(ran).toEqual([]);
});

it('keeps the token with the client alone, and pairs anew when it is no longer known', async () => {
  const { file, store, paired } = await start();
  const first = await paired('codex');
  const token = readFileSync(extTokenFile('codex'), 'utf8');
  expect(readFileSync(file, 'utf8')).not.toContain(token);
  // 0o600 lets the owner read and write and gives nobody else access.
  for (const path of [file, extTokenFile('codex'), extSocketPath()]) expect(statSync(path).mode & 0o777).toBe(0o600);
  // The token decides who the client is: it is welcomed under the stored label, although it calls
  // itself `x`.
  expect(await rawClient().say({ t: 'hello', v: 1, name: 'x', token })).toEqual({ t: 'welcome', label: 'Codex' });

  // With a token that the app does not know, `Link` has to pair again. The new pairing replaces
  // the old entry of that name, which is why the store still has one client and calls of `first`
  // are answered as revoked.
  writeFileSync(extTokenFile('codex'), 'stale');
  const second = await paired('codex');
  expect(store.read().clients).toHaveLength(1);
  expect(await second.call('app_state', {})).toMatchObject({ ok: true });
  expect(await second.call('nothing', {})).toMatchObject({ error: 'No such tool: nothing' });
  expect(await second.call('cli_session_turn', {})).toMatchObject({ error: 'CLI session authorization required' });
  expect(await first.call('app_state', {})).toMatchObject({ error: expect.stringContaining('revoked') });
});

it('serves a client that can not keep its token', async () => {
  const { file, paired } = await start();
  // A plain file now stands where the folder for tokens would be, so the token can't be written.
  // Pairing must still hold for the open connection.
  writeFileSync(join(dirname(file), 'agent-clients'), '');
  const print = vi.spyOn(process.stderr, 'write').mockReturnValue(true);
  onTestFinished(() => print.mockRestore());
  expect(await (await paired('a')).call('app_state', {})).toMatchObject({ ok: true });
  expect(print.mock.calls.join()).toMatch(/could not be stored|没能存下来/);
});

it('asks by mode and rules, and lets a deny rule refuse', async () => {
  const { store, ran, answer, paired } = await start({ ...NO_RULES, deny: ['app_rename'], ask: ['app_create_map'] });
  const link = await paired('a');
  const asked = async (tool: string, allow: boolean) => (await Promise.all([link.call(tool, {}), answer(allow)]))[0];
  await link.call('app_create_set', {});
  expect(await link.call('app_rename', {})).toMatchObject({ error: expect.stringContaining('app_rename forbids') });
  await asked('app_create_map', true);
  expect(await asked('app_delete_sources', false)).toMatchObject({ error: expect.stringContaining('declined') });
  // The mode is read from the store at each approval, so this takes effect on the link that is
  // already open. `app_state` still runs without a card, as it does not write.
  store.change((stored) => Object.assign(stored, { mode: 'manual' }));
  await link.call('app_state', {});
  await asked('app_add_cards', false);
  expect(ran).toEqual(['app_create_set', 'app_create_map', 'app_state']);
});

it('undoes in the window that has the change, wherever the user has gone since', async () => {
  const { windows, paired } = await start();
  const link = await paired('a');
  await link.call('app_create_set', {});
  windows.focused = { id: 2 } as AppWindow;
  for (const tool of ['app_state', 'app_undo', 'app_redo']) await link.call(tool, {});
  // The change is made in window 1, then the focus goes to window 2. `app_state` follows the focus
  // (2), while undo and redo go back to where this caller last changed something (1, 1).
  expect(windows.used).toEqual([1, 2, 1, 1]);
});

it('does nothing that waited to a library which the user has opened since', async () => {
  const { windows, ran, card, answer, bridge, paired } = await start();
  const link = await paired('a');
  // The deletion stops at its card, and the second call stands behind it in the queue that all
  // calls share.
  const calls = ['app_delete_sources', 'app_create_set'].map((tool) => link.call(tool, {}));
  await card();
  // The connection is read in order, so a reply to this shows that both calls have arrived and
  // noted the library `/one`. Without it the second might be noted under `/other` and run.
  await link.tools();
  windows.library = '/other';
  await answer(true);
  const refused = { ok: false, error: expect.stringContaining('another library') };
  expect(await Promise.all(calls)).toMatchObject([refused, refused]);
  // The library changes during the hub's own approval, so only the check after `approve` can catch
  // it.
  const approve = async () => {
    windows.library = '/third';
  };
  const ofHub = { sid: 's', name: 'app_create_set', args: {}, signal: new AbortController().signal, approve };
  await expect(bridge.runExtTool(ofHub)).rejects.toThrow('another library');
  // A new call notes the library that is open now, `/third`, and so it runs.
  expect(await link.call('app_create_set', {})).toMatchObject({ ok: true });
  expect(ran).toEqual(['app_create_set']);
});

it.each(['revoked', 'cancelled', 'gone'])(
  'runs nothing that waited for a client that is %s, and goes on',
  async (how) => {
    const { store, cards, ran, bridge, card, paired } = await start();
    const link = await paired('a');
    const stop = new AbortController();
    // One queue serves socket clients and the hub: the first call waits at its card, and the
    // second and both hub calls wait behind it.
    const calls = ['app_delete_sources', 'app_create_set'].map((tool) => link.call(tool, {}, stop.signal));
    await card();
    const mustAsk: boolean[] = [];
    const approve = async (_: unknown, must: boolean) => void mustAsk.push(must);
    const ofHub = ['app_delete_nodes', 'app_add_cards'].map((name) =>
      bridge.runExtTool({ sid: 's', name, args: {}, signal: new AbortController().signal, approve }),
    );
    await link.tools();
    expect(ran).toEqual([]);

    if (how === 'revoked') bridge.revoke(store.read().clients[0]!.id);
    else if (how === 'cancelled') stop.abort();
    else link.destroy();
    expect(await Promise.all(calls)).toMatchObject([{ ok: false }, { ok: false }]);
    await Promise.all(ofHub);
    // Both hub calls run once the client's calls have failed, so a failure does not block the
    // queue. Deleting nodes must be asked about even in `auto` mode (true); adding cards need not
    // be (false).
    expect([ran, mustAsk, cards.pending()]).toEqual([['app_delete_nodes', 'app_add_cards'], [true, false], []]);
    // Only revoking takes the token file away; a client that cancels or leaves stays paired.
    expect(existsSync(extTokenFile('a'))).toBe(how !== 'revoked');
  },
);

it('drops a connection that sends an endless line, and serves the next', async () => {
  await start();
  const { socket, say } = rawClient();
  // A line of bytes that are not JSON, then lines that are JSON but make no sense here. None gets
  // a reply, as the first one to arrive is that to `list`.
  socket.write(Buffer.from([0xff, 0, 0xfe, 10]));
  socket.write('{"t":"cli_input"}\n{"t":"cancel"}\n{"t":{}}\n');
  expect(await say({ t: 'list' })).toMatchObject({ t: 'tools' });
  // 65 MiB without a line break. `once` rejects if the socket reports an error before it closes,
  // which a reset during the write can cause, hence the `catch`.
  socket.write(Buffer.alloc(65 * 2 ** 20, 'x'));
  await once(socket, 'close').catch(nothing);
  // This client never reads its replies, so they pile up until the server drops it. `void` makes
  // each round give undefined, which keeps `waitUntil` going.
  const deaf = rawClient().socket.pause();
  await vi.waitUntil(() => deaf.destroyed || void deaf.write('{"t":"list"}\n'.repeat(100)), { timeout: 5000 });
  expect(await rawClient().say({ t: 'list' })).toMatchObject({ t: 'tools' });
});

it('replaces a stale socket, but leaves that of a running instance alone, also when quitting', async () => {
  writeFileSync(join(dataFolder(), 'agent.sock'), '');
  expect((await listening()).status()).toEqual({ running: true, error: null });
  const second = await listening();
  expect(second.status()).toEqual({ running: false, error: 'Another Lumivane is using this data folder' });
  // Closing the instance that never got to listen must leave the socket file of the first; the
  // `Link` below proves that it still answers.
  second.close();
  (await Link.open()).close();
});

it('neither listens nor connects in a folder that a stranger may have prepared', async () => {
  // A path this long does not fit into the address of a Unix socket, which holds little more than
  // 100 bytes.
  dataFolder('x'.repeat(120));
  const folder = dirname(extSocketPath());
  await expect(Link.open()).rejects.toThrow('Lumivane is not running');
  mkdirSync(`${folder}.real`);
  chmodSync(`${folder}.real`, 0o700);
  // The target is a private folder of the same user, yet the path to it is a link. That alone must
  // make both the server and the client refuse.
  symlinkSync(`${folder}.real`, folder);
  expect((await listening()).status()).toMatchObject({ running: false, error: expect.stringContaining('not safe') });
  await expect(Link.open()).rejects.toThrow('not safe');
});
