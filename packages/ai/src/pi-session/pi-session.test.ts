/*
 * Tests the session functions on plain strings: a session is written with `toPiSession`, lines are
 * appended to it, and the result is read back as messages, tree or chat view. Appending moves the
 * current position, so the order in which lines are joined decides which branch a test sees.
 */
import { expect, it } from 'vitest';
import { type Message, textOf } from '../messages/index.ts';
import {
  carryOnLines,
  forkPiSession,
  fromPiSession,
  leafLine,
  rewindLines,
  toPiSession,
  treeOf,
  uiOf,
} from './index.ts';

/**
 * The constant timestamp suits lookups by text; `carryOnLines` finds entries by role and
 * timestamp, so its test sets distinct ones.
 */
const said = (role: string, text: string) => ({ role, content: [{ type: 'text', text }], timestamp: 1 }) as Message;
const line = (id: string, parentId: string, fields: object) => `${JSON.stringify({ id, parentId, ...fields })}\n`;
const message = (id: string, parentId: string, role: string, text: string) =>
  line(id, parentId, { type: 'message', message: said(role, text) });
const texts = (session: string) => fromPiSession(session).map((one) => textOf(one));

/**
 * Users speak at even positions. "again" occurs twice so that `after` has something to choose
 * between.
 */
const talk = ['again', 'a', 'other', 'b', 'again', 'c'].map((text, at) => said(at % 2 ? 'assistant' : 'user', text));
/**
 * The system message is not carried over, so ids count from the first "again" as 00000001 to "c"
 * as 00000006. Handwritten lines below rely on these ids.
 */
const seeded = toPiSession([said('system', 'rules'), ...talk], '/project');

it('reads back what it wrote, past a torn line and without a reply that was asked for again', () => {
  expect(fromPiSession(seeded)).toEqual(talk);
  // The torn line still ends in a newline, or it would swallow the next one. `bad` stays an
  // ancestor of `good`; only the edit hides it from the messages.
  const more = [
    '{"type":"message","id":"to\n',
    message('q', '00000006', 'user', 'more'),
    message('bad', 'q', 'assistant', 'failed'),
    line('edit', 'bad', { type: 'context_edit', targetId: 'bad', replacement: null }),
    message('good', 'edit', 'assistant', 'd'),
  ];
  expect(texts(seeded + more.join('')).slice(5)).toEqual(['c', 'more', 'd']);
});

// `after` is the number of later matches to skip: 0 takes the "again" at index 4, 1 the one at
// index 0. In the last case the first target matches nothing, so the second is tried.
it.each([
  [[{ text: 'again', after: 0 }], 4],
  [[{ text: 'again', after: 1 }], 0],
  [
    [
      { text: 'unknown', after: 0 },
      { text: 'other', after: 0 },
    ],
    2,
  ],
])('rewinds and forks before %j', (targets, kept) => {
  // Rewinding returns only lines to append, while forking returns a whole session.
  expect(fromPiSession(seeded + rewindLines(seeded, targets)!)).toEqual(talk.slice(0, kept));
  expect(fromPiSession(forkPiSession(seeded, targets))).toEqual(talk.slice(0, kept));
});

it('keeps the branch that was left, and leads back to its end', () => {
  const parted = seeded + message('x', '00000002', 'user', 'instead') + message('y', 'x', 'assistant', 'e');
  const { nodes, branches } = treeOf(parted);
  // Nodes are the user turns in file order: again, other, again, instead. They have three distinct
  // parents (none, the first "again", "other"), so 1 + 4 - 3 gives 2 branches.
  expect([branches, nodes.map(({ on }) => on)]).toEqual([2, [true, false, false, true]]);
  expect(texts(parted)).toEqual(['again', 'a', 'instead', 'e']);
  // The tip of "other" is not its own entry but the end of its branch, "c", so the whole talk
  // returns.
  expect(fromPiSession(parted + leafLine(nodes[1]!.tip))).toEqual(talk);
});

it('is carried on after the conversation went on without it, with all its branches', () => {
  const at = (timestamp: number, role: string, text: string) => ({ ...said(role, text), timestamp });
  const talk = [at(1, 'user', 'a'), at(2, 'assistant', 'b'), at(3, 'user', 'c'), at(4, 'assistant', 'd')];
  const session = toPiSession(talk, '/project');
  const carriedOn = (text: string, messages: Message[]) => {
    const longer = text + carryOnLines(text, messages);
    expect(fromPiSession(longer)).toEqual(messages);
    return longer;
  };
  // The session already ends on the last message, so nothing is appended.
  expect(carriedOn(session, talk)).toBe(session);
  const rewound = [...talk.slice(0, 2), at(5, 'user', 'e'), at(6, 'assistant', 'f')];
  const parted = carriedOn(session, rewound);
  expect(treeOf(parted).branches).toBe(2);
  // "d" is the last message known, on the branch that was left: one line leads back to it, and
  // only "g" is added.
  const back = carriedOn(parted, [...talk, at(7, 'user', 'g')]);
  expect(treeOf(back).branches).toBe(2);

  const summary = { text: 'Sum', body: 'Sum', turns: 2, at: 9, read: [], modified: [] };
  const content = [
    { type: 'text', text: 'Sum' },
    { type: 'text', text: 'g' },
  ];
  const summedUp = [{ ...at(7, 'user', ''), content, lumivane: { summary } } as Message, at(8, 'assistant', 'h')];
  // The session does not hold this summary yet, so both messages are written anew from the very
  // beginning, although an entry with the first one's role and timestamp exists.
  const short = carriedOn(back, summedUp);
  // Now the summary is known, and the small growth shows that only the new message was written.
  expect(carriedOn(short, [...summedUp, at(9, 'user', 'i')]).length - short.length).toBeLessThan(300);
  expect(carryOnLines(session, [at(8, 'user', 'x')])).toBeUndefined();
});

it('gives the model the summary, and the chat all that was said', () => {
  const compacted =
    seeded + line('z', '00000006', { type: 'compaction', summary: 'So far', firstKeptEntryId: '00000005' });
  // Three seed turns plus the two user turns before the first kept entry make 5.
  const [first, ...rest] = fromPiSession(compacted, 3);
  expect(first).toMatchObject({
    content: [{ text: 'So far' }, { text: 'again' }],
    lumivane: { summary: { turns: 5 } },
  });
  expect([rest.length, uiOf(compacted).length]).toEqual([1, 6]);
});

it('keeps what was summarised before, and rewinds past it', () => {
  const mark = (text: string, turns: number) => ({
    lumivane: { summary: { text, body: text, turns, at: 1, read: [], modified: [] } },
  });
  const carrier = {
    ...said('user', ''),
    content: [
      { type: 'text', text: 'So far other' },
      { type: 'text', text: 'next' },
    ],
  };
  const talk = [{ ...carrier, ...mark('So far other', 3) } as Message, said('assistant', 'd'), said('user', 'last')];
  const session = toPiSession(talk, '/project');
  expect(fromPiSession(session)).toEqual(talk);
  expect(uiOf(session).map(({ text }) => text)).toEqual(['next', 'd', 'last']);
  expect(treeOf(session).nodes.map(({ text }) => text)).toEqual(['next', 'last']);

  // `turns` says how many summarised turns stay; the session's own summary covers 3.
  const recap = (turns: number) => [{ ...said('user', 'Recap'), ...mark('Recap', turns) } as Message];
  const rewound = (text: string, keptTurns: number) =>
    texts(session + rewindLines(session, [{ text, after: 0 }], recap(keptTurns)));
  // 4 and 3 are not below 3, so the target is looked up in the entries, and rewinding to "next"
  // keeps the summary that rides on it. With 1 the target counts as summarised, and the recap
  // becomes the new beginning.
  expect(rewound('last', 4)).toEqual(['So far other\nnext', 'd']);
  expect(rewound('next', 3)).toEqual(['So far other']);
  expect(rewound('other', 1)).toEqual(['Recap']);
  expect(texts(forkPiSession(session, [{ text: 'next', after: 0 }]))).toEqual(['So far other']);
});
