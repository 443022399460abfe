/*
 * Checks the panel model and the helpers that supply or sit beside it: file changes, outputs and
 * sources, context usage, workflow progress and the markdown transcript. Small builders make
 * messages and tool calls, with the fields a test cares about spread over the defaults. Most tests
 * call a pure function on such messages; the one on object identity goes through the chat store
 * and the panel's caches, which is why the watching is stopped after each test.
 */
import type { ContextBreakdown, Usage } from '@lumivane/core/channels';
import { afterEach, expect, test } from 'vitest';
import { type ChatMessage, patchSession, type ToolCall } from '../../chat/index.ts';
import { scaleContextTokens } from '../context/breakdown.ts';
import { usageDetailLines } from '../message/usage.ts';
import { chatFileTouches } from '../tools/digest.ts';
import { workflowProgress } from '../tools/workflow-progress.ts';
import { transcriptMarkdown } from '../turns/transcript.ts';
import { chatContextUsage } from './context-usage.ts';
import { chatOutputsAndSources } from './outputs-and-sources.ts';
import { chatPanelModel, registerPanelProvider, stopPanelSources } from './panel-model.ts';

/**
 * The same string serves as text and as `cp`, which the tests expect back in `turns`.
 */
const user = (cp: string, more = {}): ChatMessage => ({ role: 'user', text: cp, tools: [], cp, ...more });
const answer = (tools: ToolCall[], more = {}): ChatMessage => ({ role: 'assistant', text: '', tools, ...more });
const call = (id: string, name: string, more = {}): ToolCall => ({ id, name, status: 'ok', ...more });
/**
 * Input and cache reads add up to the 10,000 tokens that the usage lines show.
 */
const usage: Usage = { input: 1000, cacheRead: 9000, cacheWrite: 0, output: 5, calls: 1, cost: 0 };

// The subscriptions and caches belong to the module and would outlive a test.
afterEach(stopPanelSources);

// `x` gains one line in the first turn, then gains one and loses one in the second: added 2,
// removed 1, and still of kind `add`. The failed edit leaves no trace, `y` has no diff and so no
// counts, and `z`, known only from `changed`, comes last without turns.
test('the changes of a file are merged over turns', () => {
  const messages = [
    user('t1'),
    answer([call('a', 'write_file', { kvr: { diff: '--- /dev/null\n+++ b/x\n@@ -0,0 +1 @@\n+1' } })]),
    user('t2'),
    answer([call('b', 'edit_file', { kvr: { diff: '--- a/x\n+++ b/x\n@@ -1 +1 @@\n-1\n+2' } })]),
    answer([call('c', 'edit_file', { path: 'y' }), call('d', 'edit_file', { path: 'refused', status: 'err' })]),
  ];
  expect(chatFileTouches({ messages, root: '/p', changed: ['/p/z'] })).toEqual([
    { path: '/p/y', turns: ['t2'], tools: ['c'] },
    { path: '/p/x', turns: ['t1', 't2'], tools: ['a', 'b'], kind: 'add', added: 2, removed: 1 },
    { path: '/p/z', turns: [], tools: [] },
  ]);
});

// `x` is read in message 0 and again by a subagent in message 1 under its absolute path, yet
// appears once with message 0. The failed read is missing. Among the outputs, `out.md` keeps the
// message that wrote it although a later one links to it, while the path leading out of the
// project and the one behind the open code fence are left out.
test('outputs and sources are listed once, with their first message, the latest message first', () => {
  const read = (id: string, path: string, more = {}) => call(id, 'read_file', { path, ...more });
  const messages = [
    answer([read('a', 'x'), read('b', 'gone', { status: 'err' }), call('w', 'write_file', { path: 'out.md' })]),
    answer([call('t', 'task', { sub: { tools: [read('c', '/p/x'), read('d', 'y')] } })], {
      text: '![](<a b.png> "t") [o](out.md) `../far.md` ```\n`code.md`',
    }),
  ];
  const { outputs, sources } = chatOutputsAndSources('k', { messages, project: '/p' });
  expect(sources.map(({ path, msg }) => `${msg} ${path}`)).toEqual(['1 /p/y', '0 /p/x']);
  expect(outputs.map(({ path, msg, kind }) => `${msg} ${kind} ${path}`)).toEqual([
    '1 image /p/a b.png',
    '0 file /p/out.md',
  ]);
});

test('the panel model and its parts stay the same objects until they change', () => {
  const first = answer([call('a', 'edit_file', { path: '/x' })]);
  patchSession('.vibe::a', { messages: [first, answer([], { text: 'So' })] });
  const model = chatPanelModel('.vibe::a');
  // The session is a new object and the model is built again, but no part differs, so the very
  // same model must come back.
  patchSession('.vibe::a', { messages: [first, answer([], { text: 'So far' })] });
  expect(chatPanelModel('.vibe::a')).toBe(model);

  const remove = registerPanelProvider({ outputs: () => [{ id: 'b', kind: 'board' }] });
  // Both messages offer this output under the same identity; it is listed once, with message 0.
  expect(chatPanelModel('.vibe::a').outputs).toEqual([{ id: 'b', kind: 'board', msg: 0, at: 0 }]);
  // Only the outputs differ, so the new model still holds the former `changes` object.
  expect(chatPanelModel('.vibe::a').changes).toBe(model.changes);
  remove();
  expect(chatPanelModel('.vibe::a').outputs).toEqual([]);
});

test('the context is measured against the window, and usage counts subagents in', () => {
  // 170,000 of 200,000 gives 0.85, taken from the answer even though a user message without `ctx`
  // follows it. The input total of 2000 is 1000 from the answer and 1000 from its subagent.
  const messages = [answer([call('t', 'task', { sub: { tools: [], usage } })], { usage, ctx: 170_000 }), user('t')];
  expect(chatContextUsage({ messages, ctxCap: 200_000 })).toMatchObject({
    part: 0.85,
    high: true,
    total: { input: 2000 },
  });
  // 170 times the window is still reported as 1.
  expect(chatContextUsage({ messages, ctxCap: 1000 }).part).toBe(1);
  expect(chatContextUsage({ messages: [], ctxCap: 9 })).toEqual({
    used: 0,
    window: 9,
    part: 0,
    high: false,
    source: 'none',
  });

  // The network line is expected to name only `native`: neither the zero counts nor `node` appear
  // in it. The loss of 12,345 tokens is shortened to 12.3k.
  const metrics = { cacheBreaks: 1, breakLossTok: 12_345, net: { web: 0, native: 2, mixed: 0, node: 3, failMs: 0 } };
  expect(usageDetailLines({ ...usage, cost: 0.5, subscription: true }, undefined, metrics)).toEqual([
    '输入 10,000 token（其中缓存命中 9,000）',
    '输出 5 token',
    '请求模型 1 次',
    '断缓存 1 次 · 多花约 12.3k Token',
    '网络 native 2',
    '按 API 价格约 $0.50（账号登录的订阅不另收费）',
  ]);
});

test('estimated tokens are scaled so that they add up to the real count', () => {
  const estimate = { system: 1, tools: 1, messages: 1, total: 3 };
  const breakdown: ContextBreakdown = { live: true, system: { text: '', tokens: 1 }, tools: [], items: [], estimate };
  // Each third of 100 rounds to 33, and the token left over goes to the messages, making 34.
  expect(scaleContextTokens(breakdown, 100).estimate).toEqual({ system: 33, tools: 33, messages: 34, total: 100 });
  // With a real count of 0 there is nothing to scale to, so the same object comes back.
  expect(scaleContextTokens(breakdown, 0)).toBe(breakdown);
});

test('a workflow names its phases and the one to come', () => {
  const entries = [
    { phase: 'read', status: 'done', label: 'a' },
    { phase: 'read', status: 'failed', label: 'c' },
    { status: 'running', label: 'b' },
  ];
  const progress = workflowProgress({ script: 'phase("read"); phase(\'write\')', state: 'running', entries });
  // The entry without a phase falls under an empty name, listed first. In `read` the failed entry
  // counts towards the total but not as done; `write` is known only from the script, so it has no
  // entries and is the next one.
  expect(progress.phases?.map(({ name, done, total }) => `${name} ${done}/${total}`)).toEqual([
    ' 0/1',
    'read 1/2',
    'write 0/0',
  ]);
  expect(progress).toMatchObject({ next: 'write', childRunning: 1, childDone: 1 });
  expect(workflowProgress({})).toEqual({});
});

test('a conversation becomes one markdown document', () => {
  const messages = [
    user(' ', { files: ['uploads/a.pdf'] }),
    answer([call('a', 'bash', { detail: 'echo `a`' })], { text: 'One\n\n\n\n```\ntwo ', error: 'Broke\nbadly' }),
    user('go on', { auto: 'wake' }),
    answer([call('w', 'show_widget', { widget: { v: 1, id: 'w_1', title: 'Rain', fallback: 'May is\nwet.' } })], {
      text: '',
    }),
  ];
  // A blank message shows just its file's name. Extra empty lines shrink to one, the open code
  // fence is closed, a command containing backticks gets double ones, and only the first line of
  // the error is kept.
  expect(transcriptMarkdown('T', messages, 'Q')).toBe(
    '# T\n\n> Q\n\n## 我\n\n- a.pdf\n\n## AI\n\nOne\n\n```\ntwo\n```\n\n- 运行命令 `` echo `a` ``\n\n> Broke\n\n## 定时唤醒\n\ngo on\n\n## AI\n\n- 显示组件 **Rain** May is wet.\n',
  );
});
