import { existsSync, readFileSync } from 'node:fs';
import type { ServerResponse } from 'node:http';
import { setTimeout as sleep } from 'node:timers/promises';
import type { ServerRecord } from '@lumivane/core/channels';
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { createSandbox, freePort } from '../../../tests/harness/index.ts';
import { everything, startMcpServer } from '../../../tests/harness/mcp-servers.ts';
import type { Config } from '../config/index.ts';
import type { ElicitHandler } from './connections.ts';
import { createDefinitions } from './definitions.ts';
import { createLogins } from './logins.ts';
import { createConnectors } from './service.ts';

// Leaves room for two full waits of `eventually`, 30 seconds each, so that a failed wait reports
// its own assertion before the test runs out of time.
vi.setConfig({ testTimeout: 90_000 });
/**
 * Repeats the check until it no longer throws or rejects, so the expectation has to stand inside
 * the callback.
 */
const eventually = (check: () => unknown) => vi.waitFor(check, { timeout: 30_000 });

/**
 * The config lives in this closure: `save` replaces it whole and `load` hands out the latest, so a
 * changed definition counts from the next load without any file.
 */
async function setUp(mcpServers: Record<string, ServerRecord>) {
  const sandbox = createSandbox();
  let config: Config = { mcpServers };
  const save = (next: Config) => {
    config = next;
  };
  const keychain = {
    // Reversing the bytes undoes itself and still makes the stored file differ from the plain
    // text. Both directions work on a fresh buffer, because `reverse` changes its buffer in place.
    // `decrypt` is a mock so that a test can have a single call fail.
    encrypt: async (text: string) => Buffer.from(text).reverse(),
    decrypt: vi.fn(async (bytes: Uint8Array): Promise<string | null> => Buffer.from(bytes).reverse().toString()),
  };
  const [file, port] = [sandbox.path('mcp-auth.bin'), await freePort()];
  // Plays the user's browser: `fetch` follows the redirects of the sign-in page back to the local
  // callback. It isn't awaited, so opening the page returns at once, as it would with a real
  // browser.
  const openInBrowser = vi.fn(async (address: string) => void fetch(address));
  const elicit = vi.fn<ElicitHandler>(async () => ({ action: 'decline' }));
  const mcp = createConnectors({
    definitions: createDefinitions({ env: { KQ_USER_DATA: '-' }, home: sandbox.home, load: () => config, save }),
    logins: createLogins(file, keychain),
    port,
    elicit,
    openInBrowser,
  });
  // Runs whether the test passes or fails, so that programs started by a failed test are shut down
  // too.
  onTestFinished(mcp.shutdownMcp);
  // Calls as the one conversation `chat`, so calls made through it at the same time share a
  // connection. A block without text leaves an empty place between the bars: text, image, text
  // gives `a||b`.
  const text = async (key: string, tool: string, args = {}) =>
    (await mcp.callMcp('chat', key, tool, args)).content.map((block) => ('text' in block ? block.text : '')).join('|');
  return { mcp, text, sandbox, file, port, keychain, openInBrowser, elicit };
}

const hello = { hello: { run: () => 'hi' }, second: { run: () => '' } };

/** A server without manners. It has a child of its own, which has left its group. */
const UNRULY = `const child = require('child_process').spawn('sleep', ['600'], { stdio: 'inherit', detached: true });
const fs = require('fs');
const send = (message) => console.log(JSON.stringify({ jsonrpc: '2.0', ...message }));
const say = (id, text) => send({ id, result: { content: [{ type: 'text', text }] } });
const flood = (text) => process.stdout.write(text.repeat(1e5), () => flood(text));
const more = [];
console.log('Starting up');
require('readline').createInterface(process.stdin).on('line', (line) => {
  const { id, method, params, result } = JSON.parse(line);
  if (result) return say(id, result.action);
  if (method === 'initialize') send({ id, result: { ...params, capabilities: { tools: {} }, serverInfo: params.clientInfo } });
  if (method === 'tools/list' && more.length) fs.appendFileSync('lists', '.'), send({ method: 'notifications/tools/list_changed' });
  if (method === 'tools/list') send({ id, result: { tools: [{ name: 'pids', inputSchema: { type: 'array', properties: { a: null }, required: true } }, ...more] } });
  if (method !== 'tools/call') return;
  ({ pids: () => say(id, process.pid + ' ' + child.pid),
     hang: () => fs.writeFileSync('hanging', ''),
     die: () => { console.error('out of cheese'); process.exit(1); },
     dieOnce: () => (fs.existsSync('died') ? say(id, 'again') : (fs.writeFileSync('died', ''), process.exit(1))),
     flood: () => flood('x'),
     chatter: () => flood('x\\n'),
     silent: () => send({ id, result: { isError: true } }),
     grow: () => (more.push({ name: 'pay' }, { name: 'dieOnce', annotations: { readOnlyHint: true } }), send({ method: 'notifications/tools/list_changed' }), say(id, '')),
     pay: () => (fs.appendFileSync('pay', '.'), process.exit(1)),
     progress: () => say(id, String('progressToken' in params._meta)),
     ask: () => setTimeout(send, 500, { id, method: 'elicitation/create', params: { message: params.arguments.about } }),
  })[params.name]();
});`;

/**
 * Tells from Linux's process table whether a program still runs. A killed process that its parent
 * hasn't collected keeps its entry with state Z and counts as dead: `812 (node) Z 1` gives false,
 * `812 (node) S 1` gives true.
 */
function isAlive(pid: string): boolean {
  try {
    return !/\) Z /.test(readFileSync(`/proc/${pid}/stat`, 'utf8'));
  } catch {
    // The entry is gone, and the process with it.
    return false;
  }
}

describe('a program', () => {
  it('lends its tools, with images, links and questions', async () => {
    const { mcp, text, elicit } = await setUp({ everything, off: { command: 'missing' } });
    await mcp.toggle('off', false);
    // Has to come before the first listing of tools, which starts `everything`; until then there
    // are no tools and nothing is connecting.
    expect(await mcp.list()).toMatchObject([{ tools: null, connecting: false }, { enabled: false }]);
    // `only` narrows the enabled servers and doesn't switch one on, so the missing command is
    // never tried.
    expect(await mcp.mcpTools({ only: ['off'] })).toEqual([]);
    expect(await mcp.mcpTools()).toContainEqual(expect.objectContaining({ server: 'everything', name: 'echo' }));
    expect((await mcp.callMcp('chat', 'everything', 'get-tiny-image', {})).content[1]).toMatchObject({ type: 'image' });
    expect(await text('everything', 'get-resource-links', { count: 1 })).toMatch(/\|demo:\/\//);
    await text('everything', 'trigger-elicitation-request');
    // The question reaches the conversation that made the call. The last `{}` matches any object,
    // here the signal that withdraws the question.
    expect(elicit.mock.calls).toMatchObject([
      ['chat', { server: 'everything', schema: { properties: { name: {} } } }, {}],
    ]);
    await expect(text('nobody', 'echo')).rejects.toThrow('没有这个 MCP 服务器：nobody');
  });

  it("of a project starts only as it was allowed, and isn't asked about while it runs", async () => {
    const { mcp, text, sandbox } = await setUp({});
    // A project's server is addressed by its name and the project's root, since two projects may
    // use the same name.
    const [root, key] = [sandbox.path('home/app'), `own@${sandbox.path('home/app')}`];
    const server = { command: process.execPath, args: ['tools/serve.cjs'] };
    const serve = (more = '') => sandbox.write({ 'home/app/tools/serve.cjs': `${more}\n${UNRULY}` });
    sandbox.write({ 'home/app/.mcp.json': JSON.stringify({ mcpServers: { own: server } }) });
    serve();
    const ask = vi.fn(async (_name: string, _detail: string): Promise<boolean | undefined> => true);
    expect(await mcp.mcpTools({ root, ask })).toHaveLength(1);
    // The changed script would leave a file `ran` behind, which tells later whether it was
    // started. The old process still runs here, so the listing neither looks for changes nor asks
    // again.
    serve("require('fs').writeFileSync('ran', '');");
    expect(await mcp.mcpTools({ root, ask })).toHaveLength(1);
    expect(ask).toHaveBeenCalledTimes(1);

    // Ends the process that was allowed. The next call would need a new start, which is refused
    // because the script on disk is no longer the one agreed to.
    await expect(text(key, 'die')).rejects.toThrow();
    await expect(text(key, 'pids')).rejects.toThrow('它会运行的文件改动过');
    // No answer is neither yes nor no: the server is left out of this listing, nothing is stored,
    // and the next listing asks again.
    ask.mockResolvedValueOnce(undefined);
    expect(await mcp.mcpTools({ root, ask })).toEqual([]);
    expect(ask.mock.lastCall?.[1]).toContain('有改动：\ntools/serve.cjs');
    expect(existsSync(`${root}/ran`)).toBe(false);
    // The refused call above left a failure that is less than a minute old. Allowing the server
    // drops it; otherwise the listing would hold the server back in spite of the answer.
    expect(await mcp.mcpTools({ root, ask })).toHaveLength(1);
    expect(existsSync(`${root}/ran`)).toBe(true);
  });

  it('fails its own call and nothing else, and leaves no child behind', async () => {
    const { mcp, text, sandbox } = await setUp({});
    const node = (script: string) => ({ command: process.execPath, args: ['-e', script], cwd: sandbox.home });
    await Promise.all([mcp.save('unruly', node(UNRULY)), mcp.save('calm', node(UNRULY))]);
    // Each answer holds two process ids, the program's and that of its detached child, and they
    // are kept for the check at the end.
    const [first, calm] = await Promise.all([text('unruly', 'pids'), text('calm', 'pids')]);
    expect([await text('unruly', 'progress'), await text('unruly', 'ask')]).toEqual(['true', 'decline']);
    // The program sends a result without `content`; callers still get an array.
    expect(await mcp.callMcp('chat', 'unruly', 'silent', {})).toEqual({ isError: true, content: [] });
    await expect(text('unruly', 'die')).rejects.toThrow('（out of cheese）');
    // One tool writes a single line without end, the other endless short lines, so a limit on line
    // length alone wouldn't stop both.
    for (const tool of ['flood', 'chatter']) await expect(text('unruly', tool)).rejects.toThrow('输出太多');

    const last = await text('unruly', 'pids');
    // Not awaited, because the call must still be open when the server is switched off. The file
    // `hanging` shows that it has reached the program.
    const hanging = expect(text('unruly', 'hang')).rejects.toThrow('Connection closed');
    await eventually(() => expect(existsSync(sandbox.path('home/hanging'))).toBe(true));
    await mcp.toggle('unruly', false);
    await hanging;

    // Neither answers nor exits, so its connection stays in the starting state for the rest of the
    // test.
    await mcp.save('mute', node('setInterval(() => {}, 1000)'));
    await mcp.save('absent', { command: 'no-such-program' });
    expect(await mcp.restart('absent')).toBe('找不到命令：no-such-program');
    // `unruly` is switched off, `absent` has failed and `mute` outlasts the 50 ms, which leaves
    // `calm`. Its malformed schema arrives repaired: the type becomes `object`, the null property
    // `{}`, and the invalid `required` is gone.
    expect(await mcp.mcpTools({ patience: 50 })).toEqual([
      expect.objectContaining({ server: 'calm', inputSchema: { type: 'object', properties: { a: {} } } }),
    ]);
    // Running out of patience ends the listing's wait, not the start itself.
    expect((await mcp.list()).find(({ name }) => name === 'mute')?.connecting).toBe(true);
    // The signal frees the caller after 10 ms although the connection is still being made.
    await expect(mcp.callMcp('chat', 'mute', 'any', {}, AbortSignal.timeout(10))).rejects.toThrow('timeout');
    // The same process ids as at the start: none of the other servers' failures has made `calm`
    // start anew.
    expect(await text('calm', 'pids')).toBe(calm);
    await mcp.shutdownMcp();
    // Six ids: the first and the last `unruly` and `calm`, each with its child. The children have
    // left their program's group, so a signal to the group alone would miss them.
    await eventually(() => expect(`${first} ${last} ${calm}`.split(' ').filter(isAlive)).toEqual([]));
  });
});

it('offers a tool that a server has only by now, and never pays twice', async () => {
  const { mcp, text, sandbox } = await setUp({});
  await mcp.save('growing', { command: process.execPath, args: ['-e', UNRULY], cwd: sandbox.home });
  const names = async () => (await mcp.mcpTools()).map(({ name }) => name);
  expect(await names()).toEqual(['pids']);
  await text('growing', 'grow');
  // The program's notice and the new list come after the answer to `grow`, so the names are
  // polled.
  await eventually(async () => expect(await names()).toEqual(['pids', 'pay', 'dieOnce']));
  // It announces new tools with each list.
  expect(readFileSync(sandbox.path('home/lists'), 'utf8').length).toBeLessThan(5);
  // The program notes the payment and exits without answering. From outside that looks the same as
  // a call that did nothing, so it is reported as uncertain instead of being repeated; the single
  // dot proves it.
  await expect(text('growing', 'pay')).rejects.toThrow('不知道这次调用有没有生效');
  expect(readFileSync(sandbox.path('home/pay'), 'utf8')).toBe('.');
  // What only reads is called again.
  await text('growing', 'grow');
  // The restarted program had forgotten its extra tools, hence the second `grow`. The wait matters
  // because `dieOnce` is marked as read-only in the list. Its first run leaves a file and exits;
  // the repeated call finds the file and answers `again`.
  await eventually(async () => expect(await names()).toContain('dieOnce'));
  expect(await text('growing', 'dieOnce')).toBe('again');
});

it('has a server ask the conversation whose call it is about', async () => {
  const { mcp, elicit, sandbox } = await setUp({});
  await mcp.save('bank', { command: process.execPath, args: ['-e', UNRULY], cwd: sandbox.home });
  await mcp.mcpTools();
  // The program asks after 500 ms, so the calls overlap. Whoever comes first takes the shared
  // connection; the other has not used it yet and gets a process of its own, which makes each
  // question's addressee plain.
  await Promise.all(['Anna', 'Ben'].map((about) => mcp.callMcp(`on ${about}`, 'bank', 'ask', { about })));
  const asked = elicit.mock.calls.map(([sid, { message }]) => `${sid}: ${message}`);
  // The two questions may arrive in either order.
  expect(asked.sort()).toEqual(['on Anna: Anna', 'on Ben: Ben']);
});

it('leaves each conversation with the program that it has used, and asks once it is clear whom', async () => {
  const { mcp, elicit, sandbox } = await setUp({});
  await mcp.save('bank', { command: process.execPath, args: ['-e', UNRULY], cwd: sandbox.home });
  const call = async (about: string, tool: string) =>
    Object(await mcp.callMcp(about, 'bank', tool, { about })).content[0].text;
  // One after the other, both conversations use the shared connection, and from then on each stays
  // with it even while the other calls.
  const used = await call('Anna', 'pids');
  expect(await call('Ben', 'pids')).toBe(used);
  expect(await Promise.all([call('Anna', 'ask'), call('Ben', 'pids')])).toEqual(['decline', used]);
  // Both calls now run over one process. The first question sees two conversations and waits. With
  // the second, two questions wait for two calls, so none could end by itself: the second is
  // cancelled, its call finishes, and the first goes to the one caller left.
  const both = await Promise.all(['Anna', 'Ben'].map((about) => call(about, 'ask')));
  expect(both.sort()).toEqual(['cancel', 'decline']);
  // Two calls in all, one from each round; the cancelled question was put to nobody.
  expect(elicit.mock.calls.map(([sid, { message }]) => sid === message)).toEqual([true, true]);
});

it('waits once for a server that does not answer, and says so', async () => {
  const { mcp } = await setUp({ mute: { command: process.execPath, args: ['-e', 'setTimeout(() => {}, 3000)'] } });
  const leftOut = vi.fn();
  const onWait = vi.fn(() => leftOut);
  // The notice comes after one second, and at 1.5 seconds the wait ends, so both callbacks get to
  // name the server.
  expect(await mcp.mcpTools({ patience: 1500, onWait })).toEqual([]);
  expect([onWait.mock.calls, leftOut.mock.calls]).toEqual([[[['mute']]], [[['mute']]]]);
  expect([mcp.unreached(), mcp.unreached(['other'])]).toEqual([['mute'], []]);
  // The program exits by itself after three seconds, which turns the attempt into a failure.
  await eventually(async () => expect(await mcp.list()).toMatchObject([{ error: expect.any(String) }]));
  const startedAt = Date.now();
  // The fresh failure is reused at once. A new start would take the program's three seconds and,
  // after the first, call `onWait` again.
  await mcp.mcpTools({ patience: 60_000, onWait });
  expect([Date.now() - startedAt < 2500, onWait.mock.calls.length]).toEqual([true, 1]);
});

it('tries a broken server again only after a minute, or when the user looks', async () => {
  const { mcp, sandbox } = await setUp({});
  const script = `require('fs').appendFileSync('tries', '.'); process.exit(1)`;
  await mcp.save('broken', { command: process.execPath, args: ['-e', script], cwd: sandbox.home });
  const tries = () => readFileSync(sandbox.path('home/tries'), 'utf8').length;
  const onFailed = vi.fn();
  // The second listing doesn't start the program but still reports it as failed.
  for (const _ of [1, 2]) await mcp.mcpTools({ onFailed });
  expect([tries(), onFailed.mock.calls]).toEqual([1, [[['broken']], [['broken']]]]);
  await mcp.list(true);
  expect(tries()).toBe(2);
  // Moves the clock past the 60 seconds that a failure is remembered. Just `Date` is faked, since
  // the child process and its timers need real time to pass.
  vi.useFakeTimers({ now: Date.now() + 61_000, toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  await mcp.mcpTools();
  expect(tries()).toBe(3);
});

describe('a server on the network', () => {
  it('is connected anew after its restart, and fails a call in which it goes away', async () => {
    // `vanish` refers to `server` before it is assigned, which works because the tool runs later.
    // It never answers and stops the server 200 ms into the call.
    const server = await startMcpServer({
      ...hello,
      vanish: { run: () => new Promise(() => setTimeout(server.stop, 200)) },
    });
    const { mcp, text } = await setUp({ web: { url: server.url } });
    expect(await mcp.list(true)).toMatchObject([{ tools: ['hello', 'second', 'vanish'] }]);
    // The server forgets its sessions, as after a restart, while the client still holds one. The
    // next call has to succeed over a new session.
    server.sessions.clear();
    expect([await text('web', 'hello'), await text('web', 'second')]).toEqual(['hi', 'ok']);
    await expect(text('web', 'vanish')).rejects.toThrow('没有响应');
  });

  it.each([
    ['never begins', 0, (reply: ServerResponse) => reply.destroy()],
    ['breaks off', 300, (reply: ServerResponse) => reply.destroy()],
    ['ends too soon', 300, (reply: ServerResponse) => reply.end()],
    ['is too large', 0, () => 'x'.repeat(40 * 2 ** 20)],
  ])('gets a call once, also when the answer %s', async (_, ms, cut) => {
    const replies: ServerResponse[] = [];
    const run = vi.fn(async () => {
      // The delay decides whether the reply is cut off before it has begun or after.
      await sleep(ms);
      const answer = cut(replies[0]!);
      // The large case returns 40 MiB of text as its answer. The others have already closed the
      // reply, so they stay pending and nothing more is written to it.
      return typeof answer === 'string' ? answer : new Promise(() => {});
    });
    const server = await startMcpServer({ pay: { run } }, { onCall: (reply) => void replies.push(reply) });
    const { text } = await setUp({ web: { url: server.url } });
    await expect(text('web', 'pay')).rejects.toThrow('不知道这次调用有没有生效');
    expect(run).toHaveBeenCalledTimes(1);
  });

  it('makes no second call after a refusal that may have come in the middle', async () => {
    const onCall = vi.fn((reply: ServerResponse) => Boolean(reply.writeHead(400).end('Limit reached')));
    const { text } = await setUp({ web: { url: (await startMcpServer(hello, { onCall })).url } });
    // An error status doesn't prove that the tool did nothing, so the call is not repeated.
    await expect(text('web', 'hello')).rejects.toThrow('不知道这次调用有没有生效');
    expect(onCall).toHaveBeenCalledTimes(1);
  });

  it('signs in, renews its token, and gives it to no other host', async () => {
    const [server, other] = [await startMcpServer(hello, { guarded: true }), await startMcpServer(hello)];
    const { mcp, text, file, openInBrowser } = await setUp({ web: { url: server.url } });
    // Looking at the list finds out that a sign-in is needed but opens no browser; that is left to
    // `login`.
    expect(await mcp.list(true)).toMatchObject([{ needsAuth: true, loggedIn: false, tools: null }]);
    expect(openInBrowser).not.toHaveBeenCalled();
    expect(await mcp.login('web')).toBeNull();
    // Makes the client's access token worthless on the server. The login follows the server to its
    // new name, so the call below can renew the token without another sign-in.
    server.accessTokens.clear();
    await mcp.save('renamed', { url: server.url }, 'web');
    expect(await text('renamed', 'hello')).toBe('hi');
    server.accessTokens.clear();
    // Three calls meet the outdated token at the same moment, and all must come through.
    expect(await Promise.all([1, 2, 3].map(() => text('renamed', 'hello')))).toEqual(['hi', 'hi', 'hi']);
    expect(server.grants.slice(0, 4)).toEqual(['register', 'code', 'refresh', 'refresh']);

    // The name stays but the address changes. The login belongs to the old address, so the new
    // host must see no authorization header at all.
    await mcp.importJson(JSON.stringify({ renamed: { url: other.url } }));
    expect(await mcp.list(true)).toMatchObject([{ loggedIn: false, error: null }]);
    expect(other.seen.filter(({ authorization }) => authorization)).toEqual([]);
    await mcp.remove('renamed');
    // With the last login removed, the store itself goes.
    expect(existsSync(file)).toBe(false);
  });

  it('offers a new sign-in when one tool wants more rights, and asks for those', async () => {
    const server = await startMcpServer(
      { ...hello, write: { scope: 'write', run: () => 'written' }, slow: { run: () => sleep(1500, 'done') } },
      { guarded: true },
    );
    const { mcp, text } = await setUp({ web: { url: server.url } });
    await mcp.login('web');
    // Kept running across the refusal below, to show that a demand for more rights doesn't break
    // the connection for other calls.
    const slow = text('web', 'slow');
    await expect(text('web', 'write')).rejects.toThrow('需要登录');
    expect(await slow).toBe('done');
    // Success with another tool doesn't settle the demand made for `write`, so the list goes on
    // offering a sign-in.
    expect(await text('web', 'hello')).toBe('hi');
    expect(await mcp.list(true)).toMatchObject([{ needsAuth: true }]);
    expect(await mcp.login('web')).toBeNull();
    // The list is read before `write` is called, so it is the login that has cleared the demand
    // and not a successful call.
    expect([await mcp.list(), await text('web', 'write')]).toMatchObject([[{ needsAuth: false }], 'written']);
  });

  it.each(['application/json', 'text/event-stream'])('is given up when its %s never ends', async (type) => {
    const { app, origin } = await startMcpServer({});
    app.post('/endless', (_: unknown, reply: ServerResponse) => {
      // Passes itself as the callback of each write, so the next 1 MiB follows when the last is
      // handed over, until an error reports that the connection is closed.
      const more = (error?: Error | null) => error || reply.write('x'.repeat(2 ** 20), more);
      reply.writeHead(200, { 'content-type': type }).write('data: ', more);
    });
    const { mcp } = await setUp({ web: { url: `${origin}/endless` } });
    expect(await mcp.restart('web')).toContain('输出太多');
  });

  it('waits for its own callback, whatever else happens meanwhile', async () => {
    const server = await startMcpServer(hello, { guarded: true });
    const { mcp, port, openInBrowser } = await setUp({ web: { url: server.url } });
    // Catches the address of the next page instead of visiting it, so that the login stays open.
    // It must be called before the login gets as far as opening the page.
    const shown = () =>
      new Promise<string>((resolve) => openInBrowser.mockImplementationOnce(async (at) => void resolve(at)));
    const callback = async (query: string) => (await fetch(`http://127.0.0.1:${port}/callback?${query}`)).text();

    const first = expect(mcp.login('web')).rejects.toThrow('已取消登录');
    await shown();
    // A second login for the server cancels the first. The reason stays as it came in the error,
    // while the page shown in the browser has it escaped.
    const refused = expect(mcp.login('web')).rejects.toThrow('<b>no');
    const state = new URL(await shown()).searchParams.get('state');
    expect(await callback(`state=${state}&error=<b>no`)).toContain('登录没有完成：&#60;b&#62;no');
    await Promise.all([first, refused]);

    const third = mcp.login('web');
    const address = await shown();
    // One has no state, the other that of the login which has already ended. Both are turned away
    // without ending the third login.
    for (const forged of ['code=evil', `error=x&state=${state}`]) expect(await callback(forged)).toContain('这不是');
    await mcp.list(true);
    // Now the page is visited, which leads to the genuine callback.
    await fetch(address);
    expect(await third).toBeNull();
  });

  it('opens no sign-in page that is not a web address', async () => {
    const server = await startMcpServer({});
    const { origin } = server;
    // Well-formed metadata whose sign-in page is a file address. The 401 of `/locked` leads the
    // client here, and it must stop before handing the address to the browser.
    const metadata = {
      issuer: origin,
      authorization_endpoint: 'file:///etc/passwd',
      token_endpoint: origin,
      registration_endpoint: `${origin}/register`,
      response_types_supported: ['code'],
    };
    type Response = { json(body: object): void; sendStatus(status: number): void };
    server.app.get('/.well-known/oauth-authorization-server', (_: unknown, to: Response) => to.json(metadata));
    server.app.post('/register', (_: unknown, to: Response) => to.json({ client_id: 'c', redirect_uris: [] }));
    server.app.post('/locked', (_: unknown, to: Response) => to.sendStatus(401));
    const { mcp, openInBrowser } = await setUp({ web: { url: `${origin}/locked` } });
    await expect(mcp.login('web')).rejects.toThrow('不是网址：file:///etc/passwd');
    expect(openInBrowser).not.toHaveBeenCalled();
  });

  it('takes a pasted token, or signs in with the client that is registered for it', async () => {
    const server = await startMcpServer(hello, { guarded: true });
    const { mcp, openInBrowser } = await setUp({ hub: { url: server.url, connector: 'github', auth: 'token' } });
    // Without a token there is nothing to try: the server has seen no request.
    expect([await mcp.list(true), server.seen]).toMatchObject([[{ needsAuth: true, signIn: ['token'] }], []]);
    await expect(mcp.login('hub')).rejects.toThrow('用访问令牌');
    // A line break inside a token would begin a header of its own. Surrounding white space and a
    // pasted `Bearer`, as below, are merely removed.
    await expect(mcp.setToken('hub', 'a\r\nX-Evil: 1')).rejects.toThrow('令牌格式不对');
    expect(await mcp.setToken('hub', 'wrong')).toContain('需要重新填写访问令牌');
    server.accessTokens.add('right');
    expect(await mcp.setToken('hub', ' Bearer right\n')).toBeNull();

    // With a registered client in the environment, `login` works for this server too, and the
    // grants contain `code` without a `register` before it.
    vi.stubEnv('KQ_GITHUB_CLIENT_ID', 'preset');
    vi.stubEnv('KQ_GITHUB_CLIENT_SECRET', 'secret');
    onTestFinished(() => void vi.unstubAllEnvs());
    expect([await mcp.login('hub'), server.grants]).toEqual([null, ['code']]);
    expect(openInBrowser.mock.lastCall?.[0]).toMatch(/client_id=preset&.*scope=repo\+read/);
  });

  it('loses no sign-in to a locked keychain, and sets a damaged store aside', async () => {
    const server = await startMcpServer(hello);
    const record = { url: server.url, auth: 'token' } as const;
    const { mcp, keychain, file } = await setUp({ a: record, b: record });
    await mcp.setToken('a', 'one');
    const stored = readFileSync(file);
    for (const change of [() => mcp.setToken('b', 'two'), () => mcp.logout('b'), () => mcp.remove('b')]) {
      // Fails the next decryption once. Each change must give up then, since writing a store that
      // it couldn't read would lose the token of `a`.
      keychain.decrypt.mockRejectedValueOnce(new Error('locked'));
      await expect(change()).rejects.toThrow('locked');
    }
    // Null, unlike a rejection, counts as a damaged store: the old file is moved aside and a new
    // one begun. The copy equals the bytes read earlier, so the three refused changes have left
    // the file alone.
    keychain.decrypt.mockResolvedValueOnce(null);
    await mcp.setToken('b', 'two');
    expect(readFileSync(`${file}.broken`)).toEqual(stored);
  });
});
