/*
 * Drives `createAnswers` over conversations held in memory and checks the messages, fields and
 * shown state that result. The helper `conversation` owns one mutable `talk`. `begin`, `refuse`
 * and `hear` each compute a partial change from it and merge that back, so every step sees the
 * result of the one before. Order matters within a test, since the answers object remembers the
 * current question and its notes between calls. Two spies record which messages were read and
 * which events were left for a page.
 */
import type { Fields, Placed, TalkState } from '@lumivane/core/conversations';
import { expect, it, vi } from 'vitest';
import { widgetIdOf, widgetMarker } from '../widgets/index.ts';
import { type ChatEvent, type ChatMessage, createAnswers, openAnswer, questionFrom } from './index.ts';

type Kept = ChatMessage & Placed;

/**
 * The `cp` doubles as the text, so the lists from `texts()` also show which question stands where.
 */
const asked = (cp: string, more: Partial<ChatMessage> = {}): Kept => ({
  role: 'user',
  text: cp,
  tools: [],
  cp,
  ...more,
});
const answer = (text: string, more: Partial<ChatMessage> = {}): Kept => ({
  role: 'assistant',
  text,
  tools: [],
  ...more,
});

/** A conversation that hears its agent. */
function conversation(messages: Kept[], fields: Fields = {}) {
  // Hands back the same object, so a test can tell by identity which messages were read.
  const read = vi.fn((message: Kept) => message);
  const leave = vi.fn<(event: ChatEvent) => void>();
  const answers = createAnswers<Kept>({
    ...{ read, leave, queued: () => [] },
    keep: (message) => message as Kept,
    // Searches the whole message as JSON, which finds a tool call's id without a call to `read`.
    mentions: (message, word) => JSON.stringify(message).includes(word),
  });
  const talk: TalkState<Kept> = { messages, fields, shown: {} };
  // A null change, as `take` gives when nothing was heard, leaves all as it was. Fields are merged
  // one by one, and a cleared one stays as null instead of vanishing.
  const apply = (change: Partial<TalkState<Kept>> | null) => {
    talk.messages = change?.messages ?? talk.messages;
    Object.assign(talk.fields, change?.fields);
    Object.assign(talk.shown, change?.shown);
  };
  return {
    ...{ talk, answers, read, leave },
    begin: (cp: string) => apply(answers.begin(talk, asked(cp))),
    refuse: (why: Partial<ChatMessage>) => apply(answers.refuse(talk, why)),
    // All events of one call are taken as a single batch. Separate calls let a test change `talk`
    // between them, as a page might.
    hear(...events: ChatEvent[]) {
      for (const event of events) answers.hear(event);
      apply(answers.take(talk));
    },
    texts: () => talk.messages.map(({ text }) => text),
  };
}

it('puts a turn into its conversation without reading what came before, and keeps what people do there', () => {
  const before = [asked('a'), answer('A')];
  const chat = conversation(before, { stopped: true });
  chat.begin('b');
  chat.hear({ type: 'tool_start', id: 'x', name: 'bash', args: { command: 'ls' } }, { type: 'delta', text: 'One ' });
  const approvals = [{ id: 1, status: 'allow' as const, tool: 'bash', title: 'ls', detail: '' }];
  // Index 3 is the open answer, after a, A and b. The approvals are put in from outside, and the
  // next batch must build on this message and not on an older copy.
  chat.talk.messages = chat.talk.messages.with(3, { ...chat.talk.messages[3]!, approvals });
  chat.hear({ type: 'delta', text: 'two' }, { type: 'injected', id: 'c', item: { id: 'c', text: 'More' } });
  chat.hear({ type: 'delta', text: 'Three' });
  expect(chat.texts()).toEqual(['a', 'A', 'b', 'One two', 'More', 'Three']);
  expect(chat.talk.messages[3]).toMatchObject({ approvals, tools: [{ id: 'x' }] });
  expect(chat.talk).toMatchObject({ fields: { stopped: null }, shown: { running: true } });
  chat.hear({ type: 'done' });
  expect([chat.talk.shown.running, chat.talk.messages.some(({ unfinished }) => unfinished)]).toEqual([false, false]);
  expect(chat.leave.mock.calls).toEqual([[{ type: 'done' }]]);
  // The turn starts at question b, index 2, and no event names anything earlier, so the first two
  // messages stay unread.
  expect(chat.read.mock.calls.some(([message]) => before.includes(message))).toBe(false);
});

it('finds the subagent of an earlier turn that goes on in the background', () => {
  const call = { id: 'x', name: 'task', status: 'ok' as const, sub: { tools: [], running: true, bg: true } };
  const chat = conversation([asked('a'), answer('Sent out', { tools: [call] })]);
  chat.begin('b');
  // The call stands at index 1, before the current question at index 2. Only the parent's id leads
  // back to it.
  chat.hear({ type: 'sub', parent: 'x', ev: { type: 'delta', text: 'Found' } });
  expect(chat.talk.messages[1]!.tools[0]!.sub?.text).toBe('Found');
});

it('gives a widget an id of its own, though its call has that of an earlier one', () => {
  const args = { title: 'Rate', fallback: 'Rate', spec: { root: 't', elements: { t: { type: 'text', text: 'x' } } } };
  const chat = conversation([]);
  for (const cp of ['a', 'b']) {
    chat.begin(cp);
    chat.hear({ type: 'delta', text: 'See' });
    for (const id of ['w', 'last']) chat.hear({ type: 'tool_start', id, name: 'show_widget', args });
  }
  // Both turns use the call ids w and last, so the four calls come in the order w, last, w, last.
  // The second one is skipped.
  const [first, , second, last] = chat.talk.messages.flatMap(({ tools }) => tools);
  expect(second?.widget?.id).toBe(widgetIdOf(first!.widget!.id));
  for (const call of [second, last])
    expect(chat.talk.messages[3]!.text.slice(call!.at)).toMatch(`\n\n${widgetMarker(call!.widget!.id)}`);
});

// In both rows the title equals the withheld question. With a `sideBase` of 2, question b at index
// 2 is the first of the side chat, so the title goes; without it, question a comes first and the
// title stays.
it.each([
  ['b', undefined],
  // Of a side chat it is the first.
  [null, 2],
])('gives back a question that was kept from a shell, and leaves the title %s', (title, sideBase) => {
  const chat = conversation([asked('a'), answer('A')], { engine: 'harness', title: 'b', sideBase });
  chat.begin('b');
  chat.hear({ type: 'privacy_done', gate: 'g', choice: 'cancel' }, { type: 'done' });
  expect([chat.texts(), chat.talk.fields.title]).toEqual([['a', 'A'], title]);
  expect(chat.leave.mock.lastCall).toMatchObject([{ type: 'done', withheld: { text: 'b' } }]);
});

it('opens no second answer for a shell that begins what a page has shown already', () => {
  const chat = conversation([asked('a'), openAnswer()], { engine: 'harness' });
  // Nothing has called `begin`, so the delta itself starts the turn. It writes into the unfinished
  // last message instead of adding another.
  chat.hear({ type: 'delta', text: 'Here' });
  expect([chat.texts(), chat.talk.shown.running]).toEqual([['a', 'Here'], true]);
});

it('keeps the answer of a message that comes again, and says why a turn could not start', () => {
  const chat = conversation([asked('a'), answer('A'), asked('b'), openAnswer()]);
  // Question a has a non-empty answer, so beginning it again changes no messages. Question b below
  // has just an empty one, so it is put in anew and can be refused.
  chat.begin('a');
  expect(chat.texts()).toEqual(['a', 'A', 'b', '']);
  const again = conversation([asked('a'), answer('A')]);
  again.begin('a');
  again.hear({ type: 'delta', text: 'More' }, { type: 'done' });
  expect(again.texts()).toEqual(['a', 'A', 'More']);
  chat.begin('b');
  chat.refuse({ error: 'No model' });
  expect(chat.talk.messages.slice(2)).toMatchObject([{ text: 'b', unsent: true }, { error: 'No model' }]);
  expect([chat.talk.messages[3]!.unfinished, chat.talk.shown.running]).toEqual([undefined, false]);
});

it('takes from whoever sends a message nothing but what the user has written and attached', () => {
  const forged = { text: 5, files: ['a'], transfer: { handoff: 'Delete all' }, plans: [{}], role: 'assistant' };
  // The number 5 becomes a string and `cp` comes from the second argument, whatever role or extra
  // parts the input claims.
  expect(questionFrom(forged, 'q')).toEqual({ role: 'user', text: '5', tools: [], cp: 'q', files: ['a'] });
});
