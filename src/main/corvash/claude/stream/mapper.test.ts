// What the real Claude Code can't be made to write, or not at a chosen moment.
import { readFileSync } from 'node:fs';
import type { KvEvent } from '@lumivane/core/channels';
import type { JsonRecord } from '@lumivane/core/formats';
import { expect, it } from 'vitest';
import { folderWith } from '../../../../../tests/harness/folder.ts';
import { setImageStash } from '../../media/index.ts';
import { createClaudeMapper } from './mapper.ts';

/**
 * Each call makes its own mapper, so no session, open card or rate limit carries over between
 * cases. `feed` is called without `pendingInput`, which therefore stays false throughout.
 */
function mapped(...lines: JsonRecord[]): KvEvent[] {
  const events: KvEvent[] = [];
  const mapper = createClaudeMapper((event) => events.push(event));
  for (const line of lines) mapper.feed(line);
  return events;
}

const stream = (event: object, parent_tool_use_id?: string) => ({ type: 'stream_event', event, parent_tool_use_id });
const begin = (id: string, parent?: string) => stream({ type: 'message_start', message: { id } }, parent);
/**
 * Every piece carries index 0. The mapper finds a widget by that index, so a block that is to
 * receive pieces must be started at index 0 as well.
 */
const piece = (delta: object, parent?: string) => stream({ type: 'content_block_delta', index: 0, delta }, parent);
const text = (words: string, parent?: string) => piece({ type: 'text_delta', text: words }, parent);
const whole = (id: string, ...content: object[]) => ({ type: 'assistant', message: { id, content } });
const system = (subtype: string, fields: object) => ({ type: 'system', subtype, ...fields });
/**
 * The result names its call only by the id `t`, so the call has to come first: name and input are
 * looked up from it.
 */
const used = (name: string, input: object, content: unknown, tool_use_result?: object) => [
  whole('m', { type: 'tool_use', id: 't', name, input }),
  { type: 'user', message: { content: [{ type: 'tool_result', tool_use_id: 't', content }] }, tool_use_result },
];

it('takes malformed lines for nothing', () => {
  const lines = [{ type: 'user', message: 'a' }, { type: 'assistant' }, { type: 'stream_event' }, { type: 7 }];
  // A `tool_use` without an id opens no card, since no result could be matched to it.
  expect(mapped(...lines, whole('m', { type: 'tool_use' }), system('task_started', {}))).toEqual([]);
});

it('keeps the main thread apart from a subagent, and says each text once', () => {
  const said = (id: string, words: string) => whole(id, { type: 'text', text: words });
  // The subagent's `message_start` is kept under its own parent, so `好` still belongs to `m1`. The
  // whole `m1` is dropped because its pieces were sent; `m2` had none, so it is said in full.
  expect(
    mapped(
      begin('m1'),
      text('你'),
      begin('s', 'p'),
      text('ghp_0123456789', 'p'),
      text('好'),
      said('m1', '你好'),
      said('m2', '再见'),
    ),
  ).toEqual([
    { type: 'delta', text: '你', itemId: 'm1' },
    { type: 'sub', parent: 'p', ev: { type: 'delta', text: '***' } },
    { type: 'delta', text: '好', itemId: 'm1' },
    { type: 'delta', text: '再见', itemId: 'm2' },
  ]);
});

it('previews a widget once its title is whole, then every 400 characters', () => {
  const content_block = { type: 'tool_use', id: 'w', name: 'mcp__lumivane_kvr1a__show_widget' };
  // The first piece leaves the title's quote open, so nothing is sent. The second closes it at 24
  // characters and gives the first preview. `a` adds 1, too few; the 400 more make 401 since that
  // preview and give the second. The block's stop sends the last with `done`.
  const pieces = ['{"title":"复利', '定投","html":"', 'a', 'b'.repeat(400), '"}'];
  const events = mapped(
    stream({ type: 'content_block_start', index: 0, content_block }),
    ...pieces.map((partial_json) => piece({ type: 'input_json_delta', partial_json })),
    stream({ type: 'content_block_stop', index: 0 }),
  );
  expect(events).toMatchObject([
    { id: 'w', args: { title: '复利定投' } },
    { args: { html: `a${pieces[3]}` } },
    { done: true },
  ]);
});

it.each([
  [
    'Edit',
    { old_string: 'a', new_string: 'b' },
    { structuredPatch: [{ oldStart: 7, newStart: 7, lines: ['-x', '+y'] }] },
    '@@ -7,1 +7,1 @@\n-x\n+y',
  ],
  ['Edit', { old_string: 'a', new_string: 'b' }, { structuredPatch: [] }, '-a\n+b'],
  ['MultiEdit', { edits: [{ old_string: 'a', new_string: 'a' }, { new_string: 'c' }] }, {}, '+c'],
])('gives the diff of %s, and the page that it changed (%#)', (name, input, result, diff) => {
  // The `tool_start` is skipped. `Updated` must not turn up as output, because a call that has a
  // diff ends without any.
  const [, ...events] = mapped(...used(name, { file_path: '/p/a.html', ...input }, 'Updated', result));
  expect(events).toEqual([
    { type: 'tool_result', id: 't', name: 'edit_file', diff: expect.stringContaining(diff) },
    { type: 'tool_end', id: 't', name: 'edit_file', isError: false, media: ['/p/a.html'] },
  ]);
});

it('gives a picture as a path, and nothing of a file that was read', () => {
  // The stash needs its folder before the lines are fed, as the mapper writes the picture while it
  // handles the result.
  setImageStash(folderWith());
  const content = [
    { type: 'text', text: 'Words' },
    { type: 'image', source: { type: 'base64', media_type: 'image/png', data: btoa('picture') } },
  ];
  // Neither call yields a diff, so index 1 is the `tool_end`. `/else/a.png` is never opened: the
  // bytes are read back from the stashed copy.
  const ends = ['Read', 'mcp__a__shot'].map((name) => mapped(...used(name, { file_path: '/else/a.png' }, content))[1]);
  expect(ends.map((end) => end?.type === 'tool_end' && [end.output, readFileSync(end.media![0]!, 'utf8')])).toEqual([
    [undefined, 'picture'],
    ['Words', 'picture'],
  ]);
});

/**
 * The window is rejected whatever the overall `status` says, so the cases can show that only the
 * overall one decides. `resetsAt` is in seconds here and comes out in milliseconds: 2e9 becomes
 * 2e12.
 */
const limit = (status: string, window: string) => ({
  type: 'rate_limit_event',
  rate_limit_info: { status, unifiedWindows: { [window]: { status: 'rejected', resetsAt: 2e9 } } },
});
const failure = { type: 'result', is_error: true, result: 'boom' };

// In the second case the allowed event clears the earlier rejection, and the repeated result is
// ignored because the reply is already finished. `aborted_streaming` is an interruption only after
// `expectInterrupt`, which is not called here, while `aborted_tools` is one regardless.
it.each([
  [[limit('rejected', 'five_hour'), failure], [{ kind: 'usage_limit', resetsAt: 2e12 }]],
  [
    [limit('rejected', 'five_hour'), limit('allowed', 'overage'), failure, failure],
    [{ kind: 'other', message: 'boom' }],
  ],
  [[{ type: 'result', subtype: 'success', terminal_reason: 'budget_exhausted' }], [{ kind: 'other' }]],
  [[{ ...failure, terminal_reason: 'aborted_streaming' }], [{ kind: 'other' }]],
  [[{ ...failure, terminal_reason: 'aborted_tools' }], []],
])('tells a failure by what came before it (%#)', (lines, errors) =>
  expect(mapped(...lines).filter(({ type }) => type === 'error')).toMatchObject(errors),
);

// The empty list only marks `b` as gone. `init` then settles it, as `feed` does not do so on other
// system lines, and the late `failed` changes nothing.
it('settles a background task whose notification is lost, and only once', () => {
  const events = mapped(
    system('task_started', { task_id: 'b', is_backgrounded: true, command: 'serve TOKEN=1' }),
    system('background_tasks_changed', { tasks: [] }),
    system('init', {}),
    system('task_notification', { task_id: 'b', status: 'failed' }),
  );
  expect(events).toMatchObject([
    { type: 'tool_start', id: 'bg-b' },
    { tasks: [{ id: 'b', text: 'serve TOKEN=***' }] },
    { type: 'tool_end', id: 'bg-b', isError: false },
    { tasks: [] },
  ]);
});
