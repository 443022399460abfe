import type { Wire } from '@lumivane/core/channels';
import { newId } from '@lumivane/core/formats';
import { type Field, MIRRORED_FIELDS } from '../state/fields.ts';
import { platform } from '../state/platform.ts';
import { sessionOf } from '../state/store.ts';
import type { ChatMessage, ChatSession } from '../state/types.ts';

const PUBLISH_DELAY = 60;
/** A request that nobody answered is repeated no sooner. */
const REQUEST_PAUSE = 1000;
/** The library's notice of a changed file comes within this time. */
const NOTICE_DELAY = 2000;

/** What this window knows of one conversation's exchange with the others. */
export interface Mirror {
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
}

const mirrors = new Map<string, Mirror>();
let sender: string | undefined;
let windowCount = 1;
let silent = false;

export function mirrorOf(key: string): Mirror {
  if (!mirrors.has(key)) mirrors.set(key, { ver: 0, touched: new Set() });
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
  if (hasMessages) mirror.published = messages;
  // A cleared field travels as null: JSON would leave it out, and the others would keep its old value.
  const fields = MIRRORED_FIELDS.filter((name) => name !== 'messages').map((name) => [name, session[name] ?? null]);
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

/** Collects this window's changes for a moment, so that a streaming answer makes few wires. */
export function noteChanges(sessions: Record<string, ChatSession>, before: Record<string, ChatSession>): void {
  if (silent || windowCount < 2 || sessions === before) return;
  for (const [key, session] of Object.entries(sessions)) {
    const old = before[key];
    if (session === old || !session.loaded) continue;
    const mirror = mirrorOf(key);
    for (const name of MIRRORED_FIELDS) if (session[name] !== old?.[name]) mirror.touched.add(name);
    if (mirror.touched.size > 0) mirror.timer ??= setTimeout(() => publishChat(key), PUBLISH_DELAY);
  }
}

export const awaitsState = (key: string): boolean => Date.now() - (mirrorOf(key).requestedAt ?? 0) < REQUEST_PAUSE;

/** Asks the window that has the conversation for all of it. */
export function requestState(key: string, again = false): void {
  if (!again && awaitsState(key)) return;
  mirrorOf(key).requestedAt = Date.now();
  platform().agent.sync.request(key).catch(console.warn);
}

/** The latest change of the file is another window's save, whose content came through the mirror. */
export const savedElsewhereJustNow = (key: string): boolean =>
  Date.now() - (mirrors.get(key)?.savedElsewhereAt ?? 0) < NOTICE_DELAY;
