/*
 * Checks that a neutral history survives the way into a Claude Code session file and back. Two
 * tests drive the real program against a scripted model: one resumes and forks a written session
 * and looks at the request that reaches the model, the other reads a session recorded live. The
 * remaining two build their rows by hand and pin the counts of what is lost, the detection of
 * branches, the timestamps and the version lookup.
 */
import { readdirSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, it } from 'vitest';
import { gate } from '../../../../tests/harness/fake-model.ts';
import { folderWith } from '../../../../tests/harness/folder.ts';
import { claudeCode, openShellChat } from '../../../../tests/harness/shell-chat.ts';
import type { HistoryItem, HistoryRead } from '../history/index.ts';
import { claudeHistory } from './claude-history.ts';
import { buildClaudeRows, writeClaudeSession } from './claude-writer.ts';
import { parseJsonl } from './rows.ts';

const LONG = { timeout: 180_000 };
const PIXEL =
  'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg==';

const user = (text: string, more = {}): HistoryItem => ({ kind: 'user', text, ...more });
const ran = (id: string, command: string, cwd: string, text: string, more = {}): HistoryItem[] => [
  { kind: 'call', id, tool: 'exec_command', shell: { command, cwd } },
  { kind: 'result', id, text, ...more },
];
/**
 * Flattens a history to one string per item, so that order and kind can be compared at a glance. A
 * call shows its command, or its tool's name when it has none.
 */
const lines = ({ items }: HistoryRead) =>
  items.map((item) => `${item.kind} ${item.kind === 'call' ? (item.shell?.command ?? item.tool) : item.text}`);

it('writes a session that the real Claude Code resumes and forks', LONG, async (test) => {
  const chat = await openShellChat(test, claudeCode);
  const { adapter, deps, model } = chat;
  const root = join(chat.home, 'link');
  // The chat's folder is reached through a link, so a command whose folder is given as the link
  // must still count as run in the root and get no `cd`.
  symlinkSync(chat.root, root);
  // The first two call ids both clean to `toolu_a_b`, and the third ends like a numbered copy of
  // it. The result for `nobody` has no call, and the second image is no data URL.
  const items: HistoryItem[] = [
    { kind: 'assistant', text: 'WELCOME' },
    user('ALPHA', { images: [PIXEL, 'file:///a.png'] }),
    ...ran('a.b', 'echo BETA', root, 'GAMMA'),
    ...ran('a/b', 'false', "/it's", 'DELTA', { isError: true }),
    ...ran('a_b_7', 'true', root, 'THETA'),
    { kind: 'result', id: 'nobody', text: 'ORPHAN' },
    { kind: 'assistant', text: 'EPSILON' },
  ];
  const written = await adapter.injectHistory!(deps, { ...chat.target(), root, items });
  const { session, file = '' } = written;
  // Ten rows: the leading note, WELCOME, ALPHA, three calls with their three results, and EPSILON.
  // The orphaned result writes none.
  expect(written).toMatchObject({ mode: 'file', lines: 10, bytes: statSync(file).size, version: '2.1.330' });
  // The folder holds the session alone, so no temporary file stays behind, and only its owner may
  // read it.
  expect([readdirSync(dirname(file)), statSync(file).mode & 0o777]).toEqual([[`${session}.jsonl`], 0o600]);
  const target = { ...chat.target(), session };
  expect((await adapter.readHistory!(deps, target)).items).toEqual(written.read!.items);
  await expect(adapter.injectHistory!(deps, { ...target, items })).rejects.toThrow('不能往已有会话里追加');
  const fork = (await adapter.fork!(deps, target)).session;

  model.always('ZETA');
  // The fork takes its turn first, while the session it came from still ends with EPSILON. Both
  // requests must then carry the same words.
  for (const each of [fork, session]) {
    await chat.turn('Go on', { session: each, strictResume: true });
    const { messages } = model.requests.at(-1)!.body;
    expect(JSON.stringify(messages).match(/WELCOME|ALPHA|BETA|GAMMA|DELTA|THETA|ORPHAN|EPSILON|Go on/g)).toEqual([
      'WELCOME',
      'ALPHA',
      'BETA',
      'GAMMA',
      'DELTA',
      'THETA',
      'EPSILON',
      'Go on',
    ]);
    // Three distinct ids show that the clashing ones were kept apart and that no result was lost
    // on the way to the model.
    expect(new Set(messages.flatMap((message) => message.tool_call_id ?? [])).size).toBe(3);
  }
  const history = await adapter.readHistory!(deps, target);
  expect(lines(history)).toEqual([
    ...['user [Earlier conversation transferred from another harness]', 'assistant WELCOME', 'user ALPHA'],
    ...['call echo BETA', 'result GAMMA', "call cd '/it'\\''s' && false", 'result DELTA'],
    ...['call true', 'result THETA', 'assistant EPSILON', 'user Go on', 'assistant ZETA'],
  ]);
  // Item 2 is ALPHA, which keeps the embedded picture only, and item 6 is DELTA, the failed
  // command's result.
  expect([history.items[2], history.items[6]]).toMatchObject([{ images: [PIXEL] }, { isError: true }]);
});

it('reads a real session with calls side by side, an interjection and a Stop', LONG, async (test) => {
  const files = { 'project/a.txt': 'one', 'project/b.txt': 'two' };
  const chat = await openShellChat(test, claudeCode, { level: 'bypass', files });
  const { adapter, deps, model, root } = chat;
  const read = (session = chat.state.session) => adapter.readHistory!(deps, { ...chat.target(), session });
  const tools = ['a.txt', 'b.txt'].map((name) => ({ name: 'Read', args: { file_path: join(root, name) } }));
  // The command blocks until the file `go` exists, which gives the test time to send BETA while
  // the tool is still running.
  const wait = 'until [ -e go ]; do sleep 0.1; done; sleep 1; echo gone';
  // One reply for each request, counted from 0: two reads side by side, the waiting command, the
  // end of the first turn, a reply held back for GAMMA, and the answer to DELTA.
  model.reply({ thinking: 'Hm', tools }, claudeCode.run(wait), 'Done', { after: gate() }, 'Back');
  const first = chat.send('ALPHA');
  await chat.started('sleep 0.1');
  await first.ctl.steer!('BETA');
  writeFileSync(join(root, 'go'), '');
  await first.ended;
  const stopped = chat.send('GAMMA');
  // Request 3 is GAMMA's. Waiting for it makes sure that the stop hits a turn that has already
  // reached the model.
  await model.request(3);
  stopped.ctl.abort!();
  await stopped.ended;
  await chat.turn('DELTA');

  const history = await read();
  // The two reads run side by side, so their results are accepted in either order.
  const results = Array(2).fill(expect.stringMatching(/^result .*(one|two)/));
  const turn = [
    'user ALPHA',
    'call Read',
    'call Read',
    ...results,
    `call ${wait}`,
    'result gone',
    'user BETA',
    'assistant Done',
  ];
  expect(lines(history)).toEqual([...turn, 'user GAMMA', 'user DELTA', 'assistant Back']);
  expect(history).toMatchObject({ dropped: { thinking: 1 }, meta: { version: '2.1.330', cwd: root } });
  // Calls side by side fork the tree of rows, and this must not be taken for a branch of the
  // conversation.
  expect(history.meta.branched).toBeUndefined();
  const { session } = chat.state;
  // A position behind the id cuts the reading at the head of the first turn, so GAMMA and what
  // follows are gone.
  expect(lines(await read(`${session}@${first.of('harness_head').at(-1)!.head}`))).toEqual(turn);
  await expect(read(`${session}@nowhere`)).rejects.toThrow('找不到这一轮的位置');
  for (const wrong of ['../etc', 'no-such-session']) await expect(read(wrong)).rejects.toThrow('找不到这段会话');
});

it('counts what it leaves behind, and tells a branch from a compaction', () => {
  const row = (type: string, uuid: string, parentUuid: string | null, content: unknown, flags = {}) =>
    JSON.stringify({ type, uuid, parentUuid, message: { content }, ...flags });
  const image = { type: 'image', source: { type: 'url' } };
  // `old` stands before the summary and has no link to it. `echo` is a command without an answer,
  // so it counts as injected together with `meta`. `report` is the one sidechain loss, because
  // `sub` lies off the chain and is not read. The two lost images are the one in `u` and the one
  // inside the orphaned result.
  const rows = [
    row('user', 'old', null, 'Before'),
    row('user', 'sum', null, 'Summary', { isCompactSummary: true }),
    row('user', 'echo', 'sum', '<command-name>/compact</command-name>'),
    row('user', 'meta', 'echo', 'Injected', { isMeta: true }),
    row('user', 'report', 'meta', '<task-notification>\n<result>Found</result>'),
    row('user', 'u', 'report', [{ type: 'text', text: 'Look' }, image]),
    row('assistant', 'sub', 'u', 'Subagent', { isSidechain: true }),
    row('user', 'orphan', 'u', [{ type: 'tool_result', tool_use_id: 'x', content: [image] }]),
    row('assistant', 'a', 'orphan', 'First'),
  ];
  const history = claudeHistory(parseJsonl(Buffer.from(rows.join('\n'))));
  expect(lines(history)).toEqual(['user Summary', 'user Look', 'assistant First']);
  expect(history.dropped).toMatchObject({ injected: 2, sidechain: 1, orphanResults: 1, imagesDropped: 2 });
  expect(history.meta).toEqual({ turns: 1, compactedSession: true });
  // The new last row hangs on `u`, which leaves the reply `a` off the chain but behind the
  // summary: that is a branch, while `old` is not.
  const resent = claudeHistory(parseJsonl(Buffer.from([...rows, row('assistant', 'b', 'u', 'Second')].join('\n'))));
  expect([lines(resent).at(-1), resent.meta.branched]).toEqual(['assistant Second', true]);
});

it('stamps rows with rising times and a real version, and refuses what Claude Code would', async () => {
  const items = [5000, 5000, undefined, 10, 9000.9].map((at) => user(' ', { at }));
  const rows = [...buildClaudeRows(items, { cwd: '/x', sessionId: 's', now: 1 })];
  // A time that does not rise becomes the one before plus 1 ms: 5000 turns into 5001, the missing
  // one into 5002, and 10 into 5003. 9000.9 is cut to 9000.
  expect(rows.map(({ timestamp }) => Date.parse(String(timestamp)))).toEqual([5000, 5001, 5002, 5003, 9000]);
  expect(rows[0]).toMatchObject({ message: { content: '[Empty message]' } });

  const configDir = folderWith({ 'projects/p/real.jsonl': 'cut {\n{"version":"2.0.7"}\n' });
  const write = (items: HistoryItem[], version?: string) =>
    writeClaudeSession({ configDir, root: '/x', items, version });
  await expect(write([])).rejects.toThrow('没有可转接的内容');
  await expect(write([user('A'), { kind: 'call', id: '1', tool: 'Read' }])).rejects.toThrow('没降级');
  // Both refusals come before anything is written, so no folder for `/x` has appeared.
  expect(readdirSync(join(configDir, 'projects'))).toEqual(['p']);
  await write(items, '9.9.9');
  // The session just written is newer and says 9.9.9, but its rows carry the transfer's own mark.
  // The lookup passes over it and takes 2.0.7 from the real one, whose broken first line does no
  // harm.
  expect((await write(items)).version).toBe('2.0.7');
});
