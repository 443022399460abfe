/*
 * Runs the client and the wire server against each other over a simulated socket and under fake
 * timers, so that retries and long waits take no real time. What the client sends reaches the
 * server at once, while what the server sends comes back through a timer and can be lost on its
 * way. A test changes the shared `world` to slow the host, lower the device's rights or break the
 * line, then reads what ran and what became of each request. It first passes 10 ms so that the
 * client can connect.
 */
import { type HostEvent, type InputEvent, type RpcRequest, type RpcResponse, WS_REVOKED } from '@lumivane/core/bots';
import type { DevicePerm } from '@lumivane/core/device-rights';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createDeviceHub } from '../devices/index.ts';
import { createBotClient, createWireServer, type ServedHost, type WsLike } from './index.ts';

const base64 = {
  encode: (bytes: Uint8Array) => Buffer.from(bytes).toString('base64'),
  decode: (text: string) => new Uint8Array(Buffer.from(text, 'base64')),
};
const event = (seq: number): HostEvent => ({ t: 'host', state: 'ok', seq });

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());
const pass = (ms = 0) => vi.advanceTimersByTimeAsync(ms);

/** A host on another computer, and the line to it. */
function setUp({ key = 'line-key' as string | undefined } = {}) {
  // These records outlive `restart()`, so a method that ran on the old host and again on the new
  // one is counted twice.
  const ran: string[] = [];
  const typed: unknown[] = [];
  const clients = new Map<string, Parameters<ServedHost['attach']>[0]>();
  const waits: (() => void)[] = [];
  const devices = createDeviceHub();
  const world = {
    perm: 'approve' as DevicePerm,
    reachable: true as boolean | 'revoked',
    slow: false,
    refuses: false,
    cut: (_code?: number) => {},
    say: (_: string) => {},
  };
  const recorded: string[] = [];

  function startHost() {
    // Comes back from `host.hello`, apart from the wire server's own `boot`. `startHost` renews
    // both, so a restart shows in either.
    const boot = `boot ${Math.random()}`;
    const host: ServedHost = {
      attach(client) {
        clients.set(client.id, client);
        return () => void clients.delete(client.id);
      },
      async handle(client, { method, params }: RpcRequest): Promise<RpcResponse> {
        ran.push(method);
        // The method is noted before this wait, so a request whose answer never arrives still
        // counts as run. `finish` releases all that wait here.
        if (world.slow) await new Promise<void>((resolve) => waits.push(resolve));
        if (method === 'host.hello') return { ok: true, result: { boot } };
        if (method === 'host.subscribe') return { ok: true, result: { seq: 0, reset: world.slow ? undefined : true } };
        if (method === 'cards.secret') {
          const { cardId, sealed } = params as { cardId: string; sealed: string };
          // `client` names one connection, such as `remote:d#1`, so the text is opened with the
          // key that this connection was made with.
          return { ok: true, result: await clients.get(client)?.unseal('b_one', cardId, sealed) };
        }
        // Bytes rather than plain JSON, so that each such answer also proves the way through
        // base64: 7 travels as `Bw==`.
        return { ok: true, result: new Uint8Array([7]) };
      },
      input: (_client, botId, events) => void typed.push([botId, events]),
    };
    const frameFlow = (push: (frame: never) => void) => ({ push, ack() {}, dispose() {} });
    return createWireServer({ host, devices, frameFlow, base64, log() {} });
  }
  let server = startHost();

  function socket(): WsLike {
    const page: WsLike = {
      readyState: 1,
      binaryType: '',
      send(text) {
        recorded.push(text);
        // The login ends here and never reaches the wire server, which serves only devices that
        // have proved themselves.
        if (text.includes('"auth"')) return world.refuses ? world.cut(WS_REVOKED) : accept();
        connection?.message(text);
      },
      close: () => end(),
      onopen: null,
      onmessage: null,
      onclose: null,
      onerror: null,
    };
    let connection: ReturnType<typeof server.connect> | undefined;
    const end = () => {
      // Runs twice after a cut, since the line closes its socket when it hears `onclose`. Clearing
      // `connection` makes the second run do nothing.
      connection?.closed();
      connection = undefined;
    };
    const accept = () => {
      const sink = {
        // The handler is looked up only when the timer fires, so a cut in between loses the
        // message.
        send: (data: string) => void setTimeout(() => page.onmessage?.({ data })),
        sendBin: (data: Uint8Array) => void setTimeout(() => page.onmessage?.({ data })),
        buffered: () => 0,
        open: () => true,
      };
      // The name stays the same on each connection. The server files its answers under it, and so
      // knows a request that comes again after a break.
      connection = server.connect(sink, 'remote:d', { ...(key && { key }), perm: () => world.perm });
    };
    world.say = (text) => connection?.message(text);
    world.cut = (code = 1006) => {
      const { onclose } = page;
      page.onmessage = null;
      end();
      onclose?.({ code });
    };
    // The line sets `onopen` only after it has been given the socket, so opening must wait for a
    // timer.
    setTimeout(() => page.onopen?.());
    return page;
  }

  const client = createBotClient({
    authFrame: async () => ({ auth: 'token' }),
    ...(key && { key }),
    url: async () => (world.reachable === 'revoked' ? { revoked: true } : world.reachable ? 'ws://host/bot' : null),
    socket,
    base64,
    log() {},
  });
  return {
    client,
    world,
    ran,
    typed,
    clients,
    recorded,
    devices,
    finish: () => {
      for (const done of waits.splice(0)) done();
    },
    restart() {
      world.cut();
      server = startHost();
    },
  };
}

/** What became of a request: its answer or its error. */
function outcome(request: Promise<unknown>): { now?: unknown } {
  const result: { now?: unknown } = {};
  // Both ends are handled at once, so a rejection while time passes is not left unhandled. As long
  // as `now` is undefined, the request is still open.
  request.then(
    (answer) => Object.assign(result, { now: answer }),
    (error: Error) => Object.assign(result, { now: error.message }),
  );
  return result;
}

it('carries a request out once when the line breaks before its answer', async () => {
  const { client, world, ran, finish } = setUp();
  await pass(10);
  world.slow = true;
  const sent = outcome(client.rpc('chat.send', { text: 'hi' }));
  await pass(10);
  world.cut();
  // The answer is ready only after the cut and finds no receiver. The client gets it by sending
  // the same id again, one second later. `slow` stays on, so a second run would hang.
  finish();
  await pass(5000);
  expect(client.state().online).toBe(true);
  expect(sent.now).toEqual(new Uint8Array([7]));
  expect(ran.filter((method) => method === 'chat.send')).toHaveLength(1);
});

it('says "unsure" of what was under way when the host ended, and asks again only what may be asked twice', async () => {
  const { client, world, ran, restart, finish } = setUp();
  await pass(10);
  await Promise.all([client.rpc('host.hello', {}), client.rpc('host.subscribe', { chats: [] }), pass(10)]);
  const { reset } = client.state();
  world.slow = true;
  const sent = outcome(client.rpc('cards.answer', { cardId: 'c' }));
  const read = outcome(client.rpc('chats.tail', { chatId: 'c' }));
  await pass(10);
  // Three cases meet the new host: `cards.answer` was sent and may have happened, `chats.tail`
  // only reads and is sent again, and `chat.stop` is asked without a line and was never sent.
  world.reachable = false;
  restart();
  const later = outcome(client.rpc('chat.stop', { chatId: 'c' }));
  world.slow = false;
  world.reachable = true;
  await pass(5000);
  finish();
  expect([sent.now, read.now, later.now]).toEqual(['unsure: ', new Uint8Array([7]), new Uint8Array([7])]);
  expect(ran.filter((method) => method === 'cards.answer')).toHaveLength(1);
  // Both the new host and its answer to the subscription say so.
  expect(client.state().reset).toBe(reset + 1);
});

it('asks nothing again after a sleep in which the host may have dropped its answer', async () => {
  const { client, world, ran, finish } = setUp();
  await pass(10);
  world.slow = true;
  const sent = outcome(client.rpc('chat.send', { text: 'hi' }));
  await pass(10);
  // Moves the clock without firing timers, as a sleep does. Twenty minutes exceed the 15 for which
  // answers are kept. No beat runs here to clear the server's store, so "unsure" is the client's
  // own decision.
  vi.setSystemTime(Date.now() + 20 * 60_000);
  world.cut();
  finish();
  await pass(5000);
  expect([client.state().online, sent.now, ran]).toEqual([true, 'unsure: ', ['chat.send']]);
});

it('gives up what waits for a line that does not come back', async () => {
  const { client, world } = setUp();
  await pass(10);
  world.slow = true;
  const sent = outcome(client.rpc('chat.send', {}));
  await pass(10);
  world.reachable = false;
  world.cut();
  const unsent = outcome(client.rpc('chat.send', {}));
  // Patience is 30 seconds from the break, checked about once a second: nothing has failed after
  // 29 seconds, and both have after 32.
  await pass(29_000);
  expect([sent.now, unsent.now]).toEqual([undefined, undefined]);
  await pass(3000);
  expect([sent.now, unsent.now]).toEqual(['unsure: ', 'offline: unreachable']);
});

it('lets a device do only what its tier allows at that moment', async () => {
  const { client, world, ran, typed } = setUp();
  await pass(10);
  world.perm = 'operate';
  const refused = outcome(client.rpc('cards.answer', {}));
  // Input has no answer, so the refusal shows only in `typed` staying empty.
  client.input('b_one', [{ t: 'mouse', kind: 'move', x: 0, y: 0 }]);
  await pass(10);
  expect(refused.now).toMatch(/^invalid: 这台设备的权限不够/);
  expect([ran, typed]).toEqual([[], []]);
  const free = outcome(client.rpc('chat.send', {}));
  await pass(10);
  expect([ran, free.now]).toEqual([['chat.send'], new Uint8Array([7])]);
});

it('sends what is typed so that a recording opens and repeats nothing', async () => {
  const { client, world, typed, recorded } = setUp();
  await pass(10);
  const keys: InputEvent[] = [{ t: 'text', text: '密码一' }];
  client.input('b_one', keys);
  const filled = outcome(client.secret('b_one', 'card', '密码二'));
  const plain = outcome(client.rpc('cards.secret', { cardId: 'card', value: '密码二' }));
  await pass(10);
  // The bare "invalid: " comes from the client itself. The server's refusal would read "invalid:
  // not sealed".
  expect([typed, filled.now, plain.now]).toEqual([[['b_one', keys]], '密码二', 'invalid: ']);
  expect(recorded.join()).not.toMatch(/密码|line-key/);
  // Somebody on the line sends the recorded message once more, on this connection and on the next.
  const typing = recorded.find((text) => text.includes('"x"'))!;
  world.say(typing);
  // The first replay fails because the server already expects the next number, the second because
  // a new connection has another session. Neither raises the count, so real typing still opens
  // afterwards.
  world.cut();
  await pass(5000);
  world.say(typing);
  expect(typed).toHaveLength(1);
  client.input('b_one', keys);
  expect(typed).toHaveLength(2);
});

it('stops for good when the host has removed the device', async () => {
  const { client, world } = setUp();
  await pass(10);
  world.reachable = 'revoked';
  // An ordinary close: the removal is learned from `url` on the next try, without counting
  // refusals.
  world.cut();
  await pass(60_000);
  expect(client.state()).toMatchObject({ revoked: true, online: false });
  await expect(client.rpc('host.snapshot')).rejects.toThrow('revoked: ');
});

it('believes a refusal only when it comes again, for the host refuses everybody behind an address that guesses', async () => {
  const { client, world } = setUp();
  await pass(10);
  world.cut(WS_REVOKED);
  await pass(5000);
  expect(client.state()).toMatchObject({ revoked: false, online: true });
  world.refuses = true;
  // An accepted connection has set the count back to zero. This is refusal one; the retries after
  // 1 and 2 more seconds bring the third, which ends the line.
  world.cut(WS_REVOKED);
  await pass(60_000);
  expect(client.state()).toMatchObject({ revoked: true, online: false });
});

it('gives each event to the page, and asks only for those it missed', async () => {
  const { client, clients, world, recorded } = setUp();
  const seen: number[] = [];
  client.on(({ seq }) => void seen.push(seq));
  await pass(10);
  await Promise.all([client.rpc('host.subscribe', { since: 1, chats: ['c'] }), pass(10)]);
  [...clients.values()][0]!.send(event(4));
  await pass(10);
  world.cut();
  await pass(5000);
  expect(seen).toEqual([4]);
  // The larger of the page's own `since` and the last event heard is asked for: max(1, 4) = 4.
  expect(JSON.parse(recorded.findLast((text) => text.includes('host.subscribe'))!).p).toEqual({
    since: 4,
    chats: ['c'],
  });
});
