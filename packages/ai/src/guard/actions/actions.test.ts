/*
 * Checks how calls of commands, files, web addresses, library tools and MCP tools are judged,
 * mostly as tables of input and expected outcome. One shared context feeds the tables, and
 * `summary` folds each result into a single string, so a row fails if its effect, risk, family or
 * grant key changes. The remaining tests cover call keys, message fields, address lists and the
 * wording of approval cards.
 */
import { expect, test } from 'vitest';
import {
  approvalDetail,
  type ClassifyContext,
  classifyAction,
  importText,
  messageFieldPaths,
  relationText,
  splitAddressList,
  type ToolBinding,
} from '../index.ts';

/**
 * The run counts as tainted, so a host outside `okHosts` comes out as medium with a grant key,
 * while `known.org` stays low. Rows that need another setting pass it through `change`.
 */
const context: ClassifyContext = {
  caps: { confineWrites: true, blockNetwork: true },
  roots: { own: '/bot', shared: '/shared', windows: false },
  okHosts: new Set(['known.org']),
  mcpUsed: new Set(),
  tainted: true,
  // Matches the exact name, so the row with ' Sky ' passes only if the classifier trims before it
  // asks.
  resolveSet: (name) => (name === 'Sky' ? { id: 's1', name } : null),
};

/** Effect, risk, family and grant key. */
function summary(tool: string, input: unknown, binding: ToolBinding, change = {}): string {
  const { effect, risk, family, grantKey } = classifyAction(tool, input, { ...context, ...change }, binding);
  // A missing grant key joins as an empty string and `trim` removes the space it leaves. An
  // expected string of three words thus asserts that no grant is offered.
  return [effect, risk, family, grantKey].join(' ').trim();
}

test.each([
  [{ command: 'grep x y && git status' }, 'exec_sandboxed low git+grep'],
  [{ command: 'ls', network: true }, 'exec_net medium ls exec_net:ls'],
  [{ command: 'curl https://b.org a.org', network: true }, 'exec_net medium curl exec_net:curl:a.org:b.org'],
  [{ command: 'A=1 git fetch', network: true }, 'exec_net medium git'],
  [{ command: 'env A=1 git fetch', network: true }, 'exec_net medium git'],
  [{ command: `git fetch "\${no:-x}"`, network: true }, 'exec_net medium git'],
  [{ command: 'curl 10.0.0.1', network: true }, 'exec_net medium curl'],
  [{ command: '$X', network: true }, 'exec_net medium ?'],
  [{ command: 'cd /; ls > a', network: true }, 'exec_net medium ls'],
  [{ command: 'echo k >> ~/.SSH/authorized_keys' }, 'exec_sandboxed low echo'],
  [{ command: 'echo k >> ~/.SSH/authorized_keys', disable_sandbox: true }, 'security_setting floor echo'],
  [{ command: 'crontab jobs', disable_sandbox: true }, 'persistence floor crontab'],
  [{ command: 'make', disable_sandbox: true }, 'exec_unsandboxed high make'],
  [null, 'exec_unsandboxed floor invalid'],
])('classes the command %j', (input, expected) => expect(summary('bash', input, { family: 'command' })).toBe(expected));

test.each<[string, object, ToolBinding, string]>([
  ['write_file', { path: '/shared/a' }, { family: 'file', write: true }, 'write_workspace low shared'],
  ['write_file', { path: '../bot2/a' }, { family: 'file', write: true }, 'write_workspace floor outside'],
  ['write_file', { path: '.git/config' }, { family: 'file', write: true }, 'persistence floor path'],
  ['write_file', { path: '.zshrc' }, { family: 'file', write: true }, 'persistence floor path'],
  ['read_file', { path: '.zshrc' }, { family: 'file', write: false }, 'read_local low own'],
  ['glob', { pattern: '/tmp/*.txt' }, { family: 'file', write: false }, 'read_local floor outside'],
  [
    'web_fetch',
    { url: 'https://new.org' },
    { family: 'address', effect: 'read_external' },
    'read_external medium new.org site:new.org',
  ],
  [
    'web_fetch',
    { url: 'https://known.org' },
    { family: 'address', effect: 'read_external' },
    'read_external low known.org',
  ],
  [
    'web_fetch',
    { url: 'http://127.1' },
    { family: 'address', effect: 'read_external' },
    'network_private floor 127.0.0.1',
  ],
  [
    'download',
    { url: 'https://known.org', dest: '/tmp/a' },
    { family: 'address', effect: 'download' },
    'download floor outside',
  ],
  ['app_delete_nodes', { map: 'Sky/m' }, { family: 'app', kind: 'delete' }, 'delete medium s1 app_delete_nodes:s1'],
  ['app_delete_sources', { set: ' Sky ' }, { family: 'app', kind: 'delete' }, 'delete high s1'],
])('classes %s of %j', (tool, input, binding, expected) => expect(summary(tool, input, binding)).toBe(expected));

// The verdict comes from the arguments as well as the tool's name: `bulk_action` turns from a
// write into a deletion with `action: 'delete'`, and moving mail to `Trash` counts as deleting. A
// reading word does not outweigh a graver one, as `get_payment` shows. Only the `mcp_read` rows
// carry a grant key.
test.each([
  ['listIssues', {}, 'mcp_read medium s mcp:s'],
  ['get_and_show', {}, 'mcp_write high s'],
  ['send_mail', {}, 'outbound_message high s'],
  ['bulk_action', { action: 'mark_read', ids: [1] }, 'mcp_write high s'],
  ['bulk_action', { action: 'delete', ids: [1] }, 'delete high s'],
  ['move_email', { destinationMailbox: 'Trash' }, 'delete high s'],
  ['apply_template', { action: 'send' }, 'outbound_message high s'],
  ['list_unsubscribe', {}, 'persistence floor s'],
  ['get_payment', {}, 'payment floor s'],
  ['set_password', {}, 'security_setting floor s'],
  ['fetch', { url: 'new.org/?d=1' }, 'mcp_read medium s mcp:s'],
  ['fetch', { baseUrl: '192.168.1.1/admin' }, 'network_private floor s'],
  ['fetch', { urls: ['localhost:3000'] }, 'network_private floor s'],
  ['fetch', { url_to_read: 'https:/new.org' }, 'mcp_read medium s mcp:s'],
  ['get_page', { url: '/a.b/c', host: 'github' }, 'mcp_read medium s mcp:s'],
  ['get_page', { a: [{ b: 'see http://localhost/x' }] }, 'network_private floor s'],
])('classes the MCP tool %s', (tool, input, expected) => {
  expect(summary(`mcp__s__${tool}`, input, { family: 'mcp', server: 's', tool })).toBe(expected);
});

test('the key names the exact call, and the target its recipients', () => {
  const action = (input: object) =>
    classifyAction('mcp__s__send', input, context, { family: 'mcp', server: 's', tool: 'send' });
  // The order of properties must not matter, or an answer would be lost when the model writes the
  // same call differently.
  expect(action({ a: 1, b: 2 }).key).toBe(action({ b: 2, a: 1 }).key);
  expect(action({ a: 1, b: 2 }).key).not.toBe(action({ a: 1, b: 3 }).key);
  // Recipients are gathered from several fields and shapes: a comma-separated string is split, and
  // an object contributes its `email`.
  expect(action({ to: 'a@x, b@x', cc: [{ name: 'C', email: 'c@x' }] }).target?.to).toEqual(['a@x', 'b@x', 'c@x']);
});

test('finds the fields of a message', () => {
  const message = { to: ['a@x'], subject: 's', body: 'b' };
  expect(messageFieldPaths({ message })).toEqual({
    to: 'message.to',
    subject: 'message.subject',
    body: 'message.body',
  });
  // The outer `to` wins over the nested one. With `html` beside `body`, no body path is given at
  // all.
  expect(messageFieldPaths({ message: { ...message, html: 'h' }, to: 'b@x' })).toEqual({
    to: 'to',
    subject: 'message.subject',
  });
  // The comma inside quotes belongs to the name, while commas, spaces and semicolons outside
  // separate addresses.
  expect(splitAddressList('"Li, Na" <a@x>, b@x c@x;b@x')).toEqual(['"Li, Na" <a@x>', 'b@x', 'c@x']);
  // A quote that is not closed must not swallow the addresses after it.
  expect(splitAddressList('"open, b@x')).toEqual(['"open', 'b@x']);
});

test('words the cards of library tools', () => {
  const cards = [{ title: ' A ', excerpt: 'x\ny', note: 'n', children: [{}] }];
  // The last argument supplies the heading. Line breaks in an excerpt keep their indent, and a
  // child without a title still gets its own line.
  expect(approvalDetail('app_add_cards', { cards }, undefined, () => 'T')).toEqual({
    title: 'T',
    detail: '- A\n  x\n  y\n  笔记：n\n  - （无标题）',
  });
  expect(importText({ path: '/a.pdf', set: 'S', paths: [] })).toBe('把 /a.pdf 导入集合「S」');
  // Operations are counted by kind, so two `add` give 连 2, and an unknown kind appears under its
  // own name.
  expect(relationText({ ops: [{ op: 'add' }, { op: 'foo' }, { op: 'add' }] })).toBe('改关系：连 2、foo 1');
});

test.each([
  ['https://known.org/a', 'low'],
  ["https://known.org/a'secret", 'medium'],
  ['https://known.org/a (secret', 'medium'],
  ['HTTPS:/known.org/secret', 'medium'],
])('judges an address whole, as it will be opened: %s', (url, expected) => {
  // `known.org` is a trusted host, so medium can come only from `isComposed`, which accepts one
  // exact address. If the classifier cut the address at a quote or a space, the secret behind it
  // would go unnoticed and the row would be low.
  const change = { mcpUsed: new Set(['s']), isComposed: (address: string) => address !== 'https://known.org/a' };
  for (const binding of [
    { family: 'address', effect: 'read_external' } as const,
    { family: 'mcp', server: 's', tool: 'get_page' } as const,
  ])
    expect(classifyAction('mcp__s__get_page', { url }, { ...context, ...change }, binding).risk).toBe(expected);
});

// Colons, dots and digits alone do not make a web address, but a bare `new.org` in a field such as
// `website` does.
test.each([
  [{ uri: 'spotify:track:4uLU' }, undefined],
  [{ endpoint: 'v1.0/me' }, undefined],
  [{ permalink: '20251230' }, undefined],
  [{ url: 'mailto:a@b.org' }, undefined],
  [{ website: 'new.org' }, 'new.org'],
])('finds in %j the address %s', (input, host) => {
  const binding = { family: 'mcp', server: 's', tool: 'get_page' } as const;
  expect(classifyAction('mcp__s__get_page', input, context, binding).target?.host).toBe(host);
});
