/*
 * Checks how stored lines and streamed characters become the messages of a chat, which stored
 * lines are accepted, and how a chat from another computer is closed. Most cases build a chat with
 * `fold`, which changes the array it is given, so a second call carries the same chat on.
 */
import type { ApprovalCard, BotAnswer, BotEvent, BotMessage, NewBotLine } from '@lumivane/core/bots';
import { expect, it } from 'vitest';
import { widgetMarker } from '../../widgets/index.ts';
import { addLiveText, isChatLine, rebuildChatState, reduceChatEvents } from './index.ts';

/**
 * A line may bring its own `runId`, since the default is spread before it. `seq`, `at` and
 * `chatId` come after and win. Numbers start at 1 again with each call.
 */
const numbered = (lines: NewBotLine[]): BotEvent[] =>
  lines.map((line, i) => ({ runId: 'r', ...line, seq: i + 1, at: i + 1, chatId: 'c' }));

function fold(lines: NewBotLine[], messages: BotMessage[] = []): BotMessage[] {
  for (const line of numbered(lines)) reduceChatEvents(messages, line);
  return messages;
}
const answerOf = (messages: BotMessage[], index = -1) => messages.at(index) as BotAnswer;

/**
 * Its `callId` is the id that `tool` uses, which is how the card and the call find each other.
 */
const approval: ApprovalCard = {
  kind: 'approval',
  id: 'c1',
  callId: 't1',
  status: 'pending',
  title: '',
  detail: '',
  choices: [],
};
const tool = (status: 'run' | 'ok' | 'blocked') => ({ t: 'tool', id: 't1', name: 'bash', status }) as const;

it('joins a run’s blocks, and lets a stored block replace its streamed characters', () => {
  const messages = fold([
    { t: 'run', status: 'running' },
    { t: 'text', text: 'One' },
  ]);
  // The stored "One" is 3 long, so `live` becomes 3 and stays there while characters come. The
  // third call drops the "x" before it adds its "o".
  addLiveText(messages, 'Tw', 5);
  addLiveText(messages, 'x', 5);
  addLiveText(messages, 'o', 5, 1);
  expect(answerOf(messages)).toMatchObject({ text: 'One\n\nTwo', live: 3 });
  fold([{ t: 'text', text: 'Two!' }], messages);
  // The stored block takes the place of the whole streamed tail. It begins at 5, after "One" and
  // the blank line.
  expect(answerOf(messages)).toMatchObject({ text: 'One\n\nTwo!', segs: [5] });
  expect(answerOf(messages)).not.toHaveProperty('live');
});

it('keeps characters that came before their run’s first line, and drops those that nothing confirms', () => {
  const messages: BotMessage[] = [];
  // No answer exists yet, so this one has no run. The tool line then claims it for run `r` instead
  // of beginning a second answer.
  addLiveText(messages, 'Hel', 1);
  fold([tool('run')], messages);
  expect(messages).toHaveLength(1);
  expect(answerOf(messages)).toMatchObject({ text: 'Hel', live: 0, runId: 'r' });
  // A blank block confirms nothing, so the streamed "Hel" goes.
  fold([{ t: 'text', text: ' \n' }], messages);
  expect(answerOf(messages).text).toBe('');
});

it('tells once that a crash has interrupted an answer', () => {
  const broken = (status: 'interrupted' | 'failed') =>
    fold([
      { t: 'run', status: 'running' },
      { t: 'run', status, reason: 'crash' },
      { t: 'line', text: 'Interrupted' },
    ]);
  // The answer already shows the crash, so the line after it adds no message. A failed run does
  // not count as told, and its line is kept.
  expect(broken('interrupted')).toMatchObject([{ run: { status: 'interrupted' } }]);
  expect(broken('failed')).toHaveLength(2);
});

it('begins a new answer after an interjection, which takes the run’s state along', () => {
  const messages = fold([
    { t: 'run', status: 'running' },
    { t: 'text', text: 'a' },
    { t: 'user', text: 'wait' },
    { t: 'text', text: 'b' },
    { t: 'run', status: 'done' },
  ]);
  // The state moves from "a" to "b" with the first block after the interjection, so one answer of
  // the run carries it.
  expect(messages.map((one) => [one.text, (one as BotAnswer).run?.status])).toEqual([
    ['a', undefined],
    ['wait', undefined],
    ['b', 'done'],
  ]);
  // A run that ends without having had an answer does not create an empty one.
  expect(fold([{ t: 'run', status: 'done' }])).toEqual([]);
});

it('shows a call as waiting while its card is open, also over a pause', () => {
  const asked = fold([tool('run'), { t: 'card', card: approval }, tool('blocked'), { t: 'run', status: 'paused' }]);
  // The block comes from asking the owner and does not replace the running status. The pause
  // leaves the call alone because it waits.
  expect(answerOf(asked).tools).toEqual([{ id: 't1', name: 'bash', status: 'run', wait: true }]);
  const denied = { t: 'card_update', cardId: 'c1', patch: { status: 'denied', kind: 'page' } } as const;
  // The fold gets a copy of the list, since `asked` is carried on in another direction below. The
  // patch also tries to change the card's kind, which must have no effect.
  expect(answerOf(fold([denied], [...asked]))).toMatchObject({
    tools: [{ status: 'blocked' }],
    cards: [{ kind: 'approval' }],
  });
  const ran = fold([{ t: 'card_update', cardId: 'c1', patch: { status: 'allowed' } }, tool('run'), tool('ok')], asked);
  expect(answerOf(ran).tools).toEqual([{ id: 't1', name: 'bash', status: 'ok' }]);
  // No card is open here, so a call still running when its run ends counts as failed.
  expect(answerOf(fold([tool('run'), { t: 'run', status: 'done' }])).tools[0]?.status).toBe('err');
  // This card opens after its call has finished. Answering a budget question settles the call as
  // ok, so the end of the run finds nothing to fail.
  const question = { kind: 'budget', id: 'c2', callId: 't1', status: 'pending' } as const;
  const answered = { t: 'card_update', cardId: 'c2', patch: { status: 'answered' } } as const;
  const told = fold([tool('run'), tool('ok'), { t: 'card', card: question }, answered, { t: 'run', status: 'done' }]);
  expect(answerOf(told).tools).toEqual([{ id: 't1', name: 'bash', status: 'ok' }]);
});

it('places a widget once, before the streamed rest, and keeps what it has stored', () => {
  const widget = { id: 'w1', title: 'W', fallback: '' };
  const messages = fold([
    { t: 'run', status: 'running' },
    { t: 'text', text: 'See' },
  ]);
  addLiveText(messages, 'and', 3);
  const show: NewBotLine = { t: 'widget', call: 't9', widget };
  // Showing the widget again must neither add a second marker nor lose the height stored in
  // between.
  fold([show, { t: 'widget_state', id: 'w1', h: 40 }, show], messages);
  const { text, live, tools } = answerOf(messages);
  expect(text).toBe(`See\n\n${widgetMarker('w1')}\n\nand`);
  expect(text.slice(live)).toBe('and');
  expect(tools).toMatchObject([{ name: 'show_widget', status: 'ok', widget: { h: 40 } }]);
});

it('follows a subagent under its call, and replaces pages of one path', () => {
  const page = (id: string) => ({ t: 'card', card: { kind: 'page', id, path: 'a.md', status: 'ok' } }) as const;
  const messages = fold([
    tool('run'),
    { t: 'sub', parent: 't1', ev: { t: 'text', text: 'x'.repeat(3999) } },
    { t: 'sub', parent: 't1', ev: { t: 'text', text: 'end' } },
    page('p1'),
    page('p2'),
  ]);
  const { tools, cards } = answerOf(messages);
  // 3999 characters, a blank line of 2 and "end" make 4004, of which the first 4 are cut.
  expect(tools[0]?.sub?.text).toHaveLength(4000);
  expect(cards).toMatchObject([{ id: 'p1', supersededBy: 'p2' }, { id: 'p2' }]);
});

// True is a valid line, false a broken one of a known kind or no object at all, and null a kind
// that is not known. `constructor` is among them because every plain object inherits that name.
it.each([
  [{ t: 'widget_state', id: 'w' }, false],
  [{ t: 'widget_state', id: 'w', h: 1 }, true],
  [{ t: 'line', text: 'x', open: { botId: 'b' } }, false],
  [{ t: 'card', card: { kind: 'question', id: 'c', steps: [{ text: 1 }] } }, false],
  [{ t: 'text', text: 'x', runId: 7 }, false],
  [{ t: 'presence' }, null],
  [{ t: 'constructor' }, null],
  [null, false],
])('judges the stored line %j', (line, expected) => {
  expect(isChatLine(line)).toBe(expected);
});

it('closes what was open in a chat from another computer', () => {
  const draft = { ...approval, kind: 'draft', id: 'd1', status: 'sending' } as never;
  const lines = numbered([
    { t: 'run', status: 'running' },
    { t: 'card', card: approval },
    { t: 'card', card: draft },
    { t: 'run', status: 'done', runId: 'r0' },
  ]);
  // The new lines are numbered from 10, after the given 9, although the stored ones end at 4. Run
  // `r0` has ended already and gets no closing line. The draft was being sent, so it gets an error
  // and not a cancellation.
  const { events, lastSeq } = rebuildChatState('c', lines, 9, 50);
  expect(events.slice(4)).toMatchObject([
    { seq: 10, t: 'card_update', cardId: 'c1', patch: { status: 'cancelled' } },
    { seq: 11, t: 'card_update', cardId: 'd1', patch: { error: '不确定有没有发出去' } },
    { seq: 12, t: 'run', runId: 'r', status: 'cancelled', reason: 'moved' },
  ]);
  expect(lastSeq).toBe(12);
  // With nothing left open the very same array comes back, so closing twice adds nothing.
  expect(rebuildChatState('c', events, 0, 60).events).toBe(events);
});
