import type { CatchUp } from '@lumivane/core/channels';
import {
  exchangesOf,
  type Fields,
  type Placed,
  type Reading,
  type StoredTalk,
  type TalkState,
  withChange,
} from '@lumivane/core/conversations';
import { caughtUp } from './events/catch-up.ts';
import type { ChatEvent } from './events/kinds.ts';
import { belongsToTurn, isPiece, planOf } from './events/plan.ts';
import { closeTurn } from './events/turn-end.ts';
import { type Field, isSavedField, MIRRORED_FIELDS } from './fields.ts';
import { isEmptyAnswer, isHubChat, openAnswer, withAssistantMessage, withUnsent } from './messages.ts';
import { opensTurn } from './positions.ts';
import type { ChatMessage, ChatSession, QueueItem, TurnNotes } from './types.ts';

// What agents do to a conversation, wherever it is kept, and whether or not a page shows it.

export interface AnswerPorts<M extends Placed> extends Reading<M> {
  read(message: M): ChatMessage;
  /** Whether the message may speak of something. It need not be read for this. */
  mentions(message: M, word: string): boolean;
  /** What waits for the turn. */
  queued(): readonly QueueItem[];
  /** For an event that also asks for something which only a page can do. */
  leave(event: ChatEvent): void;
}

/** To what an event belongs that may stand in an earlier turn, but for all that tells the positions of a shell's session. */
function namedBy(event: ChatEvent): string[] {
  if (event.type === 'wf') return [event.run, event.parent];
  if (event.type === 'sub') return [event.parent];
  if ('msg' in event && typeof event.msg === 'string') return [event.msg];
  const isNew = event.type === 'tool_start' || event.type === 'injected';
  return 'id' in event && event.id && !isNew ? [String(event.id)] : [];
}

const isNamed = ({ cp, tools, plans, asks }: ChatMessage, name: string): boolean =>
  cp === name ||
  [...tools, ...(plans ?? []), ...(asks ?? [])].some(
    (part) => part.id === name || ('wf' in part && part.wf?.run === name),
  );

const movesHeads = (event: ChatEvent): boolean =>
  (event.type === 'harness_session' && !event.id) || (event.type === 'harness_head' && event.compact === true);

/** Joins an event with the one before it where only both together count. */
function joined(before: ChatEvent | undefined, event: ChatEvent): ChatEvent | undefined {
  if (before && isPiece(before) && isPiece(event) && before.type === event.type && before.itemId === event.itemId)
    return { ...event, text: before.text + event.text };
  return before?.type === 'widget_delta' && event.type === 'widget_delta' && before.id === event.id ? event : undefined;
}

/** What only a page knows. How a message gets into the turn stands in the list of what waits, which pages change. */
const isOfPages = (name: string): boolean => name === 'queued' || !MIRRORED_FIELDS.includes(name as Field);

/** The fields that were changed, null for those that went. */
const changedFields = (before: ChatSession, after: ChatSession, isMeant: (name: Field) => boolean): Fields =>
  Object.fromEntries(
    MIRRORED_FIELDS.filter(
      (name) => !['messages', 'queued'].includes(name) && isMeant(name) && before[name] !== after[name],
    ).map((name) => [name, after[name] ?? null]),
  );

export type Answers<M extends Placed> = ReturnType<typeof createAnswers<M>>;

/** Hears what happens in one conversation. */
export function createAnswers<M extends Placed>({ read, keep, mentions, queued, leave }: AnswerPorts<M>) {
  let heard: ChatEvent[] = [];
  let notes: TurnNotes = {};
  /** Of the turn. */
  let question: string | undefined;
  let isStopped = false;
  /** The question had its answer already, which nothing new belongs to. */
  let isAgain = false;

  /** A shell may go on by itself, and have nothing to show. */
  function withOwnTurn(session: ChatSession): ChatSession {
    notes = {};
    question = undefined;
    isStopped &&= isAgain;
    isAgain = false;
    const { messages } = session;
    const isOpen = messages.at(-1)?.unfinished;
    return {
      ...session,
      running: true,
      messages: isOpen ? messages : [...messages, { ...openAnswer(), follow: true }],
    };
  }

  /** From where on the events may change something; the messages before that are not read. */
  function startOf(messages: M[], events: ChatEvent[]): number {
    // Its title may have the words that were kept back.
    if (notes.withheld || events.some((event) => movesHeads(event) || event.type === 'privacy_done')) return 0;
    let start = question ? messages.findLastIndex(({ cp }) => cp === question) : -1;
    if (start < 0) start = messages.findLastIndex((message) => message.role === 'user' && opensTurn(read(message)));
    start = Math.max(0, start);
    for (const name of events.flatMap(namedBy)) {
      if (messages.slice(start).some((message) => isNamed(read(message), name))) continue;
      const at = messages.findLastIndex((message, index) => index < start && mentions(message, name));
      if (at >= 0) start = at;
    }
    return start;
  }

  /** An outside shell may say anything, and what follows that still counts. */
  function withAnyEvent(session: ChatSession, event: ChatEvent): ChatSession {
    try {
      return withEvent(session, event);
    } catch (error) {
      console.warn(error);
      return session;
    }
  }

  function withEvent(session: ChatSession, event: ChatEvent): ChatSession {
    const isOfTurn = belongsToTurn(event);
    const isOwnTurn = isOfTurn && (isAgain || (!session.running && isHubChat(session)));
    const before = isOwnTurn ? withOwnTurn(session) : session;
    const { turn, next, ...plan } = planOf(before, event, notes);
    // The list itself hears which of its messages were said.
    if (event.type === 'injected') delete plan.queued;
    Object.assign(notes, turn);
    const after = { ...before, ...plan };
    if (event.type !== 'done') {
      if (next || Object.keys(plan).some(isOfPages)) leave(event);
      return after;
    }
    if (!after.running) {
      if (!isHubChat(after)) leave(event);
      return after;
    }
    const { withheld, ...closed } = closeTurn(after, isStopped, notes);
    leave({ ...event, ...(withheld && { withheld, routed: notes.routed }) });
    return { ...after, ...closed };
  }

  /** What `change` makes different in a conversation of which it sees the messages from `start` on. */
  function changed(
    { messages, fields, shown }: Omit<TalkState<M>, 'shown'> & Partial<TalkState<M>>,
    start: number,
    change: (session: ChatSession) => ChatSession,
  ): Partial<TalkState<M>> {
    const earlier = messages.slice(0, start);
    const present = messages.slice(start);
    const parsed = present.map(read);
    notes.isWidgetUsed = (id) => earlier.some((message) => mentions(message, id));
    const before = {
      ...fields,
      ...shown,
      chatId: '',
      loaded: true,
      queued: queued(),
      messages: parsed,
    } as unknown as ChatSession;
    const after = change(before);
    const all = after.messages.map((each) => present[parsed.indexOf(each)] ?? keep(each));
    return {
      messages: after.messages === parsed ? messages : [...earlier, ...all],
      fields: changedFields(before, after, isSavedField),
      shown: changedFields(before, after, (name) => !isSavedField(name)),
    };
  }

  return {
    /** What all that was heard since has changed. */
    take(talk: TalkState<M>): Partial<TalkState<M>> | null {
      if (heard.length === 0) return null;
      const events = heard;
      heard = [];
      return changed(talk, startOf(talk.messages, events), (session) => events.reduce(withAnyEvent, session));
    },
    /** What a shell has `missed` to say before the application ended. */
    catchUp: (talk: StoredTalk<M>, missed: CatchUp): Partial<TalkState<M>> =>
      changed(talk, 0, (session) => {
        const after = caughtUp(session, missed);
        const withheld = session.messages.find((each) => each.cp && !after.messages.some(({ cp }) => cp === each.cp));
        if (withheld) leave({ type: 'done', withheld });
        return after;
      }),
    hasHeard: (): boolean => heard.length > 0,
    /** For what has no conversation any more. */
    forget(): void {
      heard = [];
    },
    hear(event: ChatEvent): void {
      const both = joined(heard.at(-1), event);
      if (both) heard.pop();
      heard.push(both ?? event);
    },
    /** The user has stopped the turn, which ends with its `done`. */
    stop(): void {
      isStopped = true;
    },
    /** For a turn that could not start: the model has never had its question. */
    refuse: (talk: TalkState<M>, why: Partial<ChatMessage>): Partial<TalkState<M>> =>
      changed(talk, startOf(talk.messages, []), (session) => {
        const asked = withUnsent(session.messages, question);
        const messages = isStopped ? asked : withAssistantMessage(asked, () => why);
        const { withheld: _, ...closed } = closeTurn({ ...session, messages }, isStopped, notes);
        return { ...session, ...closed };
      }),
    begin(talk: TalkState<M>, asked: ChatMessage): Partial<TalkState<M>> {
      question = asked.cp;
      // A command that comes again after a reconnect.
      const isAnswered = (message: M) => message.role === 'assistant' && !isEmptyAnswer(read(message));
      const [known, ...answers] = exchangesOf(talk.messages).get(asked.cp!) ?? [];
      isAgain = known !== undefined && !read(known).unsent && answers.some(isAnswered);
      if (isAgain) return { shown: { running: true } };
      const others = withChange(talk.messages, { pieces: [], gone: [asked.cp!] });
      return {
        messages: [...others, ...[asked, openAnswer()].map((each) => keep(each))],
        fields: { stopped: null, turnOpen: null },
        shown: { running: true, interrupted: null, privacy: null },
      };
    },
  };
}
