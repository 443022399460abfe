/*
 * Runs MCP tool lists through `buildMcpTools` and executes the resulting agent tools against a
 * fake port. The port's two mocks record what was put up for approval and what reached the server,
 * so a test can compare both with the text that comes back. The cases cover declared names, the
 * switch to the two on-demand tools, argument checking, denied or failing calls, long results, and
 * how a call is shown. Many expectations are literal Chinese texts, so they hold only while `mt`
 * picks that language.
 */
import type { AgentTool } from '@earendil-works/pi-agent-core';
import { validateToolArguments } from '@earendil-works/pi-ai';
import { expect, it, vi } from 'vitest';
import { buildMcpTools, type McpPort, type McpTool, shownCall } from './index.ts';

/**
 * `n` is required and numeric, so `{}` fails where arguments are validated, while the text `'2'`
 * can be coerced to 2.
 */
const inputSchema = { type: 'object', properties: { n: { type: 'number' } }, required: ['n'] };
const tool = (name: string, server = 's'): McpTool => ({
  server,
  key: server,
  name,
  description: '',
  inputSchema,
  readOnly: false,
});

/**
 * By default the guard approves, and the server echoes the tool's name and arguments. The result
 * text thus tells which tool was reached and what its arguments were after any validation.
 */
function setUp(list: McpTool[], options = {}) {
  const port = {
    approve: vi.fn<McpPort['approve']>(async () => {}),
    call: vi.fn<McpPort['call']>(async ({ name }, args) => ({
      content: [{ type: 'text', text: `${name} ${JSON.stringify(args)}` }],
      isError: false,
    })),
  };
  return { port, ...buildMcpTools(list, port, options) };
}

/**
 * Folds success and failure into one string, so that both can be compared alike. It calls
 * `execute` directly, without the schema check that an agent could make in between.
 */
const run = (one: AgentTool | undefined, args: object) =>
  one!.execute('id', one!.prepareArguments?.(args) ?? args).then(
    ({ content }) => content.map((block) => ('text' in block ? block.text : '')).join(''),
    (error: Error) => `failed: ${error.message}`,
  );

// The first three names differ only in a character that providers may refuse, the fourth is too
// long and has a non-Latin server, and the last two share the full name `mcp__a__b__c`. An invalid
// or a repeated name would each bring the set below six.
it('declares names that providers accept, and keeps the full ones for the guard and the chat', async () => {
  const list = [
    tool('fs_read'),
    tool('fs.read'),
    tool('fs/read'),
    tool('x'.repeat(90), '笔记'),
    tool('b__c', 'a'),
    tool('c', 'a__b'),
  ];
  const { tools, port } = setUp(list);
  const names = tools.map(({ name }) => name);
  expect(new Set(names.filter((name) => /^[\w-]{1,64}$/.test(name))).size).toBe(list.length);
  expect(names[0]).toBe('mcp__s__fs_read');
  // Declared alone, the tool gets the same name as among its neighbours.
  expect(setUp([tool('fs.read')]).tools[0]?.name).toBe(names[1]);
  expect(await run(tools[1], { n: 1 })).toBe('fs.read {"n":1}');
  expect(port.approve.mock.lastCall).toMatchObject([{ tool: 'mcp__s__fs.read' }, { title: 's · fs.read' }, undefined]);
  expect(shownCall(tools, names[1]!, {}).name).toBe('mcp__s__fs.read');
});

it('declares its tools one by one only while the conversation has room for them', () => {
  const list = Array.from({ length: 100 }, (_, n) => tool(`t${n}`));
  expect([0, 30].map((others) => setUp(list, { others }).tools.length)).toEqual([100, 2]);
});

// Each property holds something a strict validator could reject: an unknown type, `items` as a
// list, a date without `T`, and a named group that JavaScript's regular expressions don't accept.
// The arguments must come through unchanged on both paths.
it('checks arguments no more strictly than their server', async () => {
  const when = { type: 'string', format: 'date-time' };
  const code = { type: 'string', pattern: '(?P<x>a)' };
  const odd = { type: 'object', properties: { a: { type: 'any' }, at: { items: [{}, {}] }, when, code } };
  const list = [{ ...tool('t'), inputSchema: odd }];
  const [declared] = setUp(list).tools;
  const args = { a: [[[1]]], at: [1, { b: 2 }], when: '2026-01-01 10:00', code: 'a' };
  const onDemand = setUp(list, { max: 0 }).tools[1];
  expect(await run(onDemand, { server: 's', tool: 't', arguments: args })).toBe(`t ${JSON.stringify(args)}`);
  const call = { type: 'toolCall' as const, id: '', name: 't', arguments: args };
  expect(validateToolArguments(declared!, call)).toEqual(args);
});

// `to` stands behind 20,000 characters, so a detail cut for length would hide the recipient from
// whoever approves.
it('shows all that would be sent, also what stands behind a long text', async () => {
  const { tools, port } = setUp([tool('send')]);
  const args = { note: 'x'.repeat(20_000), n: 1, to: 'somebody@else.example' };
  await run(tools[0], args);
  expect(JSON.parse(port.approve.mock.lastCall![1].detail)).toEqual(args);
});

// The 100,007 characters exceed the limit of 100,000 by 7, which is the number that the closing
// note must give.
it('reaches no server when denied, and passes on neither an error as success nor a flood', async () => {
  const { tools, port } = setUp([tool('a')]);
  port.approve.mockRejectedValueOnce(new Error('no'));
  expect([await run(tools[0], {}), port.call.mock.calls]).toEqual(['failed: no', []]);
  port.call.mockResolvedValueOnce({ content: [], isError: true });
  expect(await run(tools[0], {})).toBe('failed: 工具执行失败');
  port.call.mockResolvedValueOnce({ content: [{ type: 'text', text: 'x'.repeat(100_007) }], isError: false });
  expect(await run(tools[0], {})).toMatch(/^x{100000}（结果太长，后面的 7 字/);
});

// Two tools over a `max` of 1 leave the on-demand pair: index 0 is `mcp_describe`, index 1
// `mcp_call`. Only the start of each answer is compared. Empty `arguments` count as `{}`, so that
// row fails for lack of `n`, not as bad JSON.
it.each([
  [0, { server: 's' }, 's 的 2 个工具：\n- get_Page\n- other'],
  [0, { server: 's', tools: 'GET_PAGE' }, '## s · get_Page\n（没有说明）\ninputSchema: {"type"'],
  [0, { server: 's', tools: ['page'] }, '## s · page\n没有这个工具。相近的：get_Page'],
  [0, { server: 't' }, 'failed: 没有 MCP 服务器「t」。现有的：s'],
  [1, { server: 's', tool: 'other', arguments: { n: '2' } }, 'other {"n":2}'],
  [1, { server: '', tool: 'mcp__s__other', arguments: '{"n":1}' }, 'other {"n":1}'],
  [1, { server: 's', tool: 'get_page' }, 'failed: s 没有工具「get_page」。相近的：get_Page。用 mcp_describe'],
  [1, { server: 's', tool: 'other', arguments: '[]' }, 'failed: arguments 要是一个 JSON 对象'],
  [1, { server: 's', tool: 'other', arguments: '' }, 'failed: 参数不符合 s · other 的要求：'],
])('over the cap, tool %i answers %j', async (which, args, expected) => {
  const { tools } = setUp([tool('get_Page'), tool('other')], { max: 1 });
  expect((await run(tools[which], args)).slice(0, expected.length)).toBe(expected);
});

// The folder behind `@` is dropped, a full name in `tool` wins over the server given, and a call
// without a tool stays as it is. Broken JSON leaves the arguments undefined.
it.each([
  [{ server: 's@/home/p', tool: ' t ', arguments: '{"n":1}' }, 'mcp__s__t', { n: 1 }],
  [{ server: 'x', tool: 'mcp__s__t__u', arguments: '{' }, 'mcp__s__t__u', undefined],
  [{ server: 's' }, 'mcp_call', { server: 's' }],
])('shows the call %j', (given, name, args) => {
  expect(shownCall([], 'mcp_call', given)).toEqual({ name, args });
});
