/*
 * Drives the endpoint over real loopback HTTP, with raw requests where single headers and bytes
 * matter and with the SDK's client where whole calls do. `endpoint` builds a server on fake
 * dependencies and hands out the arrays that those fill, so a test can compare what ran, which
 * cards came up and how the call log judged each call. A test makes its own server, and stopping
 * it is left to `onTestFinished`. Time comes from an injected clock where expiry is tested, and
 * cards stay open until a test answers them.
 */
import { AsyncLocalStorage } from 'node:async_hooks';
import { once } from 'node:events';
import { type IncomingMessage, request } from 'node:http';
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js';
import { expect, it, onTestFinished, vi } from 'vitest';
import { qualifiedTool } from '../mcp-name/index.ts';
import type { McpIssued } from '../turns/index.ts';
import type { McpDeps, McpGateAnswer, McpGateCard } from './ports.ts';
import { createMcpServer } from './server.ts';
import type { TokenGrant } from './tokens.ts';

const PING = '{"id":1,"method":"ping"}';
const MIB = 1024 * 1024;
const said = (text: string) => [{ type: 'text' as const, text }];
const tool = (name: string, writes?: boolean) => ({ name, description: name, inputSchema: { type: 'object' }, writes });
const TOOLS = [
  tool('app_state', false),
  tool('app_add_cards', true),
  tool('app_delete_nodes', true),
  tool('app_relation_view', false),
];

/**
 * `changes` replaces the path or method but is merged into the headers, so the issued token is
 * sent unless a test overrides `Authorization`. With `agent: false` each request has a connection
 * of its own.
 */
function post({ url, headers }: McpIssued, changes: { path?: string; method?: string; headers?: object } = {}) {
  const sent = request(url, { method: 'POST', agent: false, ...changes, headers: { ...headers, ...changes.headers } });
  const reply = (once(sent, 'response') as Promise<IncomingMessage[]>).then(
    async ([response]) => `${response!.statusCode} ${(await response!.toArray()).join('')}`,
  );
  // `once` drops its own error listener when the response arrives. A socket that breaks later, as
  // when the server refuses a body still being sent, would otherwise raise an unhandled error.
  return { sent: sent.on('error', () => {}), reply };
}

function ask(issued: McpIssued, body: string, changes?: Parameters<typeof post>[1]) {
  const { sent, reply } = post(issued, changes);
  sent.end(body);
  return reply;
}

/** A card takes the next of `answers`, or waits; it stays answerable even after it was withdrawn. */
function endpoint(changes: Partial<McpDeps> = {}) {
  const ran: string[] = [];
  const answers: McpGateAnswer[] = [];
  const cards: (McpGateCard & { signal: AbortSignal; answer(given: McpGateAnswer): void })[] = [];
  const server = createMcpServer({
    tools: () => TOOLS,
    async call({ sid, name, args, approve }) {
      if (args.fail) throw new Error(String(args.fail));
      // Only names with "delete" pass `ask` as true, so they raise a card even where the shell
      // does the asking. The long detail shows that the text reaches the card uncut.
      if (/add|delete/.test(name)) await approve({ title: 'Change', detail: 'x'.repeat(5000) }, /delete/.test(name));
      // Reached after approval only, so `ran` lists the calls that really took effect.
      ran.push(`${sid} ${name}`);
      return said('done');
    },
    gate: (_, card, signal) =>
      new Promise((answer) => {
        // The card is recorded before it is answered. With `answers` empty the promise stays
        // pending, even after an abort, until a test calls `answer`.
        cards.push({ ...card, signal, answer });
        if (answers[0]) answer(answers.shift()!);
      }),
    ...changes,
  });
  onTestFinished(server.stop);

  // Every connection gets a token of its own, for chat `a` unless the grant says otherwise.
  async function connect(grant: Partial<TokenGrant> = {}) {
    const issued = await server.issue({ sid: 'a', cwd: '/p', ...grant });
    const client = new Client({ name: 'test', version: '1' });
    const options = { requestInit: { headers: issued.headers } };
    await client.connect(new StreamableHTTPClientTransport(new URL(issued.url), options));
    onTestFinished(() => client.close());
    const call = (name: string, args = {}, signal?: AbortSignal) =>
      client.callTool({ name, arguments: args }, undefined, { signal });
    return { issued, client, call, names: async () => (await client.listTools()).tools.map(({ name }) => name) };
  }
  return { server, connect, ran, answers, cards, outcomes: () => server.calls.all().map(({ err }) => err ?? 'ok') };
}

it('lets in only a live token, from no web page and under no other name', async () => {
  let now = 0;
  const { server, connect } = endpoint({ now: () => now, allowedOrigins: ['https://ok.example'] });
  const { issued, client } = await connect();
  const { port, address } = server.address()!;
  expect(address).toBe('127.0.0.1');
  const cases = (header: string, values: string[], reply: string) =>
    values.map((value) => [{ headers: { [header]: value } }, reply] as const);
  const { token } = issued;
  // Each row changes one thing in a request that would otherwise succeed. Even the endpoint's own
  // address is refused as an origin, and a token with one more character still has a valid shape
  // but matches no entry.
  for (const [changes, reply] of [
    ...cases('Host', [`localhost:${port}`, `127.0.0.1.evil.example:${port}`, '127.0.0.1', `[::1]:${port}`], 'bad host'),
    ...cases('Origin', ['null', '', `http://127.0.0.1:${port}`, 'https://ok.example.org'], 'forbidden origin'),
    ...cases('Sec-Fetch-Site', ['cross-site', 'same-origin'], 'forbidden site'),
    ...cases(
      'Authorization',
      ['', token, `bearer ${token}`, `Bearer ${token}x`, `Bearer ${token} x`],
      '403 {"error":"bad token"}',
    ),
    ...cases('Origin', ['https://ok.example'], '200'),
    ...cases('Sec-Fetch-Site', ['none'], '200'),
    [{ path: '/' }, '404'],
    [{ path: '/mcp?x' }, '200'],
    [{ method: 'PUT' }, '405'],
  ] as const)
    expect(await ask(issued, PING, changes), JSON.stringify(changes)).toContain(reply);

  const [revoked, slow] = [await connect(), await connect()];
  revoked.issued.revoke();
  await expect(revoked.client.ping()).rejects.toMatchObject({ code: 403 });
  // The `continue` event proves that the server has taken the headers. The token is revoked before
  // the body follows, so the refusal shows that it is checked again once the body is in.
  const { sent, reply } = post(slow.issued, { headers: { Expect: '100-continue' } });
  await once(sent, 'continue');
  slow.issued.revoke();
  sent.end(PING);
  expect(await reply).toContain('bad token');

  await client.ping();
  // Exactly the maximum age: an entry lives only while its expiry is greater than `now`, so at
  // equality it is dead. The failed lookup also deletes it, and with the two revoked ones gone the
  // size is 0.
  now = 6 * 3_600_000;
  await expect(client.ping()).rejects.toMatchObject({ code: 403 });
  expect(server.tokens.size()).toBe(0);
});

it('bounds bodies and batches, and answers what is no request', async () => {
  let broken = false;
  const { connect, ran } = endpoint({ tools: () => (broken ? expect.unreachable() : TOOLS) });
  const { issued } = await connect();
  const initialize = (protocolVersion: string) =>
    JSON.stringify({ id: 1, method: 'initialize', params: { protocolVersion } });
  // A body of exactly 1 MiB passes and a batch of 21 does not. In the mixed batch the ping gets
  // its result, the message without an id gets nothing, and `null` gets an error with a null id.
  for (const [body, reply] of [
    [PING.padEnd(MIB), /^200/],
    ['{nope', /^400.*-32700/],
    ['[]', /^400.*Invalid batch/],
    [`[${Array(21).fill(PING)}]`, /^400.*Invalid batch/],
    [`[${PING},{"method":"x"},null]`, /^200 \[{[^{]*"result":{}},{[^{]*"id":null,"error":{"code":-32600[^{]*\]$/],
    ['{"method":"tools/call","params":{"name":"app_state"}}', /^202 $/],
    ['{"id":0,"method":"server/discover"}', /^200.*"id":0.*-32601/],
    [initialize('2024-11-05'), /2024-11-05/],
    [initialize('1999-01-01'), /2025-06-18/],
  ] as const)
    expect(await ask(issued, body), body.slice(0, 60)).toMatch(reply);
  // The `tools/call` above had no id, which makes it a notification: it is acknowledged with 202
  // and must not run the tool.
  expect(ran).toEqual([]);

  // The first request only declares a huge length and sends no body; the second declares none and
  // goes one byte over. Neither is ever ended, so both must be refused without waiting for the
  // end.
  const declared = post(issued, { headers: { 'Content-Length': 2 ** 40 } });
  declared.sent.flushHeaders();
  const endless = post(issued);
  endless.sent.write(' '.repeat(MIB + 1));
  expect([await declared.reply, await endless.reply]).toEqual(Array(2).fill('413 {"error":"too large"}'));
  broken = true;
  expect(await ask(issued, '{"id":1,"method":"tools/list"}')).toMatch(/^500.*Internal error/);
});

it('gives each token only its own chat, tools and writes', async () => {
  const { connect, ran, cards, outcomes } = endpoint();
  const projectTools = ['tessik_stage', 'tessik_render'].map((name) => ({
    ...tool(name),
    execute: async () => said(''),
  }));
  // With a limit of 0 only tools that may read are listed, which leaves out `tessik_render`.
  // `tessik_stage` stays, because its class depends on the arguments: `status` passes as a read,
  // while `advance` counts as a write and meets the limit.
  const planning = await connect({ writeLimit: 0, projectTools });
  const listed = await connect({ sid: 'b', tools: ['app_state'] });
  const limited = await connect({ sid: 'c', writeLimit: 1, asked: 'shell' });
  expect([await planning.names(), await listed.names()]).toEqual([['app_state', 'tessik_stage'], ['app_state']]);

  await planning.call('app_add_cards');
  await planning.call('tessik_stage', { action: 'status' });
  await planning.call('tessik_stage', { action: 'advance' });
  await listed.call('app_add_cards');
  await limited.call('tessik_stage', { action: 'status' });
  expect(outcomes()).toEqual(['unknown_tool', 'ok', 'limit', 'unknown_tool', 'unknown_tool']);
  // Two writes at once against a budget of one: exactly one may run, so `ran` holds a single `c
  // app_add_cards`.
  await Promise.all([limited.call('app_add_cards'), limited.call('app_add_cards')]);
  await limited.call('app_state');
  // A `sid` among the arguments changes nothing; the call runs for chat `b`, as its token says.
  await listed.call('app_state', { sid: 'a' });
  expect([ran, cards]).toEqual([['c app_add_cards', 'c app_state', 'b app_state'], []]);
});

// `app_relation_view` declares that it doesn't ask, yet with `on` it counts as a write. So the
// endpoint raises the card itself, titled with the bare name for want of a label, and only when
// the server is the one that asks.
it.each([
  ['server', 'app_state', undefined],
  ['server', 'app_add_cards', { title: 'Change', detail: 'x'.repeat(5000) }],
  ['server', 'app_relation_view', { title: 'app_relation_view', detail: '{\n  "on": true\n}' }],
  ['shell', 'app_add_cards', undefined],
  ['shell', 'app_relation_view', undefined],
  ['shell', 'app_delete_nodes', { hard: true }],
] as const)('when the %s asks, shows for %s the card that is due', async (asked, name, card) => {
  const { connect, ran, cards, answers, outcomes } = endpoint();
  const { call } = await connect({ asked });
  // The first call is refused and the second allowed. In rows without a card both answers stay
  // unused and both calls run.
  answers.push('deny', 'allow');
  expect(await call(name, { on: true })).toEqual(
    card ? { isError: true, content: said('用户没有批准这个操作') } : { content: said('done') },
  );
  await call(name, { on: true });
  expect(cards).toMatchObject(card ? Array(2).fill({ tool: qualifiedTool(name), ...card }) : []);
  expect([ran.length, outcomes()]).toEqual(card ? [1, ['declined', 'ok']] : [2, ['ok', 'ok']]);
});

it.each(['revoked', 'reset', 'given up', 'closed'] as const)(
  'writes nothing for a call that was %s at its card',
  async (how) => {
    const { server, connect, ran, cards, outcomes } = endpoint();
    // For `reset` the second chat must differ, since all calls of chat `a` end. In the other cases
    // it is the same chat, which shows that ending one connection's call leaves its neighbour
    // alone.
    const [mine, other] = [await connect(), await connect({ sid: how === 'reset' ? 'b' : 'a' })];
    const giveUp = new AbortController();
    // Both calls have the same id.
    mine.call('app_add_cards', {}, giveUp.signal).catch(() => {});
    // Waiting here fixes the order, so that `cards[0]` belongs to the call that is about to end.
    await vi.waitUntil(() => cards[0], 20_000);
    const untouched = other.call('app_delete_nodes');
    await vi.waitUntil(() => cards[1], 20_000);

    if (how === 'revoked') mine.issued.revoke();
    else if (how === 'reset') server.revokeSid('a');
    else if (how === 'given up') giveUp.abort();
    else await mine.client.close();
    await vi.waitUntil(() => cards[0]!.signal.aborted, 20_000);
    // The withdrawn card is answered with `allow` as well. That late consent must not count, so
    // the outcome is still `declined`.
    for (const card of cards) card.answer('allow');
    await untouched;
    expect([ran, outcomes()]).toEqual([[expect.stringContaining('app_delete_nodes')], ['declined', 'ok']]);
  },
);

it('logs nothing that a client or a tool wrote, and lets a result pass a broken privacy check', async () => {
  const log = vi.fn();
  // `expect.unreachable` throws, so here the privacy check fails on every result.
  const { server, connect, outcomes } = endpoint({ log, outbound: () => expect.unreachable() });
  const { call } = await connect();
  expect(await call('app_state', { fail: 'my secret' })).toEqual({ isError: true, content: said('my secret') });
  await call('my secret');
  await call('app_state');
  expect(outcomes()).toEqual(['failed', 'unknown_tool', 'ok']);
  expect(JSON.stringify([server.calls.all(), log.mock.calls])).not.toContain('secret');
  // The newest call comes first, and a name that is no tool is recorded as `unknown`.
  expect(server.calls.recent(2)).toEqual(['app_state', 'unknown'].map((tool) => ({ tool, at: expect.any(Number) })));
});

it('never widens a grant by narrowing it', () => {
  const { tokens } = endpoint().server;
  const { id } = tokens.issue({ sid: 'a', cwd: '/p', tools: ['app_state', 'app_add_cards'], writeLimit: 5 });
  // Each wish reaches beyond the old grant: `app_undo` is dropped, 99 writes become 5, and `asked`
  // stays `server`.
  const narrow = tokens.narrow(id, { tools: ['app_add_cards', 'app_undo'], writeLimit: 99, asked: 'shell' })!;
  const grant = { sid: 'a', cwd: '/p', tools: new Set(['app_add_cards']), writeLimit: 5, asked: 'server' };
  expect(tokens.lookup(`Bearer ${narrow.token}`)?.grant).toEqual(grant);
});

it('answers a call as part of the turn that it belongs to, not of the one that came first', async () => {
  const turn = new AsyncLocalStorage<string>();
  const { server } = endpoint({ call: async () => said(String(turn.getStore())) });
  // Started on its own first, so that the server is created in another turn than the token.
  // Without the binding made at issue, the store could read `first`.
  await turn.run('first', server.start);
  const issued = await turn.run('second', () => server.issue({ sid: 'a', cwd: '/p' }));
  const call = { id: 1, method: 'tools/call', params: { name: 'app_state' } };
  expect(await ask(issued, JSON.stringify(call))).toContain('"text":"second"');
});
