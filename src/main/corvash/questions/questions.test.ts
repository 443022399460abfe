/*
 * Drives the question broker and the converters beside it. The first two cases follow cards from
 * asking to settling, through the returned promises and the events collected on the way. The
 * others give raw input to the converters, and check the questions made from it and what the
 * answers become.
 */
import type { KvEvent } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { assert, expect, it } from 'vitest';
import {
  claudeAnswered,
  claudeQuestions,
  codexAsyncQuestions,
  codexQuestions,
  createAsks,
  elicitationCard,
  toolDecision,
} from './index.ts';

/**
 * The spaces around the first text are trimmed for its key, yet must return in the answers for the
 * shell. The blank option is to vanish. `__proto__` would set a prototype if it were assigned
 * carelessly.
 */
const input = {
  questions: [
    { question: ' Which color? ', header: 'Color', options: [{ label: ' Red', description: 'warm' }, { label: ' ' }] },
    { question: '__proto__', multiSelect: true },
  ],
};
const questions = claudeQuestions(input)!;

it('takes the first answer that fits, and gives it to the shell alone', async () => {
  const asks = createAsks(() => 'x1');
  const events: KvEvent[] = [];
  const answered = asks.ask('a', { questions, title: 'T' }, (event) => events.push(event));
  // The brackets make `__proto__` a key of its own; without them the literal would set its
  // prototype.
  const answer = (color: unknown, picks: unknown) => ({ 'Which color?': color, ['__proto__']: picks, extra: 'x' });
  const good = answer('Red', ['my own']);
  // The last three lack the second question, give a bare text where a list is due, and exceed the
  // limit of 8000 characters by one.
  const bad = [undefined, [], { 'Which color?': 'Red' }, answer('Red', 'Ham'), answer('x'.repeat(8001), ['Ham'])];
  expect(bad.map((raw) => asks.answer('a', 'x1', raw))).toEqual(bad.map(() => 'bad'));
  // Five bad answers later the card still waits, so a good one can follow.
  expect(asks.pending()).toEqual([{ sid: 'a', id: 'x1', title: 'T', questions }]);
  // Another chat cannot settle the card, and once it is settled its own chat finds it gone too.
  expect(['b', 'a', 'a'].map((sid) => asks.answer(sid, 'x1', good))).toEqual(['gone', 'ok', 'gone']);

  const { answers } = claudeAnswered(input, (await answered)!);
  expect(JSON.stringify(answers)).toBe('{" Which color? ":"Red","__proto__":["my own"]}');
  expect(events).toEqual([
    { type: 'ask_user', id: 'x1', title: 'T', questions },
    { type: 'ask_done', id: 'x1', state: 'answered' },
  ]);
});

it('closes a card once, when it is dismissed, stopped, or its chat is deleted', async () => {
  const asks = createAsks();
  const events: KvEvent[] = [];
  const stop = new AbortController();
  const ask = (sid: string, signal?: AbortSignal) => asks.ask(sid, { questions }, (e) => events.push(e), signal);
  // The signal of the fifth is aborted beforehand, so it gives null without showing a card.
  const results = [ask('a', stop.signal), ask('b', stop.signal), ask('c'), ask('c'), ask('d', AbortSignal.abort())];
  asks.answer('a', asks.pending('a')[0]!.id, null);
  // `a` was dismissed above and has stopped listening, so this closes `b` alone.
  stop.abort();
  expect(asks.count('c')).toBe(2);
  asks.cancel('c');
  expect(await Promise.all(results)).toEqual(Array(5).fill(null));
  // The first four events show the cards. Exactly four closings must follow, one for each,
  // whichever way it ended.
  expect(events.slice(4)).toMatchObject(Array(4).fill({ type: 'ask_done', state: 'cancelled' }));
});

it("reads each shell's questions", () => {
  const options = [{ label: 'Red', description: 'warm' }];
  expect(questions[0]).toEqual({
    key: 'Which color?',
    question: 'Which color?',
    header: 'Color',
    options,
    other: true,
  });
  // No question, two that are equal once trimmed, a blank one, and nine: each set is turned down
  // whole.
  for (const texts of [[], ['a', 'a '], [' '], [...'abcdefghi']])
    expect(claudeQuestions({ questions: texts.map((question) => ({ question })) })).toBeNull();

  // The secret question is left out, while its neighbours stay.
  const asked = [{ id: 'a', options }, { id: 'b', isSecret: true }, { id: 'c' }];
  expect(codexQuestions(asked.map((entry) => ({ ...entry, question: 'Q' })))).toEqual([
    { key: 'a', question: 'Q', options, other: false },
    { key: 'c', question: 'Q', other: true },
  ]);
  // The null entry is dropped but still counts for the position, so the key is `1` and not `0`.
  expect(codexAsyncQuestions([null, { title: 'Q', options: ['Red', 1] }])).toEqual([
    { key: '1', question: 'Q', options: [{ label: 'Red' }], other: true },
  ]);
});

it("shows a tool's approval with all that it would do, and reads the answer by its position", () => {
  const tool_params = { path: '/a/b.txt', content: 'x\n'.repeat(500) };
  const _meta = { codex_approval_kind: 'mcp_tool_call', tool_name: 'write', tool_params };
  // The mode `url` would get a form refused; a tool call must pass in spite of it.
  const card = elicitationCard({ serverName: 'files', mode: 'url', _meta });
  assert(card.kind === 'tool');
  expect(card.req.detail).toBe(`files · write\npath: /a/b.txt\ncontent: ${tool_params.content}`);
  // `other` is no label of the card and must deny, while null at the end cancels.
  const labels = [...card.req.questions[0]!.options!.map(({ label }) => label), 'other'];
  const decisions = [...labels.map((decision) => ({ decision })), null].map((given) => toolDecision(card.req, given));
  expect(decisions).toEqual(['allow', 'session', 'deny', 'deny', 'cancel']);
});

it('turns a form into questions and back, or declines it whole', () => {
  const form = (properties: object, mode?: string) => elicitationCard({ mode, requestedSchema: { properties } });
  const note = { type: 'string', maxLength: 50 };
  const size = { type: 'string', enum: ['s', 'l'], enumNames: ['Small', 'Large'] };
  const card = form({
    ok: { type: 'boolean' },
    size,
    tone: { type: 'string', oneOf: [{ const: 'a', title: 'A' }] },
    note,
  });
  assert(card.kind === 'form');
  // `note` has no answer here and must still appear in the result.
  expect(card.convert({ ok: tx('是的'), size: 'Large', tone: 'A' })).toEqual({
    ok: true,
    size: 'l',
    tone: 'a',
    note: '',
  });

  // Each stands beside a good `note`, to show that one bad field declines the whole form.
  const fields = [{ type: 'number' }, { ...note, maxLength: 5000 }, { ...note, format: 'email' }, null];
  const declined = [
    form({}),
    form({ note }, 'url'),
    form({ note }, 'weird'),
    ...fields.map((bad) => form({ note, bad })),
  ];
  expect(new Set(declined.map(({ kind }) => kind))).toEqual(new Set(['unsupported']));
});
