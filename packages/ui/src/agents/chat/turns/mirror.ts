import type { Wire } from '@lumivane/core/channels';
import { exchangesOf } from '@lumivane/core/conversations';
import { newId } from '@lumivane/core/formats';
import {
  type ChatMessage,
  type ChatSession,
  type Field,
  MIRRORED_FIELDS,
  patchSession,
  pickFields,
  platform,
  sessionOf,
  turns,
} from '../state/index.ts';
import { saveChatSoon, storedMessages } from './save.ts';
import { tellQueue } from './waiting.ts';

const PUBLISH_DELAY = 60;
/** A request that nobody answered is repeated no sooner. */
const REQUEST_PAUSE = 1000;
/** The library's notice of a changed file comes within this time. */
const NOTICE_DELAY = 2000;

/** What waits has a list of its own, which the main process keeps. */
const FIELDS = MIRRORED_FIELDS.filter((name) => name !== 'queued');

/** What this window knows of one conversation's exchange with the others. */
interface Mirror {
  ver: number;
  /** The messages as last published; the next delta begins where they differ. */
  published?: readonly ChatMessage[];
  /** Fields that this window changed since. */
  touched: Set<Field>;
  timer?: ReturnType<typeof setTimeout>;
  /** The last wire whose messages were taken. */
  applied?: { sender: string; ver: number };
  /** When the whole state was asked for, until it comes. */
  requestedAt?: number;
  savedElsewhereAt?: number;
  /** The questions that were asked here, until another page shows that it knows them. */
  unheard: Set<string>;
  /** The messages as the sender has them, where this page has more: its next delta builds on these. */
  theirs?: ChatMessage[] | undefined;
}

const mirrors = new Map<string, Mirror>();
let sender: string | undefined;
let windowCount = 1;
let silent = false;

function mirrorOf(key: string): Mirror {
  if (!mirrors.has(key)) mirrors.set(key, { ver: 0, touched: new Set(), unheard: new Set() });
  return mirrors.get(key)!;
}

export function forgetMirror(key: string): void {
  clearTimeout(mirrors.get(key)?.timer);
  mirrors.delete(key);
}

export function setWindowCount(count: number): void {
  windowCount = count;
}

/** Writes into the store what the other windows have already: a file's content, or their own state. */
export function withoutPublishing(write: () => void): void {
  silent = true;
  try {
    write();
  } finally {
    silent = false;
  }
}

function send(key: string, whole: boolean): void {
  const mirror = mirrorOf(key);
  const session = sessionOf(key);
  const touched = [...mirror.touched];
  clearTimeout(mirror.timer);
  mirror.timer = undefined;
  mirror.touched.clear();
  const { messages } = session;
  if (!session.loaded || (messages.length === 0 && !session.created)) return;

  const hasMessages = whole || touched.includes('messages');
  const before = whole ? undefined : mirror.published;
  let from = hasMessages ? 0 : messages.length;
  while (before && from < messages.length && messages[from] === before[from]) from++;
  if (hasMessages) {
    mirror.published = messages;
    // From here on the others build on this page's.
    if (mirror.theirs) mirror.applied = undefined;
    mirror.theirs = undefined;
  }
  // A cleared field travels as null: JSON would leave it out, and the others would keep its old value.
  const fields = FIELDS.filter((name) => name !== 'messages').map((name) => [name, session[name] ?? null]);
  sender ??= newId();
  const wire: Wire = {
    ...Object.fromEntries(fields),
    sender,
    base: mirror.ver,
    ver: ++mirror.ver,
    mode: hasMessages && !before ? 'full' : 'delta',
    from,
    msgs: messages.slice(from),
    ...(!whole && { touched }),
  };
  platform().agent.sync.publish(key, wire).catch(console.warn);
}

/** Publishes the changes that wait, and with `whole` then the whole state. */
export function publishChat(key: string, whole = false): void {
  if (mirrorOf(key).touched.size > 0) send(key, false);
  if (whole) send(key, true);
}

/** Publishes a turn that was begun `withoutPublishing`. */
export function publishTurn(key: string): void {
  const turn = turns.get(key);
  const isAwaited = turn?.asking === 'awaited';
  if (turn) turn.asking = undefined;
  if (isAwaited) publishChat(key, true);
  if (windowCount < 2) return;
  for (const name of ['messages', 'running', 'stopped'] as const) mirrorOf(key).touched.add(name);
  send(key, false);
}

/** Collects this window's changes for a moment, so that a streaming answer makes few wires. */
export function noteChanges(sessions: Record<string, ChatSession>, before: Record<string, ChatSession>): void {
  if (sessions === before) return;
  for (const [key, session] of Object.entries(sessions)) {
    const old = before[key];
    if (session === old || !session.loaded) continue;
    if (session.queued !== old?.queued) tellQueue(key, old?.queued ?? [], session.queued);
    if (silent || windowCount < 2) continue;
    const mirror = mirrorOf(key);
    for (const name of FIELDS) if (session[name] !== old?.[name]) mirror.touched.add(name);
    // A window may close with its save, and another one must know that file as its own.
    if (mirror.touched.has('updated')) publishChat(key);
    else if (mirror.touched.size > 0) mirror.timer ??= setTimeout(() => publishChat(key), PUBLISH_DELAY);
  }
}

const awaitsState = (key: string): boolean => Date.now() - (mirrorOf(key).requestedAt ?? 0) < REQUEST_PAUSE;

/** Asks the window that has the conversation for all of it. */
export function requestState(key: string, again = false): void {
  if (!again && awaitsState(key)) return;
  mirrorOf(key).requestedAt = Date.now();
  platform().agent.sync.request(key).catch(console.warn);
}

/** The latest change of the file is another window's save, whose content came through the mirror. */
export const savedElsewhereJustNow = (key: string): boolean =>
  Date.now() - (mirrors.get(key)?.savedElsewhereAt ?? 0) < NOTICE_DELAY;

/** Only the window that runs a turn knows these, and which version of the file its messages are. */
const TURN_FIELDS: readonly Field[] = ['messages', 'updated', 'running', 'reconnecting', 'turnOpen', 'turnMarker'];

/** The fields that a wire brings; all of them where it is the whole state. */
const sentBy = ({ touched, keeps }: Wire): Field[] =>
  FIELDS.filter((name) => touched?.includes(name) !== false && !keeps?.includes(name));

/** Takes what another window changed in a conversation whose turn runs here, but never its copy of the messages. */
function applyToOwnTurn(key: string, wire: Wire): void {
  const names = wire.touched ? sentBy(wire).filter((name) => !TURN_FIELDS.includes(name)) : [];
  if (names.length === 0) return;
  withoutPublishing(() => patchSession(key, pickFields(wire, names)));
  saveChatSoon(key);
}

export const noteAsked = (key: string, question: string): void => void mirrorOf(key).unheard.add(question);
export const noteRefused = (key: string, question = ''): void => void mirrorOf(key).unheard.delete(question);

/**
 * Keeps behind the exchange that they followed those that were had here, and that the other window did not know when it
 * began a turn of its own.
 */
function withUnheard(key: string, theirs: ChatMessage[], { updated, touched }: Wire): ChatMessage[] {
  const { unheard } = mirrorOf(key);
  if (unheard.size === 0) return theirs;
  // Who has this file, or has saved it anew, knew what stands there: what is missing now was taken away.
  if (updated === sessionOf(key).updated || touched?.includes('updated'))
    for (const { cp } of storedMessages.get(key)?.messages ?? []) if (cp) unheard.delete(cp);
  const known = exchangesOf(theirs);
  const joined = [...known];
  let before = '';
  for (const [id, exchange] of exchangesOf(sessionOf(key).messages)) {
    if (known.has(id)) unheard.delete(id);
    else if (unheard.has(id)) joined.splice(joined.findIndex(([other]) => other === before) + 1, 0, [id, exchange]);
    else continue;
    before = id;
  }
  return joined.length > known.size ? joined.flatMap(([, exchange]) => exchange) : theirs;
}

export function applyMirror(key: string, wire: Wire): void {
  const session = sessionOf(key);
  if (!session.loaded) return;
  const mirror = mirrorOf(key);
  const turn = turns.get(key);
  if (turn) {
    mirror.applied = undefined;
    applyToOwnTurn(key, wire);
    // The other window has begun the next turn while this one still saves the last.
    if (turn.ending && wire.touched?.includes('messages')) void turn.ended.promise.then(() => requestState(key));
    return;
  }

  const follows = mirror.applied?.sender === wire.sender && mirror.applied.ver === wire.base;
  const hasMessages = !wire.touched || wire.touched.includes('messages');
  const known = mirror.theirs ?? session.messages;
  const fits = wire.mode === 'full' || (follows && wire.from <= known.length);
  if (hasMessages && !fits) {
    requestState(key);
    return;
  }

  // The sender's other fields may be older than this window's, and what was changed here a moment ago is newer. Who has
  // missed messages must not take their file for known.
  const isKept = (name: Field) => name === 'messages' || mirror.touched.has(name) || (name === 'updated' && !fits);
  const names = sentBy(wire).filter((name) => !isKept(name));
  const fields = pickFields(wire, names);
  if (hasMessages) {
    const theirs = [...known.slice(0, wire.from), ...(wire.msgs as ChatMessage[])];
    fields.messages = withUnheard(key, theirs, wire);
    mirror.theirs = fields.messages === theirs ? undefined : theirs;
    mirror.touched.delete('messages');
    // While its turn runs, the other window takes no messages.
    if (fields.messages !== theirs && !(fields.running ?? session.running)) {
      mirror.touched.add('messages');
      saveChatSoon(key);
    }
    mirror.published = undefined;
    mirror.requestedAt = undefined;
  }
  if (fits) {
    mirror.applied = { sender: wire.sender, ver: wire.ver };
    if (wire.touched?.includes('updated')) mirror.savedElsewhereAt = Date.now();
  }
  // What stands in the other window's file and is later missing there was taken away.
  if (fields.updated && fields.updated !== session.updated)
    storedMessages.set(key, { messages: mirror.theirs ?? fields.messages ?? known });
  withoutPublishing(() => patchSession(key, fields));
  if (mirror.touched.has('messages')) publishChat(key);
}

/** Answers for a conversation whose turn runs here, or that is at rest and known to be current. */
export function answerStateRequest(key: string): void {
  const { loaded, running } = sessionOf(key);
  if (!loaded) return;
  const turn = turns.get(key);
  if (turn?.asking) turn.asking = 'awaited';
  else if (turns.has(key) || (!running && !awaitsState(key))) publishChat(key, true);
}
