/*
 * Checks the endpoint from end to end, with a stub library behind it. `hubMcp` builds a hub over a
 * temporary folder, `issue` takes a token and its bridge from that hub, and `connect` puts the
 * official client behind the bridge. A call thus goes over stdio to the bridge process, over HTTP
 * to the server, and on to the stub library or to a port that the test has swapped in. The tests
 * of tokens and of the bridge speak to these layers directly, and the class tables are checked
 * without a hub.
 */
import { spawn } from 'node:child_process';
import { readdirSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { APP_TOOL_DECLS } from '@lumivane/ai/library-tools';
import type { McpContent } from '@lumivane/ai/mcp-tools';
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js';
import { expect, it, onTestFinished, vi } from 'vitest';
import { folderWith } from '../../../../tests/harness/folder.ts';
import type { McpGrant } from '../turns/index.ts';
import { acpAttachNegotiated, attachKey, claudeAttach, codexAttach } from './attach.ts';
import { isDestructiveTool, phoneClassOf, phoneLocalWhy, READ_TOOLS, toolAnnotations, WRITE_TOOLS } from './classes.ts';
import { createHubMcp, type HubMcpPorts } from './hub-endpoint.ts';

const tools = () =>
  APP_TOOL_DECLS.map(({ name, description, parameters }) => ({ name, description, inputSchema: parameters }));

/**
 * `changes` is spread last and so replaces the defaults. `content` is what every library tool of
 * the stub returns.
 */
function hubMcp(changes: Partial<HubMcpPorts> = {}, content: McpContent[] = []) {
  const runFolder = join(folderWith({}), 'run');
  const provider = () => ({ tools, run: async () => content });
  const hub = createHubMcp({
    provider,
    runFolder,
    // The hub turns null into `deny`, so a write that got as far as the gate would be declined.
    gate: async () => null,
    note() {},
    privacyBlock: () => false,
    threadRead: async () => '',
    ...changes,
  });
  onTestFinished(hub.stop);

  // The run folder doubles as the default chat id. `runWidgetMcp` is given the chat but no hub, so
  // an id shared between tests would let the widgets of one count in another.
  async function issue(grant: Partial<McpGrant> = {}) {
    const issued = (await hub.issuer.issue({ sid: runFolder, cwd: '/p', asked: 'server', ...grant }))!;
    // Asking for the bridge writes the token file, so each `issue` leaves one more file in the run
    // folder until it is revoked.
    return { ...issued, bridge: hub.issuer.bridge!(issued)! };
  }
  /** The official client, through the stdio bridge. */
  async function connect(grant?: Partial<McpGrant>) {
    const client = new Client({ name: 'test', version: '1' });
    await client.connect(new StdioClientTransport((await issue(grant)).bridge));
    onTestFinished(() => client.close());
    return Object.assign(client, { names: async () => (await client.listTools()).tools.map(({ name }) => name) });
  }
  return { hub, issue, connect, runFolder };
}

it('knows which library tools write, and takes an unknown one for the worst', () => {
  const named = (test: (decl: (typeof APP_TOOL_DECLS)[number]) => unknown) =>
    APP_TOOL_DECLS.filter(test).map(({ name }) => name);
  // The declaration of `app_relation_view` does not mark it as a write while the class table does,
  // hence the exception.
  expect(new Set(named(({ name, write }) => write || name === 'app_relation_view'))).toEqual(new Set(WRITE_TOOLS));
  expect(named(({ name, confirm }) => confirm && !isDestructiveTool(name))).toEqual([]);
  // `join` writes undefined as an empty string, so a read tool, which has no destructive hint,
  // gives a row that starts with a comma.
  const classes = (name: string) =>
    [toolAnnotations(name).destructiveHint, phoneClassOf(name), phoneLocalWhy(name)].join();
  // `__proto__` stands for a name in no table. The lookups use sets and arrays, so it is not found
  // by inheritance and gets the worst class.
  expect(['show_widget', 'app_undo', 'app_import_source', 'app_delete_nodes', '__proto__'].map(classes)).toEqual([
    ...[',read,unknown', 'false,edit,unknown', 'false,local,import', 'true,local,delete', 'true,local,unknown'],
  ]);
});

it('offers the library and the widgets, and counts the widgets of a chat over its turns', async () => {
  const { connect } = hubMcp();
  // Two tokens of the same chat, the second without any writes, as in planning.
  const [client, planning] = await Promise.all([connect(), connect({ writeLimit: 0 })]);
  const ownTools = ['app_thread_read', 'read_widget_guide', 'show_widget'];
  expect(await client.names()).toEqual([...APP_TOOL_DECLS.map(({ name }) => name), ...ownTools]);
  expect((await planning.names()).sort()).toEqual([...READ_TOOLS, ...ownTools].sort());
  const widget = { name: 'show_widget', arguments: { title: 'T', fallback: 'F', html: '<p>潮</p>' } };
  const shown = await Promise.all(Array.from({ length: 30 }, () => client.callTool(widget)));
  expect(shown.filter(({ isError }) => isError)).toEqual([]);
  // The 31st widget comes from the other client and still fails: the limit of 30 belongs to the
  // chat, not to the token.
  expect(await planning.callTool(widget)).toMatchObject({
    isError: true,
    content: [{ text: expect.stringContaining('30') }],
  });
});

it('gives a bot’s chat only its delegated tools, and no token without any', async () => {
  const projectTools = async () => [{ ...tools()[0]!, name: 'tessik_describe', execute: async () => [] }];
  // Keyed by chat. A chat that is not listed gives undefined, which means no restriction, whereas
  // an empty list means no token.
  const delegated: Record<string, string[]> = { none: [], some: ['app_state', 'app_undo', 'tessik_describe'] };
  const { hub, connect } = hubMcp({ delegatedTools: (sid) => delegated[sid], projectTools });
  const grant = { sid: 'none', cwd: '/p', asked: 'shell' } as const;
  expect(await hub.issuer.issue(grant)).toBeNull();
  expect(await hubMcp({ provider: () => undefined }).hub.issuer.issue(grant)).toBeNull();
  const tooMany = ['app_state', 'app_redo', 'tessik_describe'];
  // Both lists hold `app_state` and `tessik_describe`, but project tools are not loaded for a
  // delegated chat, so only the first is left.
  expect(await (await connect({ sid: 'some', tools: tooMany })).names()).toEqual(['app_state']);
  expect(await (await connect()).names()).toContain('tessik_describe');
});

it.each([true, false])('reports a key in a result, and withholds all of it if blocking is %s', async (blocks) => {
  // 12 characters three times make 36 after the prefix, the shape of a GitHub token.
  const content: McpContent[] = [
    { type: 'text', text: `ghp_${'a1B2c3D4e5F6'.repeat(3)}` },
    { type: 'image', data: 'AAAA', mimeType: 'image/png' },
  ];
  const note = vi.fn();
  const client = await hubMcp({ note, privacyBlock: () => blocks }, content).connect({ sid: 'a' });
  const withheld = { isError: true, content: [{ type: 'text', text: expect.stringContaining('命中即拦截') }] };
  // The image goes too, though only the text held the key.
  expect(await client.callTool({ name: 'app_state' })).toEqual(blocks ? withheld : { content });
  // Reported once in either case: blocking decides what the client gets, not whether the chat
  // hears of it.
  expect(note.mock.calls).toMatchObject([['a', { type: 'privacy_hit', source: 'mcp_result' }]]);
});

it('keeps the token off command lines and environments, and the bridge answers every request', async () => {
  const { hub, issue, runFolder } = hubMcp();
  const [first, second] = [await issue(), await issue()];
  const { name, url, headers, token, bridge } = first;
  const acp = acpAttachNegotiated([first]);
  // The stdio form carries the path of the token file in its environment, and the token itself
  // stays in that file.
  expect(JSON.stringify([claudeAttach([first]).args, acp.acp])).not.toContain(token);
  expect(acp.acpHttp).toEqual([
    { type: 'http', name, url, headers: [{ name: 'Authorization', value: `Bearer ${token}` }] },
  ]);
  expect(codexAttach([first]).config).toMatchObject({ mcp_servers: { [name]: { url, http_headers: headers } } });
  // Both attachments share server and bridge script. The token file's path sets them apart, which
  // is enough to change the key.
  expect(attachKey({ acp: acp.acp })).not.toBe(attachKey({ acp: acpAttachNegotiated([second]).acp }));
  expect(statSync(bridge.env.LUMIVANE_MCP_TOKEN_FILE!).mode & 0o777).toBe(0o600);

  async function relayed() {
    const child = spawn(bridge.command, bridge.args, { env: bridge.env });
    // Four lines go in and two answers come out: the blank line and the notification get none, and
    // the ping is understood despite its `\r`.
    child.stdin.end('not json\n\n{"method":"notifications/initialized"}\n{"id":7,"method":"ping"}\r\n');
    const lines = (await child.stdout.toArray()).join('').trim().split('\n');
    return lines.map((line) => JSON.parse(line)).map(({ id, error }) => `${id} ${error?.message ?? 'ok'}`);
  }
  expect(await relayed()).toEqual(['null parse error', '7 ok']);
  first.revoke();
  // The bridge script and the second token's file remain.
  expect(readdirSync(runFolder)).toHaveLength(2);
  // Without its token file the bridge still answers request 7 with an error, so a client is not
  // left waiting.
  expect(await relayed()).toEqual(['null parse error', '7 http 403']);
  hub.stop();
  expect(readdirSync(runFolder)).toEqual(['corvash-mcp-bridge.cjs']);
  expect(await relayed()).toEqual(['null parse error', '7 unreachable']);
});

it('gives a shell that stays the same token as long as its rights are the same, dead between the turns', async () => {
  const { issue } = hubMcp();
  const ping = ({ url, headers }: Awaited<ReturnType<typeof issue>>) =>
    fetch(url, { method: 'POST', headers, body: '{"id":1,"method":"ping"}' }).then(({ status }) => status);
  const first = await issue({ recurs: true });
  first.revoke();
  expect(await ping(first)).toBe(403);
  const second = await issue({ recurs: true });
  // The second grant brings the same token back to life, so the headers of the first work again
  // and the attachment's key stays the same.
  expect([attachKey(acpAttachNegotiated([second])), await ping(first)]).toEqual([
    attachKey(acpAttachNegotiated([first])),
    200,
  ]);
  // Each differs from `first` in one point: the write limit, the chat, or not recurring. With
  // `first` that makes four tokens.
  const others = [await issue({ recurs: true, writeLimit: 0 }), await issue({ recurs: true, sid: 'b' }), await issue()];
  expect(new Set([first, ...others].map(({ token }) => token)).size).toBe(4);
});

it('reads the history of the token’s own chat, also at the plan level, and checks the page like any result', async () => {
  const threadRead = vi.fn(async (_sid, { turn }) => (turn ? `ghp_${'a1B2c3D4e5F6'.repeat(3)}` : 'the page'));
  const client = await hubMcp({ threadRead, privacyBlock: () => true }).connect({ sid: 'a', writeLimit: 0 });
  expect((await client.names()).slice(-3)).toEqual(['app_thread_read', 'read_widget_guide', 'show_widget']);
  const read = (args: Record<string, unknown>) => client.callTool({ name: 'app_thread_read', arguments: args });
  // Only `maxChars` and `afterTurn` survive, the latter cut from 2.7 to 2. The foreign `sid` has
  // no effect, as the chat comes from the token.
  const odd = { sid: 'b', turn: -1, item: '../x', textOffset: 'a', maxChars: 1e9, afterTurn: 2.7 };
  expect(await read(odd)).toEqual({ content: [{ type: 'text', text: 'the page' }] });
  expect(threadRead.mock.calls).toEqual([['a', { maxChars: 1e9, afterTurn: 2 }, '/p']]);
  // Turn 1 makes the stub return a key, which is withheld because blocking is on.
  expect(await read({ turn: 1 })).toMatchObject({ isError: true });
});
