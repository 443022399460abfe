/*
 * Checks the reading of a record and the matching of its chunks with sessions, on small inputs
 * made by hand. The first test reads one record full of odd entries and compares every item that
 * comes out. The second gives each session and each chunk a single letter, so that a row of its
 * table shows which chunk went where.
 */
import { widgetMarker } from '@lumivane/ai/widgets';
import { expect, it } from 'vitest';
import type { HistoryItem } from '../../history/index.ts';
import { recordFill, recordHistory } from './index.ts';

it('reads what the window showed, cut at its transfers', () => {
  const widget = { id: 'w', title: '潮汐', fallback: 'rises', state: { hour: 6 }, html: '<p>source</p>' };
  // In turn: a clipped command, a tool still running, a widget, and a tool without a name, which
  // gives no items.
  const tools = [
    { name: 'Bash', status: 'ok', detail: 'cat a…' },
    { name: 'edit_file', status: 'run', detail: 'a.md' },
    { name: 'mcp__lumivane_kvr12ab__show_widget', status: 'ok', widget },
    { status: 'ok' },
  ];
  const { chunks, dropped, turns } = recordHistory(
    [
      { role: 'user', text: 'look', images: 2 },
      { role: 'assistant', tools: [{ name: 'bash', status: 'err', detail: 'ls', out: 'no', exit: 1 }], xfer: true },
      { role: 'assistant', text: '', kvrXfer: { handoff: 'never content' } },
      null,
      { role: 'user', text: 'wake', auto: true },
      {
        role: 'assistant',
        think: true,
        tools,
        plans: ['plan'],
        text: `see\n\n${widgetMarker('w')}${widgetMarker('x')}`,
      },
    ],
    '/p',
  );
  // Two transfers make three chunks, the middle one empty because its only entry has no text. The
  // marker for `x` vanishes, as no widget has that id.
  expect(chunks).toEqual([
    [
      { kind: 'user', text: 'look\n[2 image(s) not carried over]' },
      { kind: 'call', id: 'rec_1', tool: 'bash', shell: { command: 'ls', cwd: '/p' } },
      { kind: 'result', id: 'rec_1', text: '[exit code 1]\nno', isError: true },
    ],
    [],
    [
      { kind: 'user', text: 'wake', tag: 'auto' },
      { kind: 'call', id: 'rec_2', tool: 'Bash', input: { detail: 'cat a…' } },
      { kind: 'result', id: 'rec_2', text: '[output not shown in the app]' },
      { kind: 'call', id: 'rec_3', tool: 'edit_file', input: { detail: 'a.md' } },
      { kind: 'call', id: 'rec_4', tool: 'show_widget', input: { detail: '潮汐' } },
      { kind: 'result', id: 'rec_4', text: 'rises\n[state] {"hour":6}' },
      { kind: 'assistant', text: 'plan' },
      { kind: 'assistant', text: 'see\n\n【潮汐】' },
    ],
  ]);
  // The null entry is the one unknown row. The automatic message counts as a turn too.
  expect({ ...dropped, turns }).toMatchObject({ imagesDropped: 2, thinking: 1, unknownRows: 1, turns: 2 });
});

// In the first row `a` comes back as the third session, so `z` is its second item, at 1. In the
// second, two chunks too many become the lead. In the third, one chunk is missing: the first two
// sessions share `x`, and the first of them gets it.
it.each([
  ['aba', 'xyz', '', ['x@0', 'y@0', 'z@1']],
  ['a', 'xyz', 'xy', ['z@0']],
  ['aba', 'xy', '', ['x@0 shared', ' shared', 'y@1']],
])('matches the sessions %s with the chunks %s from the end', (sessions, words, lead, expected) => {
  const chunks = [...words].map((text): HistoryItem[] => [{ kind: 'user', text }]);
  const fill = recordFill(
    [...sessions].map((session) => ({ shell: 's', session })),
    chunks,
  );
  const textOf = (items: HistoryItem[]) => items.map((item) => 'text' in item && item.text).join('');
  const shown = fill.segs.map(
    ({ items, at, shared }) => textOf(items) + at.map((n) => `@${n}`) + (shared ? ' shared' : ''),
  );
  expect([textOf(fill.lead), shown]).toEqual([lead, expected]);
});
