/*
 * Checks the way between Pi and a model's vendor, then a turn's dialogs and the installing of Pi's
 * pack. Most tests start a small HTTP server as the vendor, put a proxy route before it and post
 * to the route as Pi would, so an assertion sees both what reached the vendor and what came back.
 * Some replies are then given to Pi's own isRetryableAssistantError, because the wording of an
 * error decides whether Pi asks again. The proxy outlives a single call, so tests that open a
 * route register proxyClose for their end.
 */
import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { json } from 'node:stream/consumers';
import { type AssistantMessage, isRetryableAssistantError } from '@earendil-works/pi-ai';
import { expect, it, onTestFinished } from 'vitest';
import { createSandbox } from '../../../tests/harness/index.ts';
import { withAnswerRoom } from './answer-room.ts';
import { proxyClose, proxyFailure, proxyRoute } from './proxy.ts';
import { installRuntime, type PiPack } from './runtime.ts';
import { createTurn, type ProHooks } from './turn.ts';

/**
 * Port 0 lets the system pick a free port, which can be read only once the server listens. At the
 * end the open connections are closed too, since kept-alive ones would hold up the close.
 */
async function serve(listener: RequestListener): Promise<string> {
  const server = createServer(listener).listen(0, '127.0.0.1');
  await once(server, 'listening');
  onTestFinished(() => server.close().closeAllConnections());
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

it('lets no answer of the vendor bring the real key back', async () => {
  const real = 'real/key+1';
  const seen: string[] = [];
  const upstream = await serve(({ url, headers }, response) => {
    // Notes what arrives behind the proxy, where the real key must already be in place; the 404
    // below sends the same text back, so the key has to be taken out again on the return.
    seen.push(`${url} ${headers.authorization}`);
    if (url!.includes('away')) response.writeHead(307, { location: `/elsewhere${url}` }).end();
    else response.writeHead(404).end(seen.at(-1));
  });
  onTestFinished(proxyClose);
  const { baseUrl, key } = await proxyRoute('one', { upstream: `${upstream}/v1`, auth: async () => ({ key: real }) });
  // With redirects followed, fetch would go on to the location itself and its header could not be
  // read.
  const post = (url: string) =>
    fetch(url, { method: 'POST', headers: { authorization: `Bearer ${key}` }, redirect: 'manual' });

  // The key in the path goes out as it is, while those in the query and the header are exchanged;
  // the echo must show the conversation's key in all three places.
  expect(await (await post(`${baseUrl}/${key}?key=${key}`)).text()).toBe(`/v1/${key}?key=${key} Bearer ${key}`);
  expect((await post(`${baseUrl}/away?key=${key}`)).headers.get('location')).toBe(`/elsewhere/v1/away?key=${key}`);
  // A base address with another last segment is refused by the proxy itself: nothing of this
  // request turns up in `seen` below.
  expect((await post(baseUrl.replace(/[^/]+$/, 'other.example'))).status).toBe(404);
  // A subagent on another provider's model has only its conversation's key.
  const other = await proxyRoute('two', { upstream, auth: async () => ({ key: 'second-key' }) });
  expect(await (await post(`${other.baseUrl}/chat`)).text()).toBe(`/chat Bearer ${other.key}`);
  // Taking out what follows the first two entries leaves those for the last assertion of the test.
  expect(seen.splice(2)).toEqual(['/chat Bearer second-key']);
  // Each local engine has its own.
  const prepare = async () => ({ upstream, key: 'engine-key', release() {} });
  // The key that `prepare` gives wins over the one from `auth`.
  const local = await proxyRoute('local', { upstream, auth: async () => ({ key: 'local' }), prepare });
  expect(await (await post(`${local.baseUrl}/chat`)).text()).toBe(`/chat Bearer ${local.key}`);
  expect(seen.splice(2)).toEqual(['/chat Bearer engine-key']);
  // No secret, but a letter for a server that wants none.
  const open = await proxyRoute('three', { upstream, auth: async () => ({ key: 'x' }) });
  // Were a one-letter key exchanged in answers as well, the "x" within "exceeds" would be torn
  // apart.
  expect(await (await post(`${open.baseUrl}/exceeds`)).text()).toBe('/exceeds Bearer x');
  expect(seen.splice(2)).toHaveLength(1);
  // The real key is percent-encoded in the query and plain in the header, so both spellings have
  // to be found in an answer.
  expect(seen).toEqual([`/v1/${key}?key=real%2Fkey%2B1 Bearer ${real}`, `/v1/away?key=real%2Fkey%2B1 Bearer ${real}`]);
});

it('gives Pi more room for a call that was cut and for deep thoughts, but for nothing else', () => {
  const model = { maxTokens: 200_000, contextWindow: 1_000_000 };
  // `rest` is spread last, so a case can replace the 32,000 by a limit of its own, as the one with
  // 900 does.
  const room = (field: string, rest: object, path = '/chat') => {
    const body = Buffer.from(JSON.stringify({ model: 'a', [field]: 32_000, ...rest }));
    return JSON.parse(String(withAnswerRoom(body, path, (id) => (id === 'a' ? model : undefined))))[field];
  };
  const cut = { role: 'tool', content: 'Not executed: the response hit the output token limit, so …' };
  // Here the cut call is no longer the last message, so it earns no room. The words "max" and
  // "high" stand in the contents, where they must not pass for a reasoning effort.
  const later = [cut, { role: 'assistant', content: 'max' }, { role: 'user', content: 'high' }];
  // A cut call as the last message turns 32,000 into 128,000, four times as much; high effort
  // alone gives 48,000, low effort nothing. A limit of 900 stays even after a cut. Four million
  // characters of content before the cut do not lessen the room.
  expect([
    room('max_tokens', { messages: [cut] }),
    room('max_output_tokens', { input: [cut] }),
    room('max_tokens', { reasoning_effort: 'high', messages: later }),
    room('max_tokens', { reasoning_effort: 'low', messages: later }),
    room('max_tokens', { max_tokens: 900, messages: [cut] }),
    room('max_tokens', { messages: [{ role: 'user', content: 'iVBOR'.repeat(800_000) }, cut] }),
  ]).toEqual([128_000, 128_000, 48_000, 32_000, 900, 128_000]);
});

it('ends a turn of Pi in which each call is cut', async () => {
  const upstream = await serve((_, response) => response.end('asked'));
  onTestFinished(proxyClose);
  const { baseUrl } = await proxyRoute('one', { upstream, auth: async () => ({ key: 'k' }) });
  const ask = async (messages: object[]) => {
    const reply = await fetch(`${baseUrl}/chat`, { method: 'POST', body: JSON.stringify({ messages }) });
    return reply.ok ? reply.text() : `${reply.status}: ${await reply.text()}`;
  };
  const call = { role: 'assistant', tool_calls: [] };
  const cut = { role: 'tool', content: 'Not executed: the response hit the output token limit, so …' };
  // Three rounds of calls, the first with two results, and each result cut.
  const thrice = [call, cut, cut, call, cut, call, cut];
  const refusal = await ask(thrice);
  expect(proxyFailure(refusal)).toContain('长度上限');
  // A refusal that Pi took for a passing error would be asked again, with the same outcome.
  expect(isRetryableAssistantError({ stopReason: 'error', errorMessage: refusal } as AssistantMessage)).toBe(false);
  // Without its first round the list holds two, which still pass. A user's message after the third
  // round also lets the request through.
  expect([await ask(thrice.slice(3)), await ask([...thrice, { role: 'user', content: 'Go on' }])]).toEqual([
    ...['asked', 'asked'],
  ]);
});

it('sends what Pi asks in a form that the vendor takes', async () => {
  const upstream = await serve(async (request, response) => {
    const { messages, reasoning, max_tokens } = (await json(request)) as {
      messages?: { role: string }[];
      reasoning?: object;
      max_tokens?: number;
    };
    // Refuses more than 5000 and names the amount in either case, so the text of the final answer
    // tells which limit was accepted.
    if (max_tokens)
      response.writeHead(max_tokens > 5000 ? 402 : 200).end(`You can only afford 5000, not ${max_tokens}`);
    else if (reasoning && 'summary' in reasoning)
      response.writeHead(400).end('Your organization must be verified to generate reasoning summaries.');
    else response.end(messages?.map(({ role }) => role).join(' ') ?? JSON.stringify(reasoning));
  });
  onTestFinished(proxyClose);
  const { baseUrl } = await proxyRoute('one', { upstream, auth: async () => ({ key: 'made-up-key' }) });
  const post = async (body: object) =>
    (await fetch(`${baseUrl}/chat`, { method: 'POST', body: JSON.stringify(body) })).text();
  const messages = ['user', 'assistant', 'tool', 'user'].map((role) => ({ role, content: role }));
  // This vendor refuses nothing here, so the assistant message between tool and user is put in
  // before the first sending.
  expect(await post({ model: 'mistral-large-latest', messages })).toBe('user assistant tool assistant user');
  expect(await post({ model: 'gpt-5', reasoning: { effort: 'low', summary: 'auto' } })).toBe('{"effort":"low"}');
  // The 32,000 are refused with a 402, and the request comes again with 4750, which is 95 percent
  // of the 5000 named in the refusal.
  expect(await post({ model: 'gpt-5', max_tokens: 32_000 })).toContain('not 4750');
});

it('tells what kept a request from its vendor', async () => {
  onTestFinished(proxyClose);
  // The quotation marks in the message show that it survives being packed into the reply and read
  // out again.
  const auth = () => Promise.reject(new Error('登录 "过期"'));
  const { baseUrl } = await proxyRoute('one', { upstream: 'http://vendor.example', auth });
  const reply = await fetch(`${baseUrl}/chat`, { method: 'POST' });
  expect([reply.status, proxyFailure(`502: ${await reply.text()}`)]).toEqual([502, '登录 "过期"']);
  // A vendor's own 502 is not the proxy's failure. The undefined lets the caller in progress.ts
  // fall back to the original message.
  expect(proxyFailure('502: {"type":"api_error","message":"busy"}')).toBeUndefined();
});

it('keeps Pi from asking again where no wait helps', async () => {
  onTestFinished(proxyClose);
  // The path ends the name of the limit, so the two replies differ in nothing but that name; both
  // have status 429.
  const upstream = await serve(({ url }, response) =>
    response.writeHead(429).end(JSON.stringify({ error: { message: `Rate limit exceeded: free-models-${url}` } })),
  );
  const { baseUrl } = await proxyRoute('one', { upstream, auth: async () => ({ key: 'k' }) });
  const isRetried = async (path: string) => {
    const errorMessage = `429: ${await (await fetch(baseUrl + path, { method: 'POST' })).text()}`;
    return isRetryableAssistantError({ stopReason: 'error', errorMessage } as AssistantMessage);
  };
  expect([await isRetried('/per-day'), await isRetried('/per-min')]).toEqual([false, true]);
});

it('takes back the card of a question for which the extension waits no longer', async () => {
  // Settles only through its signal, as a user who never answers. The turn's own signal is never
  // aborted here, so the request's timeout of 20 has to do it, or the test would hang.
  const approve = (_: unknown, signal: AbortSignal) => once(signal, 'abort').then(() => false);
  const turn = createTurn({ approve } as unknown as ProHooks, [], new AbortController().signal);
  const answer = new Promise((write) =>
    turn.hear({ type: 'extension_ui_request', id: '1', method: 'confirm', timeout: 20 }, { write } as never),
  );
  expect(await answer).toMatchObject({ id: '1', confirmed: false });
});

it('installs a pack that runs by itself, and nothing of one that was altered', { timeout: 120_000 }, async () => {
  const sandbox = createSandbox();
  const [site, table, base] = [sandbox.path('site'), sandbox.path('table.json'), sandbox.path('packs')];
  execFileSync(process.execPath, [join(import.meta.dirname, '../../../scripts/pi-pack.mjs'), site, table]);
  const pack: PiPack = JSON.parse(readFileSync(table, 'utf8'))['linux-x64'];
  const bytes = readFileSync(join(site, pack.file));
  // One more byte at the end is enough to change the checksum.
  const url = await serve(({ url }, response) =>
    response.end(url === '/altered' ? Buffer.concat([bytes, Buffer.of(0)]) : bytes),
  );
  // Stands for an earlier pack: it must outlast the failed installation and go only after one that
  // succeeds.
  sandbox.write({ 'packs/older/package.json': '{}' });

  await expect(installRuntime(`${url}/altered`, pack, base, () => {})).rejects.toThrow('checksum mismatch');
  expect(readdirSync(base)).toEqual(['older']);
  const folder = await installRuntime(url, pack, base, () => {});
  expect(existsSync(join(base, 'older'))).toBe(false);

  sandbox.write({ 'tools.json': '[]' });
  const agent = join(folder, 'node_modules/@earendil-works/pi-coding-agent');
  const extensions = [join(folder, 'bridge.ts'), join(agent, 'examples/extensions/todo.ts')];
  // The given environment replaces the inherited one, without even a PATH, so Pi has to find what
  // it needs in the pack. The input ends after one request, and the call returns once Pi has
  // exited.
  const answer = execFileSync(
    process.execPath,
    [join(agent, 'dist/bundle/cli.js'), '--mode', 'rpc', '--no-session', ...extensions.flatMap((file) => ['-e', file])],
    {
      input: '{"type":"get_commands"}\n',
      cwd: sandbox.home,
      env: { HOME: sandbox.home, PI_OFFLINE: '1', LUMIVANE_TOOLS: sandbox.path('tools.json') },
    },
  );
  expect(String(answer)).toContain('"name":"todos"');
});
