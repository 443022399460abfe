/*
 * Checks the reading and the writing of a transcript, first apart and then against each other. The
 * first test feeds rows that each touch a rule of the reader and compares the items, the counters
 * and the meta. The second writes a history, looks at both forms and reads the transcript back, so
 * a change to one side that the other doesn't follow shows up here.
 */
import { expect, it } from 'vitest';
import type { HistoryItem } from '../../history/index.ts';
import { zazeduzChat, zazeduzHistory } from './index.ts';

const text = (words: string) => ({ type: 'text', text: words });
/**
 * Each call has the same id, as from a model that starts numbering anew in every reply.
 */
const call = (name: string, input: object) => ({ type: 'toolCall', id: 'call_0', name, arguments: input });

it('reads what was said and called, and counts the rest', () => {
  // The first result comes before any call and is an orphan. The blank text beside the thinking
  // block leaves no item and no count, and the bare string at the end is an unknown row.
  const transcript = [
    { role: 'system', content: 'rules' },
    { role: 'user', content: [text('so far'), text('go on')], lumivane: { summary: { text: 'so far' } } },
    { role: 'user', content: 'hurry', lumivane: { nudge: 'todo' } },
    { role: 'toolResult', toolCallId: 'call_0', content: 'too early' },
    { role: 'assistant', content: [{ type: 'thinking' }, text(' '), call('bash', { command: 'ls' })], timestamp: 7 },
    { role: 'toolResult', toolCallId: 'call_0', content: [text('no'), { type: 'image' }], isError: true },
    { role: 'assistant', content: [call('read_file', { path: 'a' })] },
    { role: 'toolResult', toolCallId: 'call_0', content: 'yes' },
    'stray',
  ];
  const { items, dropped, meta } = zazeduzHistory({ transcript, project: '/p' });
  // Four items stand before the second call, hence `call_0-4`, and its result follows it there.
  // Only the row with the first call has a timestamp, so only that item has an `at`.
  expect(items).toEqual([
    { kind: 'user', text: 'so far', tag: 'summary' },
    { kind: 'user', text: 'go on' },
    { kind: 'call', id: 'call_0', tool: 'bash', shell: { command: 'ls', cwd: '/p' }, at: 7 },
    { kind: 'result', id: 'call_0', text: 'no', isError: true },
    { kind: 'call', id: 'call_0-4', tool: 'read_file', input: { path: 'a' } },
    { kind: 'result', id: 'call_0-4', text: 'yes' },
  ]);
  // Each kind of loss occurs exactly once, so a row counted under the wrong heading changes two
  // numbers.
  const once = { injected: 1, reminders: 1, orphanResults: 1, thinking: 1, imagesDropped: 1, unknownRows: 1 };
  expect(dropped).toMatchObject(once);
  expect(meta).toEqual({ cwd: '/p', turns: 1, compactedSession: true });
});

it('writes a conversation whose messages and transcript agree, and that reads back the same', () => {
  const run = (id: string, written: string, failed?: true): HistoryItem[] => [
    { kind: 'call', id, tool: 'bash', shell: { command: `echo ${written}` } },
    { kind: 'result', id, text: written, ...(failed && { isError: failed }) },
  ];
  // Only the call ids vary between histories. The commands and outputs stay the same, so the final
  // comparison is about the ids.
  const history = (first: string, second: string): HistoryItem[] => [
    { kind: 'user', text: 'one' },
    { kind: 'assistant', text: 'before' },
    ...[...run(first, 'a_b'), ...run(second, 'a_b_2', true)],
    { kind: 'assistant', text: 'after' },
    { kind: 'user', text: 'two' },
  ];
  // Once cleaned, `a.b` collides with the second id, which must therefore come out as `a_b_2`.
  const { messages, transcript, turns } = zazeduzChat(history('a.b', 'a_b'), 1000);
  expect(turns).toBe(2);
  // Both calls sit at 6, the length of "before", since "after" is added behind them.
  expect(messages).toMatchObject([
    { role: 'user', text: 'one' },
    {
      text: 'before\n\nafter',
      tools: [
        { status: 'ok', detail: 'echo a_b', at: 6 },
        { status: 'err', at: 6 },
      ],
    },
    { role: 'user', text: 'two' },
  ]);
  // Assistant rows show their stop reason and the others their role. "before" has no row of its
  // own, as it shares that of the first call.
  expect(transcript.map(({ role, stopReason }) => stopReason ?? role).join()).toBe(
    'user,toolUse,toolResult,toolUse,toolResult,stop,user',
  );
  // Eight items at 1000 begin at 992, and the seven rows end at 998.
  expect(transcript.map(({ timestamp }) => timestamp)).toEqual([992, 993, 994, 995, 996, 997, 998]);
  expect(zazeduzHistory({ transcript }).items).toMatchObject(history('a_b', 'a_b_2'));
  expect(zazeduzChat([{ kind: 'user', text: '', images: ['x'] }]).messages[0].text).toContain('1 image');
});
