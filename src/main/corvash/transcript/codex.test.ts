/*
 * Checks the reading and writing of Codex threads mostly from end to end. Small helpers build
 * rows, which are laid out as JSON lines in a folder given as `CODEX_HOME` and read back through
 * `readCodexHistoryFile`, so that finding files, unpacking, following bases and folding rows run
 * together. The script parser and the choice of provider are called directly. The writer is tested
 * against the reader: what it reports of a new file has to match what reading that file gives.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { zstdCompressSync } from 'node:zlib';
import { expect, it } from 'vitest';
import { folderWith } from '../../../../tests/harness/folder.ts';
import type { HistoryItem } from '../history/index.ts';
import { parseExecJs } from './codex-commands.ts';
import { readCodexHistoryFile } from './codex-reading.ts';
import { providerFromToml, writeCodexRollout } from './codex-writer.ts';

/**
 * The finder accepts ids of 8 to 64 word characters and hyphens, so shorter ones would not be
 * looked for at all. The segments' ids further down have just 8.
 */
const THREAD = '0000000a-0000';
/**
 * Plain files are found only three folders deep, and only if their name begins with `rollout-`.
 */
const DAY = 'sessions/2026/11/20/rollout-t';

const row = (type: string, payload: object) => ({ type, payload });
const item = (payload: object) => row('response_item', payload);
/**
 * Without `kinds` the member vanishes in `JSON.stringify`, and the message counts as the user's.
 */
const message = (role: string, text: string, kinds?: string[]) => ({
  ...{ type: 'message', role, content: [{ type: role === 'assistant' ? 'output_text' : 'input_text', text }] },
  internal_chat_message_metadata_passthrough: { content_item_kinds: kinds },
});
const said = (text: string) => item(message('user', text));
const script = (id: string, input: string) => item({ type: 'custom_tool_call', name: 'exec', call_id: id, input });
const output = (id: string, value: unknown) => item({ type: 'function_call_output', call_id: id, output: value });
/**
 * The command comes wrapped in a shell's argument list, and the reader unwraps it to the third
 * word. It then equals the command of a script that was read directly.
 */
const ran = (command: string) =>
  row('event_msg', {
    type: 'item_completed',
    item: {
      type: 'CommandExecution',
      command: ['/bin/zsh', '-lc', command],
      aggregated_output: 'Darwin',
      exit_code: 0,
    },
  });
/**
 * `first` sets the ordinal of the first row, so that a segment can go on counting where its base
 * stops.
 */
const jsonl = (rows: object[], first = 0) =>
  rows.map((each, index) => `${JSON.stringify({ ordinal: first + index, ...each })}\n`).join('');
const read = (files: Record<string, string | Uint8Array>, thread = THREAD) =>
  readCodexHistoryFile({ CODEX_HOME: folderWith(files) }, thread);
const readRows = (...rows: object[]) => read({ [`${DAY}-${THREAD}.jsonl`]: jsonl(rows) });
/**
 * Items without a text, such as calls, show up as `false`.
 */
const texts = ({ items }: { items: HistoryItem[] }) => items.map((each) => 'text' in each && each.text);

// The first three can be read: escapes, members to be skipped, and a template without a
// placeholder. The others give nothing, for a second call, a placeholder, a joined text, a
// computed value, a code point beyond the last one, and an open string.
it.each([
  ['{cmd: "echo \\"a\\"\\n\\x41\\u{1F600}"}', { cmd: 'echo "a"\nA😀' }],
  ["{ workdir: '/w', env: {a: ['}', 1]}, yield_time_ms: 5, 'cmd': 'ls', }", { cmd: 'ls', workdir: '/w' }],
  ['{cmd: `a\\`\nb`}', { cmd: 'a`\nb' }],
  ['{cmd: "a"}); tools.exec_command({cmd: "b"}', undefined],
  [`{cmd: \`$${'{name}'}\`}`, undefined],
  ['{cmd: "rm -r " + folder}', undefined],
  ['{cmd: make()}', undefined],
  ['{cmd: "\\u{110000}"}', undefined],
  ['{cmd: "open', undefined],
])('reads the command of the script %s', (argument, expected) =>
  expect(parseExecJs(`text(await tools.exec_command(${argument}))`)).toEqual(expected),
);

// The session's folder is `/p`, which shows up where a call names none. `type` in a case replaces
// the default `function_call`.
it.each<[object, object]>([
  [{ name: 'exec_command', arguments: '{"cmd":"ls","workdir":"/w"}' }, { shell: { command: 'ls', cwd: '/w' } }],
  [{ name: 'shell', arguments: '{"command":["bash","-lc","pwd"]}' }, { shell: { command: 'pwd', cwd: '/p' } }],
  [{ name: 'container.exec', arguments: '{"command":["echo","it\'s"]}' }, { shell: { command: "echo 'it'\\''s'" } }],
  [{ type: 'local_shell_call', action: { command: ['id'], working_directory: '/z' } }, { shell: { cwd: '/z' } }],
  [
    { name: 'pr', namespace: 'gh', arguments: '{' },
    { tool: 'gh.pr', input: { arguments: '{' } },
  ],
])('reads the call %j', async (call, expected) => {
  // The wrapped output has to lose its wrapping and become an error. The output for `zz` has no
  // call and is counted instead of kept.
  const failure = '{"output":"no","metadata":{"exit_code":1}}';
  const { items, dropped } = await readRows(
    ...[row('session_meta', { cwd: '/p' }), item({ type: 'function_call', call_id: 'a', ...call })],
    ...[output('a', failure), output('zz', '')],
  );
  expect(items).toMatchObject([expected, { kind: 'result', text: 'no', isError: true }]);
  expect(dropped.orphanResults).toBe(1);
});

it('takes the command of an unreadable script from its own event, never from that of another call', async () => {
  // The first block is the header that marks the failure; only `raw` may remain as text.
  const done = (id: string) => output(id, [{ text: 'Script failed\n' }, { text: 'raw' }]);
  // `make` is known from call `a`, so its event must not turn the patch into a command. `b` ran
  // one command and takes its text, output and success, though its own output said failed. `both`
  // ran two and stays a script. No folder is given, so `shell` holds the command alone.
  const { items } = await readRows(
    ...[script('a', 'tools.exec_command({cmd:"make"})'), done('a')],
    ...[script('patch', 'tools.apply_patch(text)'), ran('make'), done('patch')],
    ...[script('b', 'run(name)'), ran('uname'), done('b')],
    ...[script('both', 'run(names)'), ran('one'), ran('two')],
  );
  // The first two items are call `a` and its result, which are not at issue here.
  expect(items.slice(2)).toEqual([
    { kind: 'call', id: 'patch', tool: 'exec', input: { code: 'tools.apply_patch(text)' } },
    { kind: 'result', id: 'patch', text: 'raw', isError: true },
    { kind: 'call', id: 'b', tool: 'exec_command', shell: { command: 'uname' } },
    { kind: 'result', id: 'b', text: 'Darwin' },
    { kind: 'call', id: 'both', tool: 'exec', input: { code: 'run(names)' } },
  ]);
});

it('starts anew at each compaction, and leaves out what Codex said to itself', async () => {
  // Of these five only `Kept` survives: the developer's rules, the kind `goal.x` and the
  // environment text count as injected, and the compaction as an encrypted summary.
  const kept = [
    ...[message('developer', 'Rules'), message('user', 'Kept', ['user.text']), message('user', 'Ours', ['goal.x'])],
    ...[message('user', ' <environment_context>'), { type: 'compaction', encrypted_content: 'gAAA' }],
  ];
  const first = [said('Old'), item({ type: 'reasoning' }), row('compacted', { replacement_history: kept })];
  expect(texts(await readRows(...first))).toEqual(['Kept']);
  // The first compaction drops `Old` and the second drops `Kept`, hence 2. The summary is no turn,
  // which leaves `Later` as the only one.
  expect(await readRows(...first, row('compacted', { message: 'Summary' }), said('Later'))).toMatchObject({
    items: [{ text: 'Summary', tag: 'summary' }, { text: 'Later' }],
    dropped: { thinking: 1, injected: 3, encryptedSummaries: 1, compacted: 2 },
    meta: { turns: 1, compactions: 2 },
  });
});

it('takes what Codex showed only where the model was given no message', async () => {
  const shown = ['user_message', 'agent_message'].map((type) => row('event_msg', { type, message: type }));
  expect(texts(await readRows(...shown))).toEqual(['user_message', 'agent_message']);
  // The first event arrives before the message and is gathered, then discarded at the end. The
  // last one comes after it and is not gathered.
  expect(texts(await readRows(shown[0]!, said('Given'), shown[1]!))).toEqual(['Given']);
});

it('takes a picture without the tags around it, and counts a subagent’s report', async () => {
  // The tags come as text parts of their own. If they were not filtered, they would be joined to
  // `Look` by line breaks.
  const parts = ['Look', '<image name=[Image #1] path="/tmp/a.png">', '</image>'];
  const history = await readRows(
    item({ type: 'message', role: 'user', content: parts.map((text) => ({ type: 'input_text', text })) }),
    item({ type: 'agent_message', author: '/root/scout' }),
  );
  expect([texts(history), history.dropped.sidechain]).toEqual([['Look'], 1]);
});

it('follows rollbacks through compressed and archived files, and refuses a history with a hole', async () => {
  const based = (id: string, end: number) => ({ history_base: { thread_id: id, end_ordinal_exclusive: end } });
  // With three bytes to a character, this single row is longer than 600,000 bytes.
  const long = '长'.repeat(200_000);
  // Two frames in one file, as after appending to a compressed file; both have to be unpacked.
  // `Dropped` has the ordinal 2, the end that the segments name for this base.
  const frames = [jsonl([row('session_meta', {})]), jsonl([said(long), said('Dropped')], 1)];
  // The segment `0000000d` is the latest by its id, though `rollout-u` sorts after it by name. It
  // takes `0000000b` up to 4, which leaves out `Dropped too`, and that one takes the first file up
  // to 2. `0000000c` is not read.
  const segments = {
    [`archived_sessions/rollout-t-${THREAD}_0000000b.jsonl`]: jsonl(
      [row('session_meta', based(THREAD, 2)), said('Second'), said('Dropped too')],
      2,
    ),
    // After a journey westwards the later file has the earlier time in its name.
    [`sessions/2026/11/20/rollout-u-${THREAD}_0000000c.jsonl`]: jsonl([row('session_meta', based(THREAD, 2))], 2),
    [`${DAY}-${THREAD}_0000000d.jsonl`]: jsonl([row('session_meta', based('0000000b', 4)), said('Third')], 4),
  };
  const packed = Buffer.concat(frames.map((frame) => zstdCompressSync(frame)));
  const withBase = (base: Buffer) => read({ ...segments, [`${DAY}-${THREAD}.jsonl.zst`]: base });
  expect(texts(await withBase(packed))).toEqual([long, 'Second', 'Third']);
  // A file cut short must fail, not give the rows that could still be unpacked.
  await expect(withBase(packed.subarray(0, -9))).rejects.toThrow(/unexpected end/);
  // Without the compressed base the chain has a gap. The id in the next line fails the pattern for
  // threads, so no file is found for it.
  await expect(read(segments)).rejects.toThrow('早先的记录不见了');
  await expect(read(segments, '../x')).rejects.toThrow('找不到这段会话');
});

// In the fifth case the profile decides; `model_provider` under `tui` belongs to another table and
// has no say.
it.each([
  ['', 'openai'],
  ['model_provider = "ollama" # local', 'ollama'],
  ['model_provider = "mine"', undefined],
  ['model_provider = "mine"\nmodel_providers.mine = { name = "m" }', 'mine'],
  ['profile = "p"\n[profiles.p]\nmodel_provider = "lmstudio"\n[tui]\nmodel_provider = "x"', 'lmstudio'],
  ['not toml', undefined],
])('finds the provider of %j', (text, provider) => expect(providerFromToml(text)).toBe(provider));

// In the first case the message with a picture and `好` count as messages, so the events are
// ignored. In the second nothing passes as a message: one text looks injected and the other is
// blank. There the reader falls back on the events and still finds both.
it.each<HistoryItem[]>([
  [
    { kind: 'user', text: '<environment_context>' },
    { kind: 'result', id: 'none', text: 'No call' },
    { kind: 'call', id: 'a', tool: 'bash', shell: { command: 'ls', cwd: '/q' }, at: 5 },
    { kind: 'result', id: 'a', text: '{"output":"长😀\\n"}', at: 6 },
    { kind: 'user', text: ' ', images: ['data:image/png;base64,AAAA', 'file:///a.png'] },
    { kind: 'assistant', text: '' },
    { kind: 'assistant', text: '好' },
  ],
  [
    { kind: 'user', text: '# AGENTS.md instructions' },
    { kind: 'assistant', text: ' ' },
  ],
])('tells of a new file just what its reader finds in it', async (...items) => {
  const { file, read: written, session } = await writeCodexRollout({ root: '/p', items, home: folderWith({}) });
  const found = await readCodexHistoryFile({ CODEX_HOME: file.split('/sessions/')[0] }, session);
  // Guards the comparison below, which two empty histories would pass as well.
  expect(written.items.length).toBeGreaterThan(1);
  expect(found).toMatchObject(written);
});

it('writes distinct call ids that the service accepts, and nothing without a provider', async () => {
  // The sources differ only in the 71st character, which lies behind the cut at 64.
  const calls = ['a', 'b'].map((last): HistoryItem => {
    return { kind: 'call', id: `${'é'.repeat(70)}${last}`, tool: 'bash', shell: { command: 'ls' } };
  });
  const request = { root: '/p', items: [{ kind: 'user', text: 'Hi 你好' } as const, ...calls] };
  const { file } = await writeCodexRollout({ ...request, home: folderWith({}) });
  // `call_` plus 59 characters make the 64 that are allowed, and the set shows that the two ids
  // differ.
  expect(new Set(readFileSync(file, 'utf8').match(/"call_[\w-]{59}"/g)).size).toBe(2);
  // Here `config.toml` is a folder, so reading it fails with something other than a missing file,
  // and the default provider is not assumed.
  const home = folderWith({ 'config.toml/a': '' });
  await expect(writeCodexRollout({ ...request, home })).rejects.toMatchObject({ reason: 'provider' });
  expect(existsSync(join(home, 'sessions'))).toBe(false);
});
