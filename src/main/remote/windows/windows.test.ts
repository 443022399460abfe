/*
 * Runs phone windows over real loopback WebSockets, while the device list, the gate and the
 * handlers behind them are stubs. `page` plays the phone: it connects, hands the server's end to
 * `onSocket` and gathers what arrives, so a test speaks as the phone and reads the frames. Opening
 * it again with the same `cid` resumes the same window, and `last` says which frame number the
 * phone already holds. Tests steer the host through `paired`, `verdict` and `ran`, which are
 * shared and reset before each test, so they have to run one after another.
 */
import { readFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { WebSocket, WebSocketServer } from 'ws';
import type { PageAbout } from '../door/index.ts';
import type { Device, Devices } from '../settings/index.ts';
import { type CallPorts, createCalls, createPhoneWindows, type GateVerdict, type PhoneWindows } from './index.ts';

// biome-ignore lint/suspicious/noExplicitAny: frames of every kind.
type Frame = any;

const phone: Device = { id: 'd1', name: 'Phone', hash: '', created: 0, lastSeen: 0, perm: 'approve' };
const capabilities = {
  remoteKvrReply: true,
  remoteKvrStart: true,
  remoteKvrSteer: true,
  remoteKvrQueue: true,
  remoteKvrSettings: true,
  remoteKvrTransfer: true,
};
const server = createServer();
const sockets = new WebSocketServer({ server });
const audit = vi.fn();
const ran = vi.fn();
/**
 * What `devices.find` gives. It is looked up anew for each call, so a change here takes effect on
 * a connection that is already open; `onSocket` itself always gets `phone`.
 */
let paired: Device | undefined;
let verdict: GateVerdict | undefined;
let windows: PhoneWindows;

const calls: CallPorts = {
  handlerOf: (channel) => (channel === 'missing' ? undefined : (_sender, ...args) => ran(channel, ...args)),
  judge: async ({ perm, args }) => (perm === 'view' ? { refusal: 'may only look' } : { args: [...args] }),
  restrain: async (_, args) => args,
  veil: (_, result) => result,
  gate: () => verdict,
  approvalInfo: (id) => (id === 7 ? { tool: 'write_file', detail: 'a/b.md' } : null),
  audit,
};

beforeEach(async () => {
  paired = phone;
  verdict = undefined;
  audit.mockReset();
  // Without an override a call answers with its channel and arguments. The reset matters, as a
  // `mockReturnValue` of one test would otherwise reach into the next.
  ran.mockReset().mockImplementation((...args) => args);
  const devices = { find: () => paired, renew() {} } as unknown as Devices;
  const quiet = { library: () => '/library', isKept: () => false, changed() {}, opened() {} };
  windows = createPhoneWindows({ devices, answer: createCalls(calls), capabilities, ...quiet });
  // Port 0 lets the system choose a free one. The server then stays up for the tests that follow.
  if (!server.listening) await new Promise<void>((resolve) => void server.listen(0, '127.0.0.1', resolve));
});
afterEach(() => windows.closeAll());

/** A phone's page: what it hears, and how it goes. */
async function page(last = 0, cid = 'page', apart: PageAbout['apart'] = false) {
  // Has to listen before the client connects. It takes whichever connection comes next, so pages
  // must be opened one at a time.
  const arrived = new Promise<WebSocket>((resolve) => void sockets.once('connection', resolve));
  const socket = new WebSocket(`ws://127.0.0.1:${(server.address() as AddressInfo).port}`);
  const frames: Frame[] = [];
  socket.on('message', (data) => frames.push(JSON.parse(String(data))));
  windows.onSocket(await arrived, phone, { cid, last, apart });
  const until = (done: () => unknown) => vi.waitFor(() => expect(done()).toBeTruthy(), { timeout: 5000, interval: 5 });
  // The hello comes first, so `frames[0]` is the hello in every test and the counts below include
  // it.
  await until(() => frames.length > 0);
  return {
    socket,
    frames,
    until,
    say: (frame: unknown) => socket.send(JSON.stringify(frame)),
    async ask(ch: string, ...a: unknown[]) {
      // Ids must differ within a window: `seen` drops a repeated one without a word, and `ask`
      // would wait in vain.
      const id = Math.random();
      socket.send(JSON.stringify({ id, ch, a }));
      await until(() => frames.some((frame) => frame.id === id));
      return frames.find((frame) => frame.id === id);
    },
    async leave() {
      // Breaks the line without a close code of 1001, so the window is detached and goes on
      // collecting frames.
      socket.terminate();
      await until(() => !windows.ofPage(windows.all()[0]?.id ?? 0)?.isConnected());
    },
  };
}

const window = () => windows.all()[0]!;

it('sends each message once and in order, also those that came while the phone was away', async () => {
  const first = await page();
  expect(first.frames[0].hello).toMatchObject({ device: 'd1', resumed: false, perm: 'approve' });
  const delta = (text: string, more = {}) => window().send('agent:event', 'chat', { type: 'delta', text, ...more });
  // Nothing is awaited between these sends, so the merge timer can't come in between. 'a' and 'b'
  // gather to 'ab'; the delta with a `seq` isn't merged and first pushes 'ab' out, which gives
  // frames 1, 2 and 3.
  delta('a');
  delta('b');
  delta('c', { seq: 0 });
  window().send('agent:event', 'chat', { type: 'tool_start' });
  await first.until(() => first.frames.length === 4);
  expect(first.frames.slice(1).map(({ n, a }) => [n, a[1].text])).toEqual([
    [1, 'ab'],
    [2, 'c'],
    [3, undefined],
  ]);
  first.say({ ack: 2 });
  await first.leave();
  window().send('vault:changed', ['x']);
  // The phone holds everything up to 2, so 3 goes out again and 4, posted while it was away,
  // follows. This holds even if the ack was lost with the line, as attaching acknowledges `last`
  // too.
  const second = await page(2);
  await second.until(() => second.frames.length === 3);
  expect(second.frames[0].hello.resumed).toBe(true);
  expect(second.frames.slice(1).map(({ n }) => n)).toEqual([3, 4]);
});

it('puts a long call together from pieces that came over two connections, and runs it once', async () => {
  const text = JSON.stringify({ id: 8, ch: 'save', a: ['a long text 😀'] });
  const piece = (at: number, end?: number) => ({ part: 8, at, of: text.length, text: text.slice(at, end) });
  const first = await page();
  first.say(piece(0, 20));
  await first.until(() => first.frames.some(({ held }) => held === 20));
  await first.leave();
  const second = await page();
  // With 20 characters held, the piece from 10 to 30 adds just its last 10. The next one completes
  // the text and runs the call; its repetition ends at what is already held, so it is confirmed
  // again but yields no second whole.
  for (const [at, end] of [[10, 30], [30], [30]]) second.say(piece(at!, end));
  await second.until(() => second.frames.filter(({ held }) => held === text.length).length === 2);
  await second.until(() => second.frames.some(({ id }) => id === 8));
  expect(ran.mock.calls).toEqual([['save', 'a long text 😀']]);
});

it('sends what a bot is writing gathered, without a number, and to nobody who is away', async () => {
  const first = await page();
  const say = (chatId: string, text: string, more = {}) =>
    window().send('bot:event', { t: 'delta', seq: 0, chatId, text, ...more });
  say('one', 'a');
  say('one', 'b');
  say('two', 'c');
  // A `drop` is not merged into the gathered words: 'c' leaves first, then the drop by itself.
  say('two', '', { drop: 1 });
  window().send('bot:event', { t: 'event', seq: 1 });
  await first.until(() => first.frames.length === 5);
  expect(first.frames.slice(1).map(({ n, a: [{ chatId, text, drop }] }) => [n, chatId, text, drop])).toEqual([
    [undefined, 'one', 'ab', undefined],
    [undefined, 'two', 'c', undefined],
    [undefined, 'two', '', 1],
    [1, undefined, undefined, undefined],
  ]);
  await first.leave();
  say('one', 'lost');
  window().send('bot:event', { t: 'event', seq: 2 });
  const second = await page(1);
  await second.until(() => second.frames.length === 2);
  expect(second.frames[1]).toMatchObject({ n: 2, a: [{ seq: 2 }] });
});

it('runs a repeated call once, and answers it on the next connection', async () => {
  const first = await page();
  const done = Promise.withResolvers<string>();
  ran.mockReturnValue(done.promise);
  const call = { id: 1, ch: 'agent:prompt', a: ['hi'] };
  first.say(call);
  // The call must have reached its handler before the line breaks, or the repetition would be the
  // first to run.
  await first.until(() => ran.mock.calls.length);
  await first.leave();
  const second = await page();
  second.say(call);
  done.resolve('answer');
  await second.until(() => second.frames.length === 2);
  expect(second.frames[1]).toEqual({ n: 1, id: 1, v: 'answer' });
  expect(ran).toHaveBeenCalledOnce();
});

it('brings a large file whole, and lets pings pass on its way', async () => {
  const { frames, socket, ask, until } = await page();
  // More than 25 fragments of 192 KiB. The pattern repeats every 251 bytes, which doesn't divide
  // the fragment size, so a lost or swapped fragment would show.
  const bytes = new Uint8Array(5_000_001).map((_, index) => index % 251);
  ran.mockReturnValue({ bytes, name: '名' });
  let pongs = 0;
  socket.on('pong', () => pongs++);
  socket.ping();
  const { v } = await ask('fs:readBinary');
  expect(v.name).toBe('名');
  expect(Buffer.from(v.bytes.$b, 'base64').equals(bytes)).toBe(true);
  window().send('after');
  await until(() => frames.at(-1).ev === 'after' && pongs === 1);
});

it('keeps large bytes for a page that fetches them, until it says that it has them', async () => {
  // Above the limit of 128 KiB, so the frame carries just a name for it, while the two bytes of
  // `small` stay inline as base64.
  const bytes = new Uint8Array(200_000).fill(7);
  const small = new Uint8Array([1, 2]);
  ran.mockReturnValue({ bytes, small });
  const first = await page(0, 'page', 'signed');
  const { n, v, apart } = await first.ask('fs:readBinary');
  const [name] = apart;
  expect([v.bytes.$b, v.small.$b]).toEqual([name, 'AQI=']);
  await first.leave();
  expect(windows.bytesApart(name)).toMatchObject({ bytes, onlyFor: 'd1' });
  expect(windows.bytesApart('other')).toBeUndefined();
  // Holding all but frame n, the page gets that frame again under the same name. The bytes go once
  // n is acknowledged.
  const second = await page(n - 1, 'page', 'signed');
  await second.until(() => second.frames.at(-1).apart?.[0] === name);
  second.say({ ack: n });
  await second.until(() => !windows.bytesApart(name));

  // A page that stays away costs no more than so much; it then starts anew.
  ran.mockReturnValue(new Uint8Array(40 * 2 ** 20));
  // Two answers of 40 MiB, asked for in turn. Trimming counts from the newest: 40 fits into 64, 80
  // doesn't, so the older bytes go and their frame is given up. A page that holds only n then has
  // a gap and is told to reload.
  const names = [await second.ask('fs:readBinary'), await second.ask('fs:readBinary')].map((frame) => frame.apart[0]);
  await second.leave();
  expect(names.map((kept) => !!windows.bytesApart(kept))).toEqual([false, true]);
  const third = await page(n, 'page', 'signed');
  await third.until(() => third.frames.at(-1).reload);
});

it('refuses what the device may not do before anything runs', async () => {
  const { ask } = await page();
  const refusal = async (ch: string, ...a: unknown[]) => (await ask(ch, ...a)).e;
  expect(await refusal('missing')).toContain('missing');
  for (const answer of ['bogus', null, true, 1, 'ALLOW', undefined])
    expect(await refusal('agent:approve-result', 7, answer)).toBeTruthy();
  verdict = { need: 'approve', kvrApprove: true };
  expect(await refusal('agent:approve-result', 7, 'allow')).toContain('Corvash');
  verdict = { block: 'here only' };
  expect(await refusal('agent:prompt')).toBe('here only');
  verdict = undefined;
  paired = { ...phone, perm: 'view' };
  expect(await refusal('agent:prompt')).toBeTruthy();
  expect(ran).not.toHaveBeenCalled();
  // The same verdict as before, but now the device has `kvrApprove`, and that alone lets the
  // approval through. The single audit entry also shows that the refused attempts left none.
  paired = { ...phone, kvrApprove: true };
  verdict = { need: 'approve', kvrApprove: true };
  expect((await ask('agent:approve-result', 7, 'allow')).v).toBeTruthy();
  expect(audit).toHaveBeenCalledExactlyOnceWith(paired, { decision: 'allow', tool: 'write_file', detail: 'a/b.md' });
});

it('tells a phone what failed, but not where on the computer', async () => {
  const { ask } = await page();
  // A real file error, whose message ends with the quoted path; the answer keeps the text before
  // it and the code.
  ran.mockImplementation(() => readFile('/missing/diary.md'));
  expect(await ask('fs:readText')).toMatchObject({ e: 'ENOENT: no such file or directory, open', code: 'ENOENT' });
});

it('closes the page of a device that is no longer paired', async () => {
  const { socket, say } = await page();
  const closed = new Promise((resolve) => void socket.on('close', resolve));
  paired = undefined;
  // Uses `say`, as no answer will come: the device isn't found, so the window closes with 4001 and
  // leaves the list.
  say({ id: 1, ch: 'fs:readText', a: [] });
  expect(await closed).toBe(4001);
  expect(ran).not.toHaveBeenCalled();
  expect(windows.all()).toEqual([]);
});

it('gives up the window of a page that was left, and keeps that of a broken line', async () => {
  // Different `cid`s make two windows of one device; with the same one the second page would take
  // over the first's.
  const [left, cut] = [await page(0, 'left'), await page(0, 'cut')];
  left.socket.close(1001);
  cut.socket.terminate();
  await left.until(() => windows.all().length === 1);
  await cut.until(() => !windows.ofPage(window().id)?.isConnected());
  expect(window().isDestroyed()).toBe(false);
});
