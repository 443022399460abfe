// A paired device that may not approve may still write to the agents. What that leads to is asked about as at "Manual",
// whatever the user has allowed in the conversation.

import { AsyncLocalStorage } from 'node:async_hooks';
import { hash } from 'node:crypto';
import { ChatMap, splitMark } from '@lumivane/core/chat-memory';
import { codedError } from '@lumivane/core/failures';
import { isRecord } from '@lumivane/core/formats';
import { chatText } from '../../chat-list/index.ts';
import { keyOnDevice, onCopyFound } from '../../library/index.ts';
import { distrustBy } from '../approvals/index.ts';
import { deviceMemory } from './device-memory.ts';

const MOST_KEPT = 500;

/** Conversations whose latest turn has words of such a device. */
const atWork = new ChatMap<true>();
/** Messages of such devices that a window of this computer sends on. */
const relayed = new Set<string>();
/** What a turn has left at work goes on under its rules, also when the next turn is the user's own. */
const work = new AsyncLocalStorage<boolean>();

/**
 * Where such a device has written since the user last chose a level: what begins a turn by itself may be of its making. In
 * `histories` it has also said what went before, unseen by anybody, so that each turn follows its words. `messages` holds by
 * conversation what it has sent there: the ids with digests of the texts.
 */
interface Memory {
  chats: string[];
  histories: string[];
  messages: Record<string, Record<string, string>>;
}

const nothing: Memory = { chats: [], histories: [], messages: {} };
const memory = deviceMemory<Memory>({
  file: 'restricted-chats.json',
  read: ({ chats, histories = [], messages = {} }) =>
    Array.isArray(chats) && Array.isArray(histories) && isRecord(messages)
      ? { chats, histories, messages: messages as Memory['messages'] }
      : null,
  nothing,
  first: () => nothing,
});

/** What such devices had said until then is in the copied conversations too. */
onCopyFound(({ root, former, mark }) => {
  const { chats, histories, messages } = memory.current();
  const copied = (sid: string) => {
    const [chat, ending] = splitMark(sid);
    return ending === former ? [chat + mark] : [];
  };
  const sent = Object.entries(messages).flatMap(([sid, theirs]) =>
    copied(sid).map((copy) => {
      const text = chatText(copy.slice(0, -mark.length), root);
      return [copy, Object.fromEntries(Object.entries(theirs).filter(([id]) => text.includes(id)))];
    }),
  );
  if (sent.length + [...chats, ...histories].flatMap(copied).length === 0) return;
  memory.save({
    chats: [...chats.flatMap(copied), ...chats],
    histories: [...histories.flatMap(copied), ...histories],
    messages: { ...messages, ...Object.fromEntries(sent) },
  });
});

/** Whether the conversation works at this moment for a device that may not approve. */
export const isRestricted = (sid: string): boolean => work.getStore() === true || atWork.has(sid);

distrustBy(isRestricted);

export const relayRestricted = (id: string): void => void relayed.add(id);

export function forgetRestricted(chat: string): void {
  const sid = keyOnDevice(chat);
  const { chats, histories, messages } = memory.current();
  const others = (other: string) => other !== sid;
  if (![...chats, ...histories, ...Object.keys(messages)].includes(sid)) return;
  const { [sid]: _, ...kept } = messages;
  memory.save({ chats: chats.filter(others), histories: histories.filter(others), messages: kept });
}

const withChat = (chats: string[], sid: string) => (chats.includes(sid) ? chats : [...chats, sid].slice(-MOST_KEPT));

/** Such a device has changed what the chat will tell its agent later. */
export function noteRestricted(
  chat: string,
  change: { history?: boolean; message?: { id: string; text: string } } = {},
): void {
  const sid = keyOnDevice(chat);
  const { chats, histories, messages } = memory.current();
  const { history, message } = change;
  const after = { chats: withChat(chats, sid), histories: history ? withChat(histories, sid) : histories, messages };
  if (message) after.messages = { ...messages, [sid]: { ...messages[sid], [message.id]: digestOf(message.text) } };
  if (message || after.chats !== chats || after.histories !== histories) memory.save(after);
}

const digestOf = (text: string) => hash('sha256', text, 'base64url').slice(0, 16);

/** Whether the user's window lacks a message of such a device, or shows it otherwise than it was sent. */
function hidesWords(sid: string, shown?: Record<string, string>): boolean {
  const sent = Object.entries(memory.current().messages[keyOnDevice(sid)] ?? {});
  if (sent.length > 0 && !shown) throw codedError('unseen', 'The window has to tell which messages it shows');
  return sent.some(([id, digest]) => digestOf(shown?.[id] ?? '') !== digest);
}

/** A message has come, which begins a turn unless it is put into the one at work. */
export function judgeMessage(
  sid: string,
  id: string | undefined,
  from: { restricted: boolean; auto?: boolean; into?: true; text?: string; shown?: Record<string, string> },
) {
  const { restricted, auto, into, text, shown } = from;
  const isTheirs = restricted || relayed.has(id ?? '');
  if (isTheirs) noteRestricted(sid, { ...(id && text !== undefined && { message: { id, text } }) });
  const { chats, histories } = memory.current();
  const known = keyOnDevice(sid);
  const isLed = isTheirs || histories.includes(known) || (auto && chats.includes(known));
  if (isLed || (!into && hidesWords(sid, auto ? {} : shown))) atWork.set(sid, true);
  else if (!into) atWork.delete(sid);
}

/** Runs what belongs to the conversation's present turn, with all that it leaves at work. */
export const asInTurn = <Result>(sid: string, run: () => Result): Result => work.run(atWork.has(sid), run);
