import { type Fields, type Placed, type Reading, type TalkState, withChange } from '@lumivane/core/conversations';
import type { ChatEvent } from './events/kinds.ts';
import { isPiece, planOf } from './events/plan.ts';
import { withFinalAnswer } from './events/turn-end.ts';
import { isSavedField } from './fields.ts';
import { openAnswer } from './messages.ts';
import type { ChatMessage, ChatSession, TurnNotes } from './types.ts';

// What agents do to a conversation, wherever it is kept, and whether or not a page shows it.

export interface AnswerPorts<M extends Placed> extends Reading<M> {
  read(message: M): ChatMessage;
  /** Whether the message may speak of that id. It need not be read for this. */
  mentions(message: M, id: string): boolean;
  /** For an event that also asks for something which only a page can do. */
  leave(event: ChatEvent): void;
}

/** The calls to which an event belongs, which may stand in an earlier turn. */
const callsOf = (event: ChatEvent): string[] => {
  if (event.type === 'wf') return [event.run, event.parent];
  return event.type === 'sub' ? [event.parent] : [];
};

const isCall = (message: ChatMessage, call: string) =>
  message.tools.some(({ id, wf }) => id === call || wf?.run === call);

const nulled = (fields: Fields): Fields =>
  Object.fromEntries(Object.entries(fields).map(([name, value]) => [name, value ?? null]));

/** Joins an event with the one before it where only both together count. */
function joined(before: ChatEvent | undefined, event: ChatEvent): ChatEvent | undefined {
  if (before && isPiece(before) && isPiece(event) && before.type === event.type && before.itemId === event.itemId)
    return { ...before, text: before.text + event.text };
  return before?.type === 'widget_delta' && event.type === 'widget_delta' && before.id === event.id ? event : undefined;
}

export type Answers<M extends Placed> = ReturnType<typeof createAnswers<M>>;

/** For what happens in a turn, or without a `question` beside all turns. */
export function createAnswers<M extends Placed>(ports: AnswerPorts<M>, question?: ChatMessage) {
  const { read, keep, mentions, leave } = ports;
  const notes: TurnNotes = { userMs: 0 };
  let heard: ChatEvent[] = [];

  /** From where on the events may change something; the messages before that are not read. */
  function startOf(messages: M[], events: ChatEvent[]): number {
    let start = question ? messages.findLastIndex(({ cp }) => cp === question.cp) : messages.length;
    if (start < 0) start = messages.length;
    for (const call of events.flatMap(callsOf)) {
      if (messages.slice(start).some((message) => isCall(read(message), call))) continue;
      const at = messages.findLastIndex((message, index) => index < start && mentions(message, call));
      if (at >= 0) start = at;
    }
    return start;
  }

  function changed(
    { messages, fields, shown }: TalkState<M>,
    events: ChatEvent[],
    change: (session: ChatSession) => Partial<ChatSession> = () => ({}),
  ): Partial<TalkState<M>> {
    const start = startOf(messages, events);
    const before = messages.slice(0, start);
    const present = messages.slice(start);
    const parsed = present.map(read);
    notes.isWidgetUsed = (id) => before.some((message) => mentions(message, id));
    const session = {
      ...fields,
      ...shown,
      chatId: '',
      loaded: true,
      queued: [],
      messages: parsed,
    } as unknown as ChatSession;
    const all: Fields = {};
    for (const event of events) {
      const { turn, next, queued, ...plan } = planOf(session, event, notes);
      Object.assign(notes, turn);
      Object.assign(session, plan);
      Object.assign(all, plan);
      if (next && next.do !== 'save') leave(event);
    }
    Object.assign(all, change(session));
    const { messages: after = parsed, ...others } = all as Partial<ChatSession>;
    const names = Object.keys(others) as (keyof typeof others)[];
    const pick = (isSaved: boolean) =>
      nulled(
        Object.fromEntries(names.filter((name) => isSavedField(name) === isSaved).map((name) => [name, others[name]])),
      );
    return {
      messages:
        after === parsed ? messages : [...before, ...after.map((each) => present[parsed.indexOf(each)] ?? keep(each))],
      fields: pick(true),
      shown: pick(false),
    };
  }

  function takeHeard(): ChatEvent[] {
    const events = heard;
    heard = [];
    return events;
  }

  return {
    begin: ({ messages }: TalkState<M>): Partial<TalkState<M>> => ({
      messages: [
        ...withChange(messages, { pieces: [], gone: [question!.cp!] }),
        ...[question, openAnswer()].map((each) => keep(each)),
      ],
      shown: { running: true },
    }),
    hear(event: ChatEvent): void {
      const both = joined(heard.at(-1), event);
      if (both) heard.pop();
      heard.push(both ?? event);
    },
    hasHeard: (): boolean => heard.length > 0,
    /** What all that was heard since has changed. */
    take: (talk: TalkState<M>): Partial<TalkState<M>> => changed(talk, takeHeard()),
    end: (talk: TalkState<M>, stopped: boolean): Partial<TalkState<M>> =>
      changed(talk, takeHeard(), (session) => ({
        messages: withFinalAnswer(session, stopped, notes.cut),
        running: undefined,
        reconnecting: undefined,
        ...(stopped && { stopped }),
      })),
  };
}
