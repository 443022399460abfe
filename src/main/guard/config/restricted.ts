// A paired device that may not approve may still write to the agents. What that leads to is asked about as at "Manual",
// whatever the user has allowed in the conversation.
import { AsyncLocalStorage } from 'node:async_hooks';
import { distrustBy } from '../approvals/index.ts';
import { deviceMemory } from './device-memory.ts';

const MOST_KEPT = 500;

/** Conversations whose latest turn has words of such a device. */
const atWork = new Set<string>();
/** Messages of such devices that a window of this computer sends on. */
const relayed = new Set<string>();
/** What a turn has left at work goes on under its rules, also when the next turn is the user's own. */
const work = new AsyncLocalStorage<boolean>();

/**
 * Where such a device has written since the user last chose a level: what begins a turn by itself may be of its making. In
 * `histories` it has also said what went before, unseen by anybody, so that each turn follows its words.
 */
const memory = deviceMemory<{ chats: string[]; histories: string[] }>({
  file: 'restricted-chats.json',
  read: ({ chats, histories = [] }) => (Array.isArray(chats) && Array.isArray(histories) ? { chats, histories } : null),
  nothing: { chats: [], histories: [] },
  first: () => ({ chats: [], histories: [] }),
});

/** Whether the conversation works at this moment for a device that may not approve. */
export const isRestricted = (sid: string): boolean => work.getStore() === true || atWork.has(sid);

distrustBy(isRestricted);

export const relayRestricted = (id: string): void => void relayed.add(id);

export function forgetRestricted(sid: string): void {
  const { chats, histories } = memory.current();
  const others = (chat: string) => chat !== sid;
  if (chats.includes(sid) || histories.includes(sid))
    memory.save({ chats: chats.filter(others), histories: histories.filter(others) });
}

const withChat = (chats: string[], sid: string) => (chats.includes(sid) ? chats : [...chats, sid].slice(-MOST_KEPT));

/** Such a device has changed what the chat will tell its agent later. */
export function noteRestricted(sid: string, change: { history?: boolean } = {}): void {
  const { chats, histories } = memory.current();
  const after = { chats: withChat(chats, sid), histories: change.history ? withChat(histories, sid) : histories };
  if (after.chats !== chats || after.histories !== histories) memory.save(after);
}

/** A message has come, which begins a turn unless it is put into the one at work. */
export function judgeMessage(
  sid: string,
  id: string | undefined,
  from: { restricted: boolean; auto?: boolean; into?: true },
) {
  const isTheirs = from.restricted || relayed.has(id ?? '');
  if (isTheirs) noteRestricted(sid);
  const { chats, histories } = memory.current();
  if (isTheirs || histories.includes(sid) || (from.auto && chats.includes(sid))) atWork.add(sid);
  else if (!from.into) atWork.delete(sid);
}

/** Runs what belongs to the conversation's present turn, with all that it leaves at work. */
export const asInTurn = <Result>(sid: string, run: () => Result): Result => work.run(atWork.has(sid), run);
