/*
 * Pins down what the thread makes of raw agent output: where calls and widgets cut a message, how
 * calls are labelled and timed, which links are found, and how terminal output reads as plain
 * text. Most expectations are exact texts, so a changed wording or order fails here. The cases
 * lean on awkward input, such as offsets past the end, markers without a call and sequences that
 * are cut off.
 */
import { widgetMarker } from '@lumivane/ai/widgets';
import { plainTerminalText } from '@lumivane/core/text';
import { expect, test } from 'vitest';
import type { ToolCall } from '../../chat/index.ts';
import { linksFromText, linksFromToolOutput } from '../links.ts';
import { messageSegments } from '../segments.ts';
import { toolDoneLabel, toolFate, toolGroupLabel, toolRunningLabel, toolTimingParts } from './labels.ts';

/**
 * A finished call unless `more` says otherwise. The id is the name, so tests that need to tell
 * calls apart must pass their own ids.
 */
const call = (name: string, more: Partial<ToolCall> = {}): ToolCall => ({ id: name, name, status: 'ok', ...more });

// Calls with only line breaks between them share one group. An offset of 99 in a text of two
// characters counts as its end, and a call whose offset lies before the previous one's joins that
// group instead of cutting the text again.
test.each<[string, number[], boolean, string[]]>([
  ['', [0, 0], true, ['think:0,1']],
  ['a\n\n\n\n', [1, 5], false, ['a', 'p0:0,1']],
  ['ab', [1, 99], true, ['think:', 'a', 'p0:0', 'b', 'p1:1']],
  ['ab', [2, 1], false, ['ab', 'p0:0,1']],
])('the text %j with calls at %j is cut where they ran', (text, offsets, think, expected) => {
  const tools = offsets.map((at, id) => call('bash', { id: String(id), at }));
  // A group is written as its key and the ids of its chips, so `p0:0,1` is one group holding both
  // calls.
  const shown = messageSegments({ text, tools, think }).map((segment) =>
    segment.type === 'proc' ? `${segment.key}:${segment.chips.map(({ id }) => id)}` : 'text' in segment && segment.text,
  );
  expect(shown).toEqual(expected);
});

test('a widget stands at its marker; a refused one is a failed call, and no marker is shown', () => {
  const shown = (id: string, err?: string) =>
    call('show_widget', { id, widget: { v: 1, id, title: '', fallback: '', err } });
  // The last marker names a widget that no call made; it has to vanish without leaving a segment
  // or its raw text.
  const text = `a${widgetMarker('w_1')}b${widgetMarker('w_2')}c${widgetMarker('w_gone')}`;
  const segments = messageSegments({ text, tools: [shown('w_1'), shown('w_2', 'wrong')] });
  expect(segments.map((segment) => (segment.type === 'text' ? segment.text : segment.type))).toEqual([
    'a',
    'widget',
    'b',
    'proc',
    'c',
  ]);
});

test.each<[string | undefined, Partial<ToolCall>, boolean?]>([
  [undefined, {}],
  [undefined, { status: 'run' }],
  // Its exit code stands there.
  [undefined, { status: 'err', kvr: { exit: 1 } }],
  ['出错', { status: 'err' }],
  ['没有做', { status: 'err', withheld: 'refused' }],
  ['等你回答', { status: 'run' }, true],
])('says %j of a call with %j', (fate, more, waiting = false) =>
  expect(toolFate(call('bash', more), waiting)).toBe(fate),
);

test('labels say what a call does, did, and what a row of them did', () => {
  const created = call('write_file', { detail: 'src/a.ts', kvr: { diff: '--- /dev/null\n+++ b/src/a.ts' } });
  // The finished `grep` comes after the running `read_file`, so the expected label shows that the
  // last running step is chosen, not simply the last one.
  const steps = [call('read_file', { detail: 'x/y.md', status: 'run' }), call('grep')];
  expect([
    toolRunningLabel(call('task', { detail: '查一下', sub: { tools: steps } })),
    toolRunningLabel(call('mcp__git__log')),
    toolRunningLabel(call('workflow', { detail: 'd', wf: { title: 'T', phase: 'P' } as ToolCall['wf'] })),
    toolDoneLabel(created),
    toolDoneLabel(call('constructor')),
    toolGroupLabel('write', [created]),
    toolGroupLabel('write', [created, call('write_file')]),
    toolGroupLabel('edit', [call('edit_file', { detail: 'src/a.ts' }), call('edit_file', { detail: 'src/a.ts' })]),
    toolGroupLabel('run', [call('bash', { detail: 'ls' })]),
    toolGroupLabel('search', [call('web_search')]),
    toolGroupLabel('note', [call('create_card'), call('create_card')]),
  ]).toEqual([
    '子 agent：查一下 · 正在读取 y.md',
    '正在调用 git · log',
    'Ruzov Azir：T · P',
    '已创建',
    'constructor',
    '已创建 a.ts',
    '已写入 2 个文件',
    '已修改 a.ts',
    '已运行 1 个命令',
    '已搜索 1 次网页',
    '已创建卡片（仅提议） 2 次',
  ]);
  // One span alone gets no total, and the time to the first token stands inside the model's part.
  expect(toolTimingParts({ model: 1200, ttft: 300 })).toEqual(['模型 1.2 秒（首字 300 毫秒）']);
  // 1000 and 500 make the total of 1.5 seconds; 99 for the interface is just under the limit of
  // 100 and is left out.
  expect(toolTimingParts({ model: 1000, tool: 500, ui: 99 })).toEqual(['共 1.5 秒', '模型 1 秒', '工具 500 毫秒']);
});

test('links are found once each, with their titles, and not in code', () => {
  const output =
    'https://d.test. https://a.test [A](https://a.test)\nTitle: C\nURL: https://c.test\n{"url":"https://b.test", "title":"B"} http://[';
  expect(linksFromToolOutput(output)).toEqual([
    { url: 'https://a.test', title: 'A' },
    { url: 'https://b.test', title: 'B' },
    { url: 'https://c.test', title: 'C' },
    { url: 'https://d.test' },
  ]);
  expect(linksFromToolOutput(output, 2)).toHaveLength(2);
  // The fence is never closed, yet what follows it still counts as code. The Chinese full stop has
  // to end the address before it.
  const text = '见 https://b.test。`https://no.test` [A](https://a.test) ```\nhttps://no.test';
  expect(linksFromText(text)).toEqual([{ url: 'https://a.test', title: 'A' }, { url: 'https://b.test' }]);
});

// A lone carriage return goes back to the start of the line and overwrites only as far as the new
// text reaches, hence `Xbc`; before a line feed it is just part of the line end. Erase codes
// remove the rest, and an unfinished sequence at the end is dropped.
test.each([
  ['\x1b[1;31mred\x1b[0m \x1b[38;2;1;2;3m绿\x1b[m', 'red 绿'],
  ['10%\r50%\r100%\r\ndone\r\n', '100%\ndone\n'],
  ['a long state\r\x1b[Kok', 'ok'],
  ['waiting\x1b[2K\x1b[1Gok', 'ok'],
  ['abc\rX', 'Xbc'],
  ['spin |\b/\b-', 'spin -'],
  ['\x1b]0;title\x07\x1b]8;;https://a.test\x1b\\link\x1b]8;;\x1b\\\x1b(B\x07', 'link'],
  ['cut \x1b[3', 'cut '],
])('the output %j reads %j', (output, plain) => expect(plainTerminalText(output)).toBe(plain));
