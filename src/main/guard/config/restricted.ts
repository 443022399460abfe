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

/** Where such a device has written since the user last chose a level: what begins a turn by itself may be of its making. */
const memory = deviceMemory<{ chats: string[] }>({
  file: 'restricted-chats.json',
  read: ({ chats }) => (Array.isArray(chats) ? { chats } : null),
  nothing: { chats: [] },
  first: () => ({ chats: [] }),
});

/** Whether the conversation works at this moment for a device that may not approve. */
export const isRestricted = (sid: string): boolean => work.getStore() === true || atWork.has(sid);

distrustBy(isRestricted);

export const relayRestricted = (id: string): void => void relayed.add(id);

export function forgetRestricted(sid: string): void {
  const { chats } = memory.current();
  if (chats.includes(sid)) memory.save({ chats: chats.filter((chat) => chat !== sid) });
}

/** A message has come, which begins a turn unless it is put into the one at work. */
export function judgeMessage(
  sid: string,
  id: string | undefined,
  from: { restricted: boolean; auto?: boolean; into?: true },
) {
  const isTheirs = from.restricted || relayed.has(id ?? '');
  const { chats } = memory.current();
  if (isTheirs && !chats.includes(sid)) memory.save({ chats: [...chats, sid].slice(-MOST_KEPT) });
  if (isTheirs || (from.auto && !from.into && chats.includes(sid))) atWork.add(sid);
  else if (!from.into) atWork.delete(sid);
}

/** Runs what belongs to the conversation's present turn, with all that it leaves at work. */
export const asInTurn = <Result>(sid: string, run: () => Result): Result => work.run(atWork.has(sid), run);
