/*
 * Turns the stored lines of a chat, one at a time, into the messages that a view shows, and puts
 * streamed characters at their end meanwhile. The list is changed in place, while a changed
 * message is replaced by a new object. In an answer `live` marks where unconfirmed text begins;
 * without it all the text is confirmed. Lines find their place by run, call, card or widget id,
 * and an answer is begun where a run has none at the end. Lines have to arrive in their stored
 * order, since later ones settle what earlier ones opened.
 */
import type {
  BotAnswer,
  BotChatCard,
  BotEvent,
  BotMessage,
  BotSubAgent,
  BotToolEntry,
  RunStatus,
  SubEvent,
  ToolLine,
} from '@lumivane/core/bots';
import { addUsage } from '../../metrics/index.ts';
import { SHOW_WIDGET, widgetMarker } from '../../widgets/index.ts';

/**
 * Limits for what is kept of a subagent: the last characters of its text and its latest calls.
 * Both cut from the front.
 */
const SUB_TEXT = 4000;
const SUB_TOOLS = 100;
const ACTIVE: ReadonlySet<RunStatus> = new Set<RunStatus>(['queued', 'running', 'waiting-computer']);

export const isActiveRun = (status: RunStatus): boolean => ACTIVE.has(status);

/** A card that waits for the owner; a draft also while it is being sent. */
export const isOpenCard = ({ kind, status }: BotChatCard): boolean =>
  status === 'pending' || status === 'human' || (kind === 'draft' && status === 'sending');

/**
 * Empty text gets no gap, so the first block starts at 0.
 */
const joined = (text: string) => (text ? `${text}\n\n` : '');
/**
 * Zero is a real value of `live` and means that nothing is confirmed yet, hence the test for
 * undefined.
 */
const stored = ({ text, live }: BotAnswer) => (live === undefined ? text : text.slice(0, live));

/** Streamed characters that no stored line has confirmed are not part of the answer. */
function withoutTail(message: BotAnswer): BotAnswer {
  const { live, ...rest } = message;
  return live === undefined ? message : { ...rest, text: stored(message) };
}

const isAnswer = (message: BotMessage | undefined): message is BotAnswer => message?.role === 'assistant';

/**
 * An index of -1 or one of another kind of message does nothing. Callers rely on this and pass on
 * the result of a search unchecked.
 */
const change = (messages: BotMessage[], index: number, changes: (message: BotAnswer) => BotAnswer): void => {
  const message = messages[index];
  if (isAnswer(message)) messages[index] = changes(message);
};

type LineHead = Pick<BotEvent, 'at' | 'runId' | 'bot'>;

/** The place of the answer that the line belongs to, which is begun where it is missing. */
export function runMessage(messages: BotMessage[], { at, runId, bot }: LineHead): number {
  const end = messages.at(-1);
  // Characters can be streamed before the first line of their run, in an answer that has no run
  // yet. It is lifted off so that the answer before it can be compared with the line's run.
  const placeholder = isAnswer(end) && !end.runId && end.live !== undefined ? end : undefined;
  if (placeholder) messages.pop();
  const last = messages.at(-1);
  // Just the end of the list is looked at. After a user's message or another run, the same run
  // therefore goes on in a new answer.
  if (!runId || !isAnswer(last) || last.runId !== runId) {
    const message: BotAnswer = { role: 'assistant', text: '', tools: [], at, ...(bot && { bot }) };
    const bearer = runId ? messages.findIndex((one) => isAnswer(one) && one.runId === runId && one.run) : -1;
    const run = bearer < 0 ? undefined : (messages[bearer] as BotAnswer).run;
    // One answer of a run carries its state. It is taken from the former bearer before the new
    // answer gets it; without a bearer the index is -1 and nothing happens.
    change(messages, bearer, ({ run: _, ...rest }) => rest);
    messages.push({ ...message, ...(runId && { runId }), ...(run && { run }) });
  }
  const index = messages.length - 1;
  // The lifted characters return as the unconfirmed tail of the run's answer. With "One" stored
  // and "Tw" streamed the text is "One", a blank line and "Tw", and `live` is 3.
  if (placeholder && runId)
    change(messages, index, (message) => {
      const text = stored(message);
      return { ...message, text: joined(text) + placeholder.text, live: text.length };
    });
  return index;
}

/**
 * Detail and draft that the line leaves out keep their old values, and a known call keeps its
 * place. `most` applies when a call is added and then drops the oldest; the default keeps them
 * all.
 */
function mergeTool(tools: BotToolEntry[], line: ToolLine, most = Number.POSITIVE_INFINITY) {
  const { id, name, status, detail, draft } = line;
  const old = tools.find((entry) => entry.id === id);
  // Asking the owner blocks a call for the moment only, and what has run already is not undone by a later block.
  const stays = status === 'blocked' && old && (old.wait || old.status === 'ok' || old.status === 'err');
  const entry: BotToolEntry = {
    ...old,
    id,
    name,
    status: stays ? old.status : status,
    ...(detail !== undefined && { detail }),
    ...(draft && { draft }),
  };
  return old ? tools.map((one) => (one === old ? entry : one)) : [...tools, entry].slice(-most);
}

const emptySub: BotSubAgent = { text: '', tools: [] };

export function reduceSubEvent(sub: BotSubAgent, event: SubEvent): BotSubAgent {
  switch (event.t) {
    case 'text':
      // An empty event returns the same object, so the view has nothing to redraw.
      return event.text ? { ...sub, text: (joined(sub.text) + event.text).slice(-SUB_TEXT) } : sub;
    case 'tool':
      return { ...sub, tools: mergeTool(sub.tools, event, SUB_TOOLS) };
    case 'state':
      return {
        ...sub,
        running: event.running,
        ...(event.kind && { kind: event.kind }),
        ...(event.bg && { bg: event.bg }),
      };
    case 'usage':
      return { ...sub, usage: addUsage(sub.usage, event.usage) };
    case 'error':
      return { ...sub, error: event.message };
    default:
      return sub;
  }
}

/** Marks the calls that wait for the owner, and settles those whose card was closed without their running. */
function markWaiting(message: BotAnswer): BotAnswer {
  // If several cards belong to one call, the last one decides.
  const cards = new Map((message.cards ?? []).map((card) => [card.callId, card]));
  const tools = message.tools.map((entry) => {
    const card = cards.get(entry.id);
    if (!card || card.kind === 'draft') return entry;
    // `wait` is taken off first and put back just for an open card, so it cannot outlive the
    // question.
    const { wait, ...free } = entry;
    if (isOpenCard(card)) return { ...free, status: 'run' as const, wait: true as const };
    // A call that was not waiting keeps its status, whatever became of the card.
    if (!wait) return free;
    if (['denied', 'expired', 'cancelled'].includes(card.status)) return { ...free, status: 'blocked' as const };
    // What was only to be asked has been; an allowed call still has to run.
    return card.kind === 'approval' || card.kind === 'uncertain' ? free : { ...free, status: 'ok' as const };
  });
  return { ...message, tools };
}

/**
 * Searches from the end, so the latest answer that holds the call is found, or -1.
 */
const findTool = (messages: BotMessage[], id: string) =>
  messages.findLastIndex((message) => isAnswer(message) && message.tools.some((entry) => entry.id === id));

const findCard = (messages: BotMessage[], id: string) =>
  messages.findLastIndex((message) => isAnswer(message) && message.cards?.some((card) => card.id === id));

const changeTool = (message: BotAnswer, id: string, changes: (entry: BotToolEntry) => BotToolEntry): BotAnswer => ({
  ...message,
  tools: message.tools.map((entry) => (entry.id === id ? changes(entry) : entry)),
});

function addText(messages: BotMessage[], line: Line<'text'>): void {
  const text = line.text.trim();
  // A blank block begins no answer. It just ends the streaming at the end of the list.
  if (!text) {
    change(messages, messages.length - 1, withoutTail);
    return;
  }
  // `runMessage` runs first and may bring streamed characters along as a tail. `live` is then
  // taken out of the message, so that the result counts as confirmed.
  change(messages, runMessage(messages, line), ({ live, ...message }) => {
    const before = joined(stored({ ...message, ...(live !== undefined && { live }) }));
    // Notes where each block after the first begins. "One" followed by "Two" gives 5; a first
    // block adds no entry.
    const segs = before ? [...(message.segs ?? []), before.length] : message.segs;
    return { ...message, text: before + text, ...(segs && { segs }) };
  });
}

function addWidget(messages: BotMessage[], line: Line<'widget'>): void {
  const { call, widget } = line;
  const found = findTool(messages, call);
  // A known call keeps its widget in its own answer, even if the run has gone on in a later one.
  change(messages, found < 0 ? runMessage(messages, line) : found, (message) => {
    const known = message.tools.some((entry) => entry.id === call);
    const shown = known
      ? changeTool(message, call, (entry) => {
          // State and height were stored by lines of their own, so a widget that is sent again
          // must not wipe them.
          const { state, h } = entry.widget ?? {};
          return { ...entry, widget: { ...widget, ...(state && { state }), ...(h !== undefined && { h }) } };
        })
      : { ...message, tools: [...message.tools, { id: call, name: SHOW_WIDGET, status: 'ok' as const, widget }] };
    const marker = widgetMarker(widget.id);
    // The marker places the widget in the text and may stand there once. A repeat updates the
    // entry alone.
    if (shown.text.includes(marker)) return shown;
    const { live, ...rest } = shown;
    const text = joined(stored(shown)) + marker;
    // The marker goes between the confirmed text and the streamed rest. The tail loses its leading
    // line breaks because a new gap is put before it, and the 2 moves `live` past that gap to the
    // tail's first character.
    const tail = live === undefined ? '' : shown.text.slice(live).replace(/^\n+/, '');
    return tail ? { ...rest, text: `${text}\n\n${tail}`, live: text.length + 2 } : { ...rest, text };
  });
}

function addCard(messages: BotMessage[], line: Line<'card'>): void {
  const { card } = line;
  const found = findCard(messages, card.id);
  // A card sent again replaces the old one where it stands, and its call is judged anew.
  if (found >= 0) {
    change(messages, found, (message) =>
      markWaiting({ ...message, cards: message.cards!.map((one) => (one.id === card.id ? card : one)) }),
    );
    return;
  }
  // Older pages of the same path point to their successor. This has to happen before the new card
  // is added, which would otherwise supersede itself. A page that has a successor keeps it, so
  // three in a row form a chain.
  if (card.kind === 'page')
    messages.forEach((message, index) => {
      if (!isAnswer(message) || !message.cards?.some((one) => one.kind === 'page' && one.path === card.path)) return;
      const supersede = (one: BotChatCard): BotChatCard =>
        one.kind === 'page' && one.path === card.path && !one.supersededBy ? { ...one, supersededBy: card.id } : one;
      messages[index] = { ...message, cards: message.cards.map(supersede) };
    });
  const runId = line.runId ?? (card.kind === 'draft' ? undefined : card.runId);
  const index = runMessage(messages, { at: line.at, bot: line.bot, ...(runId && { runId }) });
  change(messages, index, (message) => markWaiting({ ...message, cards: [...(message.cards ?? []), card] }));
}

function setRun(messages: BotMessage[], line: Line<'run'>): void {
  const { runId, status, reason } = line;
  if (!runId) return;
  const bearer = messages.findIndex((message) => isAnswer(message) && message.runId === runId && message.run);
  // Prefers the answer that carries the state already, then the latest one of the run.
  const known =
    bearer >= 0 ? bearer : messages.findLastIndex((message) => isAnswer(message) && message.runId === runId);
  const active = isActiveRun(status);
  // A run that ends without an answer has nothing to show its state on. Only an active one begins
  // an answer.
  if (known < 0 && !active) return;
  const index = known < 0 ? runMessage(messages, line) : known;
  // The whole state is replaced, so an earlier reason does not linger.
  change(messages, index, (message) => ({ ...message, run: { status, ...(reason && { reason }) } }));
  if (active) return;
  const last = messages.at(-1);
  // No stored line will confirm the tail any more. It is dropped if the last answer belongs to
  // this run or to none yet; the tail of another run stays.
  if (isAnswer(last) && (!last.runId || last.runId === runId)) change(messages, messages.length - 1, withoutTail);
  const waits = status === 'paused' || status === 'interrupted';
  // A call cannot go on running after its run has stopped, except one that waits for the owner
  // during a pause or an interruption. An entry that needs no change is returned as it is, which
  // the comparison below uses to leave such messages untouched.
  const settled = (entry: BotToolEntry): BotToolEntry =>
    entry.status === 'run' && !(waits && entry.wait) ? { ...entry, status: 'err' } : entry;
  messages.forEach((message, place) => {
    if (isAnswer(message) && message.runId === runId && message.tools.some((entry) => settled(entry) !== entry))
      messages[place] = { ...message, tools: message.tools.map(settled) };
  });
}

type Line<Kind extends BotEvent['t']> = BotEvent & { t: Kind };

const onRun = (messages: BotMessage[], line: LineHead, changes: (message: BotAnswer) => BotAnswer): void =>
  change(messages, runMessage(messages, line), changes);

function addTool(messages: BotMessage[], line: Line<'tool'>): void {
  const found = findTool(messages, line.id);
  // A later line of a known call updates it where it began, even if the owner has written in
  // between.
  const index = found < 0 ? runMessage(messages, line) : found;
  change(messages, index, (message) => ({ ...message, tools: mergeTool(message.tools, line) }));
}

function setWidgetState(messages: BotMessage[], { id, state, h }: Line<'widget_state'>): void {
  // The line names the widget and not the call, so the search goes by the widget's id. If no
  // answer holds it, the line has no effect.
  const holds = (entry: BotToolEntry) => entry.widget?.id === id;
  const found = messages.findLastIndex((message) => isAnswer(message) && message.tools.some(holds));
  change(messages, found, (message) => ({
    ...message,
    tools: message.tools.map((entry) =>
      entry.widget && holds(entry)
        ? { ...entry, widget: { ...entry.widget, ...(state && { state }), ...(typeof h === 'number' && { h }) } }
        : entry,
    ),
  }));
}

function updateCard(messages: BotMessage[], { cardId, patch }: Line<'card_update'>): void {
  // Kind and id are put back after the patch, so a patch cannot turn a card into another one.
  const patched = (card: BotChatCard) =>
    card.id === cardId ? ({ ...card, ...patch, kind: card.kind, id: card.id } as BotChatCard) : card;
  // The patch may close the card, so the waiting calls are worked out again.
  change(messages, findCard(messages, cardId), (message) =>
    markWaiting({ ...message, cards: message.cards!.map(patched) }),
  );
}

/**
 * The type demands an entry for every kind of line, so a new kind does not compile until it has
 * one here.
 */
const folds: { [Kind in BotEvent['t']]: (messages: BotMessage[], line: Line<Kind>) => void } = {
  // The pushed message ends the answer before it, and the next line of the run begins a new one.
  // Empty lists are left out like missing ones.
  user(messages, { text, at, from, images, files, auto, open, unfinished }) {
    messages.push({
      role: 'user',
      text,
      tools: [],
      at,
      ...(from && { from }),
      ...(images?.length && { images }),
      ...(files?.length && { files }),
      ...(auto && { auto }),
      ...(open && { open }),
      ...(unfinished && { unfinished }),
    });
  },
  line(messages, { text, at, icon, zarize, working, open, runId }) {
    // That a crash has interrupted it stands in the answer already, with a way to go on.
    const isTold = (message: BotMessage) =>
      isAnswer(message) &&
      message.runId === runId &&
      message.run?.status === 'interrupted' &&
      message.run.reason === 'crash';
    // A line with an icon or without a run is shown in any case.
    if (runId && !icon && messages.some(isTold)) return;
    // The latest line with the same `zarize` stops being `working` once a newer one comes. It
    // keeps its place and its text.
    const former = zarize ? messages.findLastIndex((one) => one.role === 'line' && one.zarize === zarize) : -1;
    if (former >= 0) {
      const { working: _, ...rest } = messages[former] as Extract<BotMessage, { role: 'line' }>;
      messages[former] = rest;
    }
    const more = {
      ...(icon && { icon }),
      ...(zarize && { zarize }),
      ...(working && { working }),
      ...(open && { open }),
    };
    messages.push({ role: 'line', text, at, ...more });
  },
  text: addText,
  tool: addTool,
  usage: (messages, line) =>
    onRun(messages, line, (message) => ({ ...message, usage: addUsage(message.usage, line.usage) })),
  error: (messages, line) => onRun(messages, line, (message) => ({ ...message, error: line.message })),
  todos: (messages, line) => onRun(messages, line, (message) => ({ ...message, todos: line.todos })),
  widget: addWidget,
  widget_state: setWidgetState,
  card: addCard,
  card_update: updateCard,
  run: setRun,
  // Events of a subagent whose call is not in the list are ignored.
  sub: (messages, { parent, ev }) =>
    change(messages, findTool(messages, parent), (message) =>
      changeTool(message, parent, (entry) => ({ ...entry, sub: reduceSubEvent(entry.sub ?? emptySub, ev) })),
    ),
};

/** Folds a stored line into the messages of its chat. Changed messages are replaced, so that views notice. */
export function reduceChatEvents(messages: BotMessage[], line: BotEvent): void {
  // A kind that is not known is skipped. The check for an own property also keeps inherited names
  // such as `constructor` from being called.
  if (Object.hasOwn(folds, line.t)) (folds[line.t] as (messages: BotMessage[], line: BotEvent) => void)(messages, line);
}

/** Shows streamed characters at the end of the answer, in place of the last `drop`, until a stored line confirms them. */
export function addLiveText(messages: BotMessage[], text: string, at: number, drop = 0): void {
  const last = messages.at(-1);
  // An answer whose run is no longer active takes no more characters. They begin an answer without
  // a run, which `runMessage` later joins to the run of the next line.
  if (!isAnswer(last) || (last.run && !isActiveRun(last.run.status))) {
    if (text) messages.push({ role: 'assistant', text, tools: [], at, live: 0 });
    return;
  }
  const { live } = last;
  // Empty text still counts when there is a tail, since `drop` may shorten it.
  if (!text && live === undefined) return;
  const confirmed = joined(stored(last));
  // `drop` cannot reach into confirmed text or the gap after it. With "One" confirmed and "Tw"
  // streamed, a drop of 9 would leave -2 characters, so the cut is made at 5.
  const before =
    live === undefined ? confirmed : last.text.slice(0, Math.max(confirmed.length, last.text.length - drop));
  messages[messages.length - 1] = { ...last, text: before + text, live: live ?? last.text.length };
}
