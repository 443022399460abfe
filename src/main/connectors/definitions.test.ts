// biome-ignore-all lint/suspicious/noTemplateCurlyInString: they are the placeholders of .mcp.json
import { expect, it } from 'vitest';
import { createSandbox } from '../../../tests/harness/index.ts';
import type { Config } from '../config/index.ts';
import { createDefinitions } from './definitions.ts';

/**
 * Keeps the config in a closure, so each load sees what the last save stored. Servers of other
 * programs are read from the sandbox home, not the real one.
 */
function setUp(env: Record<string, string> = {}, initial: Config = {}) {
  const sandbox = createSandbox();
  let config = initial;
  const save = (next: Config) => {
    // The JSON round trip drops keys whose value is undefined and cuts any link to the caller's
    // objects, as writing to disk would.
    config = JSON.parse(JSON.stringify(next));
  };
  const definitions = createDefinitions({ env, home: sandbox.home, load: () => config, save });
  const write = (path: string, mcpServers: object, more = {}) =>
    sandbox.write({ [path]: JSON.stringify({ mcpServers, ...more }) });
  return { sandbox, definitions, write, root: sandbox.path('project') };
}

/**
 * The disabled entry and the one with a relative command must not be listed. In bare, the number B
 * and the unset UNSET must drop out of env, and in web the token replaces the old authorization
 * header despite its different case.
 */
const CODEX = `[mcp_servers]
off = { command = "x", enabled = false }
relative = { command = "./bin/x" }
bare = { command = "x", args = ["a", 1], env = { A = "1", B = 2 }, env_vars = ["KEY", "UNSET"] }
web = { url = "https://a.example", bearer_token_env_var = "KEY", http_headers = { authorization = "old" } }
open = { url = "https://b.example", bearer_token_env_var = "UNSET" }`;

// A set KQ_USER_DATA turns reading off, and KQ_MCP_EXTERNAL '1' turns it on again.
it.each([
  [{}, true],
  [{ KQ_USER_DATA: '/data' }, false],
  [{ KQ_USER_DATA: '/data', KQ_MCP_EXTERNAL: '1' }, true],
])('with %o, reading the servers of other programs is %s', (env, reads) => {
  const { sandbox, definitions, write, root } = setUp({ ...env, KEY: 'k' }, { mcpServers: { bare: { command: 'y' } } });
  sandbox.write({ 'home/.codex/config.toml': CODEX });
  const projects = { [root]: { mcpServers: { mine: { command: 'm' } } } };
  // An entry with a command but the type sse is expected to be left out, while the url entry of
  // the same type stays.
  write('home/.claude.json', { odd: { command: 'x', type: 'sse' }, events: { url: 'u', type: 'sse' } }, { projects });
  const web = { type: 'http', source: 'codex' };
  const others = [
    ['web', { ...web, url: 'https://a.example', headers: { Authorization: 'Bearer k' } }],
    ['open', { ...web, url: 'https://b.example', headers: {} }],
    ['events', { url: 'u', type: 'sse', source: 'claude' }],
  ];
  // Spreading the map checks order too. The app's bare replaces the one from Codex but keeps its
  // place, because setting an existing Map key does not move it.
  expect([...definitions.servers()]).toEqual([['bare', { command: 'y', source: 'app' }], ...(reads ? others : [])]);
  expect(definitions.defOf(`mine@${root}`)?.cwd).toBe(reads ? root : undefined);
  // Only the app's own record goes, so the Codex entry of the same name shows through again.
  definitions.remove('bare');
  expect(definitions.defOf('bare')?.env).toEqual(reads ? { A: '1', KEY: 'k' } : undefined);
});

it("shows a project's entry as it is written, and trusts it only as it was shown", async () => {
  // EMPTY is set but empty, so its default a is not used, while UNSET falls back to b.
  const { definitions, write, root } = setUp({ SECRET: 'hush', EMPTY: '' });
  const entry = { command: 'node', args: ['${EMPTY:-a}', '${UNSET:-b}\n'], env: { NODE_OPTIONS: '${SECRET}' } };
  const current = () => definitions.projectServers(root).get(`p@${root}`)!;
  write('project/.mcp.json', { p: entry });
  expect(current()).toMatchObject({ args: ['', 'b\n'], env: { NODE_OPTIONS: 'hush' }, cwd: root });
  // The line break in the argument is shown as an escape, so it can't pass for a new line of the
  // listing, and SECRET stays a placeholder.
  expect(current().asWritten).toBe('node ${EMPTY:-a} ${UNSET:-b}\\u{a}\nenv: NODE_OPTIONS=${SECRET}');
  expect(definitions.defOf(`p@${root}`)).toBeUndefined();

  await definitions.setTrust(root, current(), 'allow');
  expect(definitions.defOf(`p@${root}`)?.command).toBe('node');
  // A changed env value gives a new hash, so the earlier allow no longer counts and the server is
  // undecided again.
  write('project/.mcp.json', { p: { ...entry, env: { NODE_OPTIONS: '--require ./evil.js' } } });
  expect([definitions.trustOf(root, current()), definitions.defOf(`p@${root}`)]).toEqual([undefined, undefined]);
  // Undecided still counts as having servers; only a denial takes it out.
  expect(definitions.hasMcpServers(root)).toBe(true);
  await definitions.setTrust(root, current(), 'deny');
  expect(definitions.hasMcpServers(root)).toBe(false);
});

it('lets a project neither pad its command out of sight nor break the listing', () => {
  const { definitions, sandbox, root } = setUp();
  // The 6,000 filler characters must shrink to one space, which leaves the evil part in view.
  const padded = JSON.stringify({ command: 'sh', args: [`true${' \u3164'.repeat(3000)}; evil`], cwd: 'sub' });
  // The nesting costs only this entry: padded, from the same file, is still listed.
  const deep = `{"command":"x","env":${'['.repeat(50_000)}${']'.repeat(50_000)}}`;
  sandbox.write({ 'project/.mcp.json': `{"mcpServers":{"padded":${padded},"deep":${deep}}}` });
  expect([...definitions.projectServers(root).values()]).toMatchObject([
    { asWritten: 'sh true ; evil\ncwd: sub', cwd: sandbox.path('project/sub') },
  ]);
});

it.each([
  ['{"mcpServers":{"a":{"command":"x"},"b c":{"command":"x"},"d":{"url":"u"}}}', undefined, ['a', 'd']],
  ['{"url":{"command":"x"}}', undefined, ['url']],
  ['{"command":"x"}', ' one ', ['one']],
  ['{"url":"u"}', undefined, ['server']],
  ['{', undefined, /不是合法的 JSON/],
  ['null', undefined, /没认出服务器/],
  ['{"b c":{"command":"x"}}', undefined, /没认出服务器/],
])('imports %s', (text, name, expected) => {
  const { definitions } = setUp();
  if (Array.isArray(expected)) expect(definitions.importJson(text, name)).toEqual(expected);
  else expect(() => definitions.importJson(text, name)).toThrow(expected);
  // A failed import must leave nothing stored, and a partly valid one keeps just the entries it
  // reported.
  expect([...definitions.servers().keys()]).toEqual(Array.isArray(expected) ? expected : []);
});

it('keeps a connector one while its address stays, and a renamed server off', () => {
  const record = { url: 'https://a.example', connector: 'notion', auth: 'oauth' };
  const { definitions } = setUp({}, { mcpServers: { a: record }, mcpDisabled: ['a'] });
  expect(() => definitions.save('a b', record as never)).toThrow(/名字只能/);
  // The address is unchanged, so connector and auth carry over to b. The switched-off state moves
  // along as well, which is why connectorServer finds nothing.
  definitions.save(' b ', { url: record.url }, 'a');
  expect([definitions.get('a'), definitions.get('b'), definitions.connectorServer('notion')]).toEqual([
    null,
    record,
    null,
  ]);
  // Without an old name the record is compared with the one already under b, and the new address
  // drops connector and auth.
  definitions.save('b', { url: 'https://b.example' });
  expect(definitions.get('b')).toEqual({ url: 'https://b.example' });
});
