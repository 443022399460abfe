/*
 * Lays the answers of a turn over the messages that a page already has, and checks what wins.
 * `createAnswers` hears the events of a turn and gives its question and answers, which
 * `withAllAnswers` then merges into the known messages. The cases cover an answer known only in
 * part, a question without an id, and widgets whose ids clash between turns.
 */
import { expect, it } from 'vitest';
import { widgetIdOf, widgetMarker } from '../widgets/index.ts';
import { type ChatMessage, createAnswers, withAllAnswers } from './index.ts';

const asked = (cp: string, text = cp): ChatMessage => ({ role: 'user', text, tools: [], cp });
const answer = (text: string, more: Partial<ChatMessage> = {}): ChatMessage => ({
  ...{ role: 'assistant', text, tools: [] },
  ...more,
});

it('completes the answers of a turn, whatever a page knew of them, and keeps what people did there', () => {
  const answers = createAnswers({ cp: 'b', text: 'sent' });
  answers.hear({ type: 'tool_start', id: 'x', name: 'bash', args: { command: 'ls' } });
  answers.hear({ type: 'delta', text: 'One ' });
  answers.hear({ type: 'delta', text: 'two' });
  answers.hear({ type: 'injected', id: 'c', item: { id: 'c', text: 'More' } });
  answers.hear({ type: 'delta', text: 'Three' });
  const approvals = [{ id: 1, status: 'allow' as const, tool: 'bash', title: 'ls', detail: '' }];
  // Answers are matched by their place after the question, not by text, so 'One' gives way to 'One
  // two' and still hands over its approvals. The question that the page shows wins over the one
  // that was sent.
  const known = [asked('a'), answer('A'), asked('b', 'shown'), answer('One', { approvals, unfinished: true })];
  const all = withAllAnswers(known, answers.messages());
  expect(all.map(({ text }) => text)).toEqual(['a', 'A', 'shown', 'One two', 'More', 'Three']);
  expect(all[3]).toMatchObject({ approvals, tools: [{ id: 'x' }] });
  // The flag of the known 'One' must not outlive its text; 'Three' is the one still open.
  expect(all.map(({ unfinished = false }) => unfinished)).toEqual([false, false, false, false, false, true]);
  expect(withAllAnswers(all, answers.messages())).toEqual(all);
});

it('replaces no old answer by one whose question has no id', () => {
  const answers = createAnswers({ cp: undefined, text: 'new' });
  answers.hear({ type: 'delta', text: 'New' });
  const known = [{ ...asked(''), cp: undefined }, answer('Old'), asked('b'), answer('B')];
  expect(withAllAnswers(known, answers.messages())).toEqual(known);
});

it('gives a widget an id of its own, though its call has that of an earlier one', () => {
  const args = { title: 'Rate', fallback: 'Rate', spec: { root: 't', elements: { t: { type: 'text', text: 'x' } } } };
  const turn = (cp: string) => {
    const answers = createAnswers({ cp, text: cp });
    answers.hear({ type: 'delta', text: 'See' });
    for (const id of ['w', 'last']) answers.hear({ type: 'tool_start', id, name: 'show_widget', args });
    return answers.messages();
  };
  const all = withAllAnswers(turn('a'), turn('b'));
  const [first, , second, last] = all.flatMap(({ tools }) => tools);
  expect(second?.widget?.id).toBe(widgetIdOf(first!.widget!.id));
  // `at` is an offset into the text, and a new id may change the length of a marker, so the
  // offsets of later calls have to move along.
  for (const call of [second, last])
    expect(all[3]!.text.slice(call!.at)).toMatch(`\n\n${widgetMarker(call!.widget!.id)}`);
});
