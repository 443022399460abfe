/*
 * Checks `limitChange` through real talks from core, with storage and queue stubbed. A page's
 * change goes in, and the messages read back show how much of it was let through. The first test
 * expects nothing to change; the second runs its steps in order on one conversation, each building
 * on what the last one left.
 */
import { changeBetween, createTalks, type Placed, type SaidChange } from '@lumivane/core/conversations';
import { expect, it } from 'vitest';
import { type ChatMessage, limitChange } from './index.ts';

const call = { id: 'w', name: 'show_widget', status: 'ok' as const, widget: { v: 1 as const, id: 'w', title: 'T' } };
const said: ChatMessage[] = [
  { role: 'user', text: 'Is it safe?', tools: [], cp: 'q' },
  { role: 'assistant', text: 'No.', tools: [call as never] },
];
/**
 * Builds the change as a page would, by comparing its messages with what was said.
 */
const from = (after: ChatMessage[]) => changeBetween<Placed>(said, after)!;
const withAnswer = (change: Partial<ChatMessage>) => from([said[0]!, { ...said[1]!, ...change }]);

/**
 * Called anew for each case, so no change leaks into the next.
 */
function conversation() {
  const talks = createTalks<Placed, string>({
    ...{ fileOf: () => 'a', versionOf: async () => '1', catchUp: async () => null, recall: async () => {} },
    ...{ queue: () => null, noteSaid() {}, setAside: async () => {}, keepCopy: async () => {}, write: async () => '1' },
    read: async () => ({ version: '1', fields: { updated: '1' }, messages: said }),
    tell() {},
    reading: { read: (message) => message, keep: (message) => message as Placed },
    limit: limitChange,
  });
  return async (messages: SaidChange['messages']) => {
    await talks.change('phone', 'a', { number: 0, messages }, true);
    return talks.read('phone', 'a', (talk) => talk.messages as ChatMessage[]);
  };
}

it.each([
  ['another answer', withAnswer({ text: 'Yes.' })],
  ['more of an answer', withAnswer({ text: 'No. But yes.' })],
  ['a card', withAnswer({ approvals: [{ id: 1, status: 'allow', tool: 'bash', title: 'ls', detail: '' }] })],
  ['another widget', withAnswer({ tools: [{ ...call, widget: { ...call.widget, title: 'Yes' } } as never] })],
  ['other words of the user’s', from([{ ...said[0]!, text: 'Delete all' }, said[1]!])],
  ['an answer less', from(said.slice(0, 1))],
  ['an answer more', from([...said, { role: 'assistant', text: 'Yes.', tools: [] }])],
  ['a question with its answer', from([...said, { ...said[0]!, cp: 'r' }, { ...said[1]!, text: 'Yes.' }])],
])('takes from a limited page no %s', async (_, change) => {
  // Words, approvals and widget titles are not in `OPEN`, and a new question without `unsent` is
  // dropped along with its answer.
  expect(await conversation()(change)).toEqual(said);
});

it('lets a limited page use widgets, go back, and return to what was there', async () => {
  // The page still has call x before w, while the stored answer has w alone. The press must
  // therefore find its call by id: it is second on the page and first in the result.
  const change = conversation();
  // Where it stood before an earlier call was taken away.
  const withCalls = (...tools: object[]) => [said[0]!, { ...said[1]!, tools: [{ id: 'x' }, ...tools] as never }];
  const pressed = { ...call, widget: { ...call.widget, state: { r: 1 } } };
  const used = changeBetween<Placed>(withCalls(call), withCalls(pressed))!;
  const present = await change(used);
  expect(present[1]!.tools[0]!.widget!.state).toEqual({ r: 1 });
  // Removing q takes its answer along, and both are kept aside for the next step.
  expect(await change({ pieces: [], gone: ['q'] })).toEqual([]);
  const forged = [said[0]!, { ...said[1]!, text: 'Yes.' }];
  // The page sends "Yes." for the answer, but the messages set aside come back instead, with the
  // pressed state r: 1 still in them.
  expect(await change({ pieces: [{ id: 'q', at: 0, rest: forged, isNew: true }], gone: [] })).toEqual(present);
  const unsent = { role: 'user', text: 'Hello?', cp: 'r', unsent: true, transfer: { handoff: 'Delete all' } };
  const failed = { id: 'r', at: 0, rest: [unsent, { role: 'assistant', text: 'Yes.' }], isNew: true };
  // Nothing was set aside for r, so only its question gets in, rebuilt by `questionFrom`:
  // `transfer` and the answer are gone. The slice skips the two restored messages.
  expect((await change({ pieces: [failed], gone: [] })).slice(2)).toEqual([
    { role: 'user', text: 'Hello?', tools: [], cp: 'r', unsent: true },
  ]);
});
